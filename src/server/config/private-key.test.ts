import { createPrivateKey, generateKeyPairSync } from 'node:crypto';
import { expect, test } from 'vitest';
import { normalizePemPrivateKey } from './private-key.ts';

const key = generateKeyPairSync('ec', { namedCurve: 'P-256' })
  .privateKey.export({ type: 'pkcs8', format: 'pem' })
  .toString()
  .trim();
const lines = key.split('\n');
const body = lines.slice(1, -1).join('');

test.each([
  ['as it came', key],
  ['quoted with escaped line breaks', `"${key.replaceAll('\n', '\\n')}\\n"`],
  ['with Windows line ends and a byte-order mark', `\uFEFF${key.replaceAll('\n', '\r\n')}\r\n`],
  ['on one line', `${lines[0]}${body}${lines.at(-1)}`],
  ['with its lines joined by blanks', lines.join(' ')],
  ['amid other text', `Bag Attributes\n${key}\nnotes`],
  ['as a bare body', ` ${body} `],
])('a key pasted %s is readable', (_, pasted) => {
  expect(normalizePemPrivateKey(pasted)).toBe(key);
  expect(() => createPrivateKey(normalizePemPrivateKey(pasted))).not.toThrow();
});

test.each([
  ['A'.repeat(80), 'A'.repeat(80)],
  [`-----BEGIN A KEY-----\n${'A'.repeat(90)}\n-----END B KEY-----`, null],
  [`'not a key\\n'`, 'not a key\n'],
  ['"', '"'],
])('%j is no key and stays', (text, expected) => {
  expect(normalizePemPrivateKey(text)).toBe(expected ?? text);
});
