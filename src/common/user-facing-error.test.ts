import { expect, test } from 'vitest';
import { sanitizeUserFacingError } from './user-facing-error.ts';

const page = (title: string) =>
  `<!DOCTYPE html>\n<html><head>${title}</head><body><h1>Sorry</h1></body></html>`;

test.each([
  ['  ', 'Unknown error'],
  ['<br/>', 'Unknown error'],
  ['Units &lt; 5 &amp;amp; <b>falling</b>\n now', 'Units < 5 &amp; falling now'],
  ['a < b and c > d', 'a < b and c > d'],
  [page('<title>api.example |\n 502: Bad gateway</title>'), 'api.example — 502: Bad gateway'],
  [page(''), 'External service returned an HTML error page'],
  [
    `2025-03-01: Frankfurter 503 for 2025-03-01: ${page('<title>Down</title>')} | next`,
    '2025-03-01: Exchange-rate API unavailable (HTTP 503) for 2025-03-01 | next',
  ],
  ['x'.repeat(280), 'x'.repeat(280)],
  ['x'.repeat(300), `${'x'.repeat(279)}…`],
  [`${'x'.repeat(278)}😀 and more`, `${'x'.repeat(278)}…`],
])('%j', (raw, text) => {
  expect(sanitizeUserFacingError(raw)).toBe(text);
});
