import type { ComponentProps } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { KpiTile } from './tiles.tsx';

const nothing = () => undefined;

test.each<[Partial<ComponentProps<typeof KpiTile>>, string, string]>([
  [{ value: '4.6', suffix: 'stars' }, 'div', 'Rating 4.6 stars'],
  [{ value: 4.6, suffix: 'stars' }, 'div', 'Rating 4.6'],
  [{ meta: 'meta', hint: 'hint' }, 'div', 'Rating 4.6 meta'],
  [{ hint: 'hint', delta: '+2' }, 'div', 'Rating 4.6 +2'],
  [{ footer: 'footer', delta: '+2', meta: 'meta' }, 'div', 'Rating 4.6 footer'],
  [{ onClick: nothing }, 'button', 'Rating 4.6'],
  [{ onClick: nothing, href: '#ratings' }, 'a', 'Rating 4.6'],
])('%o is a %s that reads "%s"', (props, element, words) => {
  const markup = renderToStaticMarkup(<KpiTile label="Rating" value="4.6" {...props} />);
  expect(markup.startsWith(`<${element} `)).toBe(true);
  expect(
    markup
      .replace(/<[^>]+>/g, ' ')
      .replace(/\s+/g, ' ')
      .trim(),
  ).toBe(words);
});
