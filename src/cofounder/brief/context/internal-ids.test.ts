import { expect, test } from 'vitest';
import { scrubInternalIds } from './internal-ids.ts';

test('ids become words', () => {
  const labels = new Map([['ab12cd', 'Ratings drive rank']]);
  const scrub = (text: string) => scrubInternalIds(text, labels);
  expect(scrub('It holds (HYP-00ff00).')).toBe('It holds.');
  expect(scrub('HYP-AB12CD stands.')).toBe('the "Ratings drive rank" hypothesis stands.');
  expect(scrub('HYP-00ff00 and EXP-11aa11 run')).toBe('two open hypotheses run');
  expect(scrub('See the EXP-11aa11 experiment')).toBe('See the experiment');
  expect(scrub('HYP-00ff0, HYP-00ff00a')).toBe('HYP-00ff0, HYP-00ff00a');
  expect(scrub('Angry [reviewId=9a-1], sure (HIGH)\n(LOW) next')).toBe('Angry, sure\n next');
});
