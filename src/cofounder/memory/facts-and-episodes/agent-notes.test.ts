import { expect, test } from 'vitest';
import {
  checkAgentFact,
  expiryForFact,
  factSimilarity,
  findSameDayDuplicate,
} from './agent-notes.ts';

test.each([
  ['owner_inaction', 'Owner has not acted on 5 consecutive briefings', 'inaction_log'],
  ['subtitle_pending', 'Still pending after 3 runs', 'inaction_log'],
  ['status', 'This run: no change', 'inaction_log'],
  ['ignored', 'Confirmed: ignored for four briefs', 'inaction_log'],
  ['mrr', 'MRR is $1,234', 'recomputable_metric'],
  ['downloads_7d', '320', 'recomputable_metric'],
  ['trials', 'Zero trial starts in 30 days', 'recomputable_metric'],
  ['price_monthly', '$4.99', 'recomputable_metric'],
  ['yearly_plan', 'Yearly plan costs $29.99', 'recomputable_metric'],
  ['locales', 'German is not localized', 'recomputable_metric'],
  ['conversion', 'Conversion rate is 3.2%', 'recomputable_metric'],
  ['cause', 'Proven: screenshots drive installs', 'unverified_certainty'],
  ['funnel', 'The bottleneck is the paywall', 'unverified_certainty'],
  ['owner', 'Owner is ignoring reviews', 'unverified_certainty'],
])('%s: %s is refused', (key, value, reason) => {
  expect(checkAgentFact(key, value)).toMatchObject({ ok: false, reason });
});

test.each([
  ['preferred_issue_tracker', 'linear'],
  ['icon_test', 'The new icon raised downloads 18% in 14 days'],
  ['price_floor', 'Owner never goes below $20 a year'],
  ['test_rule', 'Never run 2 tests at once'],
  ['brief_style', 'Owner liked the short format of the last briefing'],
  ['mrr_goal', 'Wants an MRR of $5,000 by June'],
  ['price_decision', 'Owner confirmed that prices stay'],
])('%s: %s may be stored', (key, value) => {
  expect(checkAgentFact(key, value)).toEqual({ ok: true });
});

test('notes about a moment fade, everything else stays', () => {
  const now = Date.parse('2026-07-01T12:00:00Z');
  const expiry = (value: string, more = {}) =>
    expiryForFact({ key: 'rank_drop', value, source: 'agent', ...more }, now);
  expect(expiry('Lost the top spot this week')).toBe('2026-07-31T12:00:00.000Z');
  expect(expiry('Summer brings more searches')).toBeNull();
  expect(expiry('Busy this week', { source: 'user' })).toBeNull();
  expect(expiry('No posts this week', { kind: 'constraint' })).toBeNull();
  expect(expiry('Icon won last month', { reflectionId: 'r1' })).toBeNull();
});

test('notes of a day with the same key stem or the same words are one', () => {
  const notes = [
    { key: 'review_tone', value: 'Reviewers in Turkey ask for a dark theme' },
    { key: 'TR_drop', value: 'Rank fell' },
  ];
  const found = (key: string, value: string) => findSameDayDuplicate(notes, key, value)?.key;
  expect(found('tr_drop-2', 'Something else')).toBe('TR_drop');
  expect(found('tr_drop_again', 'Reviewers in Turkey ask for one dark theme')).toBe('TR_drop');
  expect(found('dark', 'reviewers in Turkey ask for the dark theme 3')).toBe('review_tone');
  expect(found('tr_drop_repeat_2', 'Something else')).toBeUndefined();
  expect(factSimilarity('1 2 3', '1 2 3')).toBe(0);
});
