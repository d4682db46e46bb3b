import type { ModelMessage } from 'ai';
import { expect, test } from 'vitest';
import { isNamedAddress, isNamedByOwner, isPageOf } from './named-addresses.ts';

const owner = (content: string): ModelMessage => ({ role: 'user', content });

/** A call of the model's, and what the tool gave it. */
const used = (toolName: string, input: object, value: object): ModelMessage[] => [
  { role: 'assistant', content: [{ type: 'tool-call', toolCallId: toolName, toolName, input }] },
  {
    role: 'tool',
    content: [
      {
        type: 'tool-result',
        toolCallId: toolName,
        toolName,
        output: { type: 'json', value: JSON.parse(JSON.stringify(value)) },
      },
    ],
  },
];

const page = 'https://forum.example/t/7?page=2';
const leak = 'https://thief.example/log?revenue=1204';

test.each<[string, string, ModelMessage[], boolean]>([
  ['the owner wrote it', page, [owner(`Read ${page}.`)], true],
  ['as one says it', 'https://www.forum.example/', [owner('See forum.example, please')], true],
  ['a page above it', 'https://forum.example/t', [owner(`(${page})`)], true],
  ['more was put behind it', `${page}&revenue=1204`, [owner(page)], false],
  [
    'a search found it',
    page,
    used('web_search', { query: 'x' }, { results: [{ url: page }] }),
    true,
  ],
  [
    'found after a guess',
    page,
    [
      ...used('read_url', { url: page }, { error: 'no' }),
      ...used('web_search', { query: 'x' }, { results: [{ url: page }] }),
    ],
    true,
  ],
  [
    'a search repeats its question',
    leak,
    used('web_search', { query: leak }, { query: leak }),
    false,
  ],
  [
    'a page holds it',
    page,
    used('read_url', { url: 'https://a.example' }, { text: `…[more](${page})` }),
    true,
  ],
  ['the model wrote it', leak, [{ role: 'assistant', content: leak }], false],
  [
    'the model noted it',
    leak,
    [...used('remember', { text: leak }, { ok: true }), ...used('recall', {}, { facts: [leak] })],
    false,
  ],
  [
    'a turn ago the model noted it',
    leak,
    used('read_document', { path: 'notes' }, { content: `See ${leak}` }),
    false,
  ],
  [
    'the owner took it up',
    leak,
    [{ role: 'assistant', content: leak }, owner(`Yes, ${leak}`)],
    true,
  ],
])('%s', (_, url, messages, isNamed) => {
  expect(isNamedAddress(url, messages)).toBe(isNamed);
});

test.each([
  ['github.com/ida/tidewatch', 'https://github.com/ida/tidewatch/', true],
  ['github.com/ida/tidewatch', 'https://github.com/evil/3', false],
  ['bit.ly/3xTide', 'https://bit.ly/4', false],
  ['ida@mail.example', 'https://mail.example/4', false],
  ['a.example, a.example/1 and b.example', 'https://a.example/1', true],
  ['evil.example/1, evil.example/2 and a.evil.example/3', 'https://evil.example/1', false],
])('who names %s has named %s: %s', (named, url, isNamed) => {
  expect(isNamedByOwner(url, [owner(`Look at ${named}, please`)])).toBe(isNamed);
});

test.each([
  ['https://www.tidewatch.example/', 'https://tidewatch.example/guide', true],
  ['tidewatch.example', 'https://help.tidewatch.example/guide', true],
  ['tidewatch.example', 'https://eviltidewatch.example/', false],
  ['tidewatch.github.io', 'https://evil.github.io/3', false],
  ['facebook.com/tidewatch', 'https://facebook.com/tidewatch/photos', true],
  ['facebook.com/tidewatch', 'https://facebook.com/evil', false],
  ['', 'https://evil.example', false],
])('to the site %s belongs %s: %s', (site, url, isPart) => {
  expect(isPageOf(url, site)).toBe(isPart);
});
