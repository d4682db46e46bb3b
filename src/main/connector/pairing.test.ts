import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let pairing: typeof import('./pairing.ts');
let configPath = '';

beforeEach(async () => {
  vi.useFakeTimers();
  vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'pairing-')));
  vi.resetModules();
  pairing = await import('./pairing.ts');
  configPath = (await import('#main/databases/connector-store.ts')).CONFIG_PATH;
});
afterEach(() => vi.useRealTimers());

test('a code pairs once, typed as people type, and its token stays valid', () => {
  const code = pairing.generatePairingCode();
  expect(code).toMatch(/^[A-HJ-NP-Z2-9]{4}-[A-HJ-NP-Z2-9]{4}$/);
  const paired = pairing.consumePairingCode(` ${code.toLowerCase()} `);
  const token = paired.ok ? paired.token : '';
  expect(token).toMatch(/^orv_local_[\w-]{32}$/);
  expect(pairing.isValidToken(token)).toBe(true);
  expect(pairing.isValidToken(`${token.slice(0, -1)}!`)).toBe(false);
  expect(pairing.isValidToken('')).toBe(false);
  expect(pairing.consumePairingCode(code)).toEqual({ ok: false, reason: 'invalid' });
  expect(pairing.getCurrentPairingCode()).not.toBe(code);
});

test('five wrong tries drop the code, time does too', () => {
  const code = pairing.generatePairingCode();
  for (let attempt = 0; attempt < 5; attempt += 1) pairing.consumePairingCode('AAAAAAAA');
  expect(pairing.consumePairingCode(code)).toEqual({ ok: false, reason: 'invalid' });

  const late = pairing.generatePairingCode();
  vi.advanceTimersByTime(10 * 60_000);
  expect(pairing.consumePairingCode(late)).toEqual({ ok: false, reason: 'invalid' });
});

test('the eleventh attempt within a minute is refused, even with the right code', () => {
  for (let attempt = 0; attempt < 10; attempt += 1) pairing.consumePairingCode('wrong');
  const code = pairing.generatePairingCode();
  expect(pairing.consumePairingCode(code)).toEqual({ ok: false, reason: 'rate_limited' });
  vi.advanceTimersByTime(60_000);
  expect(pairing.consumePairingCode(code).ok).toBe(true);
});

test('a damaged list of tokens pairs nobody', () => {
  expect(pairing.hasAnyToken()).toBe(false);
  pairing.consumePairingCode(pairing.generatePairingCode());
  expect(pairing.hasAnyToken()).toBe(true);
  writeFileSync(configPath, '{"tokens": "all"}');
  expect(pairing.hasAnyToken()).toBe(false);
  writeFileSync(configPath, '{"tokens": [');
  expect(pairing.hasAnyToken()).toBe(false);
  expect(readdirSync(path.dirname(configPath)).join()).toMatch(/^config\.json\.damaged-[\d-]+$/);
});
