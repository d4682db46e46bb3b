import { expect, test } from 'vitest';
import { scheduleLine } from './schedule-line.ts';

const here = Intl.DateTimeFormat().resolvedOptions().timeZone;
const lastTickAt = '2026-06-01T06:00:00Z';
const due = (timezone: string) => ({ at: '2026-06-01T08:00', timezone });

test.each([
  [null, 'Scheduled briefs run while Orvanta is open.'],
  [{ lastTickAt: null, nextBrief: due(here) }, 'Scheduled briefs run while Orvanta is open.'],
  [{ lastTickAt, nextBrief: null }, 'No brief scheduled.'],
  [{ lastTickAt, nextBrief: due(here) }, 'Next brief: Mon 08:00 · runs while Orvanta is open.'],
  [
    { lastTickAt, nextBrief: due(here), briefsToCome: 43 },
    '43 briefs still to come · they run while Orvanta is open.',
  ],
  [
    { lastTickAt, nextBrief: due('Pacific/Apia') },
    'Next brief: Mon 08:00 Pacific/Apia · runs while Orvanta is open.',
  ],
])('%j reads "%s"', (scheduler, line) => {
  expect(scheduleLine(scheduler)).toBe(line);
});
