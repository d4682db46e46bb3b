import { renderToStaticMarkup } from 'react-dom/server';
import { expect, test } from 'vitest';
import { ChartContainer, ChartTooltipContent, type ChartTooltipItem } from './charts.tsx';

const config = { ios: { label: 'App Store' }, play: { label: 'Google Play' } };
const ios = { name: 'ios', dataKey: 'ios', value: 1204, color: 'blue' };
const play = { name: 'play', dataKey: 'play', value: 0, color: 'red' };

/** The tooltip's words, one part after the other. */
function words(props: Partial<Parameters<typeof ChartTooltipContent>[0]>): string {
  const markup = renderToStaticMarkup(
    <ChartContainer config={config}>
      <ChartTooltipContent active label="Mar 3" payload={[ios, play]} {...props} />
    </ChartContainer>,
  );
  return markup
    .replace(/<[^>]+>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
}

test.each<[string, Partial<Parameters<typeof ChartTooltipContent>[0]>, string]>([
  ['two series under one label', {}, 'Mar 3 App Store 1,204 Google Play 0'],
  ['no label', { hideLabel: true }, 'App Store 1,204 Google Play 0'],
  ['a label inside the only row', { indicator: 'line', payload: [ios] }, 'Mar 3 App Store 1,204'],
  ['a formatter in place of the row', { payload: [ios], formatter: () => 'mine' }, 'Mar 3 mine'],
  [
    'with the row, its nested label goes',
    { payload: [ios], indicator: 'line', formatter: () => 'mine' },
    'mine',
  ],
  [
    'a label made by the caller',
    { payload: [ios], labelFormatter: (l) => `On ${l}` },
    'On Mar 3 App Store 1,204',
  ],
  ['no value', { payload: [{ ...ios, value: undefined }] }, 'Mar 3 App Store'],
  [
    'a series that is not to be shown',
    { payload: [ios, { ...play, type: 'none' }] },
    'Mar 3 App Store 1,204',
  ],
  ['not under the pointer', { active: false }, ''],
  ['nothing under the pointer', { payload: [] }, ''],
])('%s', (_, props, expected) => {
  expect(words(props)).toBe(expected);
});

test('rows that are the series take their names and colours from their own entries', () => {
  const row: ChartTooltipItem = {
    name: 'play',
    dataKey: 'visits',
    value: 7,
    color: 'grey',
    payload: { source: 'play', fill: 'green' },
  };
  const markup = renderToStaticMarkup(
    <ChartContainer config={config}>
      <ChartTooltipContent active payload={[row]} nameKey="source" hideLabel />
    </ChartContainer>,
  );
  expect(markup).toContain('background-color:green');
  expect(markup).toContain('Google Play');
});
