import { expect, test } from 'vitest';
import { readTelegramHtml } from '../../../demo/telegram-text.ts';
import { markdownToTelegramHtml, splitForTelegram } from './telegram-text.ts';

test.each([
  ['## Up *again* ##', '<b>Up again</b>'],
  ['**bold** and *bold*, 2 * 3 * 4', '<b>bold</b> and <b>bold</b>, 2 * 3 * 4'],
  ['_so_ but snake_case_name', '<i>so</i> but snake_case_name'],
  ['  - one & <two>', '  • one &amp; &lt;two&gt;'],
  ['`a*b*_c_`', '<code>a*b*_c_</code>'],
  [
    '[A "x"](https://a.example/?b=1&c="2")',
    '<a href="https://a.example/?b=1&amp;c=&quot;2&quot;">A "x"</a>',
  ],
  ['[no](javascript:x)', '[no](javascript:x)'],
  ['0\0', '0'],
  [
    '\\*a\\_b\\* \\<c\\> [d\\_e](https://a.example)',
    '*a_b* &lt;c&gt; <a href="https://a.example">d_e</a>',
  ],
])('%j becomes %j', (markdown, html) => {
  expect(markdownToTelegramHtml(markdown)).toBe(html);
  expect(readTelegramHtml(html)).toBeTypeOf('string');
});

test.each([
  ['abcdefghij', ['abcdefghij']],
  ['abcdef\n\nghijk', ['abcdef', 'ghijk']],
  ['a\n\nbcdef\nghijk', ['a\n\nbcdef', 'ghijk']],
  ['ab cdefghijkl', ['ab', 'cdefghijkl']],
  ['abcdefghijkl', ['abcdefghij', 'kl']],
])('%j is sent as %j', (text, pieces) => {
  expect(splitForTelegram(text, 10)).toEqual(pieces);
});
