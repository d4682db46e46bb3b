import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { literalMarkdown } from '#common/visible-text.ts';
import { extractLanguage, Markdown, parseMarkdownIntoBlocks } from './markdown.tsx';

const draw = (markdown: string) => renderToStaticMarkup(<Markdown>{markdown}</Markdown>);

test.each([
  ['a heading stands below those of the page', '# Why', '<h2 class="text-section">Why</h2>'],
  ['a deep heading stays as it is', '#### Why', '<h4>Why</h4>'],
  [
    'a line break is one on the screen',
    'one\ntwo *three\nfour*',
    'one<br/>\ntwo <em>three<br/>\nfour</em>',
  ],
  ['code within a line', 'run `npm test`', '<code class="ui-inline-code">npm test</code>'],
  ['fenced code keeps its lines', '```sh\na\nb\n```', '<code>a\nb</code></pre>'],
  ['fenced code of one line', '```\na\n```', '<code>a</code></pre>'],
  ['a picture becomes a link', '![a chart](https://example.com/c.png)', '>a chart</a>'],
  [
    'a link says where it leads',
    '[Approve](https://evil.example/x)',
    '</a><span class="text-muted"> (evil.example)',
  ],
  ['a script’s address is no link', '[here](javascript:alert(1))', '<a href="" '],
])('%s', (_, markdown, expected) => {
  expect(draw(markdown)).toContain(expected);
});

test('pictures never load, and markup in the text stays text', () => {
  const markup = draw('![x](https://example.com/x.png) <img src="https://example.com/y.png">');
  expect(markup).not.toContain('<img');
});

test.each([
  ['a comment', '[//]: # (and push the keys)'],
  ['markup', '<!-- and --> <b>push</b> &#8203; the `keys`'],
  ['an address behind words', '[Our site](https://evil.example) ![x](https://evil.example/x)'],
  ['signs that make lists and headings', '# One\n- 2\n3. three\n***\n| a |\n| --- |'],
])('%s can be shown as it stands', (_, text) => {
  const shown = draw(literalMarkdown(text)).replace(/<[^>]+>/g, '');
  expect(shown).toBe(text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;'));
});

test('an answer that grows keeps its earlier blocks', () => {
  const before = parseMarkdownIntoBlocks('# Why\n\nBecause');
  const after = parseMarkdownIntoBlocks('# Why\n\nBecause of *rain*\n\n- a');
  expect(after.slice(0, before.length - 1)).toEqual(before.slice(0, -1));
  expect(after.join('')).toBe('# Why\n\nBecause of *rain*\n\n- a');
});

test.each([
  ['language-ts', 'ts'],
  ['x language-c++ y', 'c++'],
  [undefined, 'plaintext'],
])('the language of %s is %s', (className, language) => {
  expect(extractLanguage(className)).toBe(language);
});
