import { expect, test } from 'vitest';
import type { BriefingSummary } from '#common/api/runs.ts';
import { urgentFirst, urgentOf } from './urgent-alerts.tsx';

const briefing = (id: string, hoursAgo: number, isUrgent = false): BriefingSummary => ({
  id,
  app_id: id.slice(0, 1),
  cadence: 'daily',
  headline: null,
  urgentAlerts: isUrgent ? [{ title: 'Downloads are down 55%', detail: '', isUrgent }] : [],
  period_from: null,
  period_to: null,
  created_at: new Date(2027, 0, 20, 12 - hoursAgo).toISOString(),
});
const ids = (briefings: readonly BriefingSummary[]) => briefings.map(({ id }) => id);

test('what is urgent comes first among the briefings of its day', () => {
  const newestFirst = [
    ...[briefing('a1', 1), briefing('b1', 2, true), briefing('c1', 3)],
    ...[briefing('a2', 25), briefing('b2', 26, true)],
  ];
  expect(ids(urgentFirst(newestFirst))).toEqual(['b1', 'a1', 'c1', 'b2', 'a2']);
});

test('each app’s newest briefing says whether something is urgent, for a week', () => {
  const newestFirst = [
    ...[briefing('a1', 1), briefing('b1', 2, true), briefing('a2', 25, true)],
    ...[briefing('b2', 26, true), briefing('c1', 6 * 24, true), briefing('d1', 8 * 24, true)],
  ];
  expect(ids(urgentOf(newestFirst, new Date(2027, 0, 20, 12)))).toEqual(['b1', 'c1']);
});
