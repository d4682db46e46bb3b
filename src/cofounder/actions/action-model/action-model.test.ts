import { beforeEach, expect, test } from 'vitest';
import { type ExternalAction, ExternalActionSchema } from '#common/action-schemas.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { filterDuplicateProposedActions, listPendingActionsForApp } from './action-queue.ts';
import { computeActionFingerprint } from './fingerprint.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);

const ownerEmail = 'maya@lanternrow.example';
const rationale = 'Two terms of the description rank nowhere.';

const metadata = (change: object = {}) =>
  ExternalActionSchema.parse({
    type: 'asc_metadata_update',
    field: 'subtitle',
    locale: 'de-DE',
    proposedValue: 'Schlaf besser ein',
    rationale,
    ...change,
  });
const reply = (change: object = {}) =>
  ExternalActionSchema.parse({
    type: 'asc_review_reply',
    reviewId: '00000014',
    reviewTitle: 'Great app',
    reviewRating: 4,
    proposedReply: 'Thank you!',
    tone: 'warm',
    ...change,
  });

test('a fingerprint tells the change, not its reasons', () => {
  const of = (action: ExternalAction, appId = '1') =>
    computeActionFingerprint(ownerEmail, appId, action);
  expect(of(metadata({ rationale: 'Other words.', currentValue: 'x' }))).toBe(of(metadata()));
  expect(of(reply({ proposedReply: 'Thanks a lot!' }))).toBe(of(reply()));
  const others = [
    of(metadata({ proposedValue: 'Schlaf gut' })),
    of(metadata({ locale: 'de-AT' })),
    of(metadata(), '2'),
    of(reply({ reviewId: '00000015' })),
  ];
  expect(new Set([of(metadata()), of(reply()), ...others]).size).toBe(6);
});

test('what waits already is not proposed again', async () => {
  const waiting = async (status: string, payload: ExternalAction, row: object = {}) => {
    await client.from('cofounder_actions').insert({
      owner_email: ownerEmail,
      app_id: '1',
      fingerprint: crypto.randomUUID(),
      action_type: payload.type,
      payload,
      status,
      ...row,
    });
  };
  await waiting('approved', metadata(), { last_error: 'Refused', created_at: '2026-01-01' });
  await waiting('proposed', reply(), { created_at: '2026-01-02' });
  await waiting('rejected', metadata({ field: 'keywords' }));
  await waiting('proposed', metadata({ field: 'keywords' }), { app_id: '2' });

  const pending = await listPendingActionsForApp(ownerEmail, '1');
  expect(pending).toMatchObject([
    { actionType: 'asc_review_reply', status: 'proposed', lastError: null },
    { displayTitle: 'Update subtitle (de-DE)', status: 'approved', lastError: 'Refused' },
  ]);
  expect(await listPendingActionsForApp(ownerEmail, '1', 1)).toHaveLength(1);

  const again = metadata({ proposedValue: 'Schlaf gut' });
  const keywords = metadata({ field: 'keywords' });
  const otherReview = reply({ reviewId: '00000015' });
  const actions = [keywords, again, otherReview, keywords, reply()];
  const { kept, skipped } = filterDuplicateProposedActions(actions, pending);
  expect(kept).toEqual([keywords, otherReview]);
  const id = pending[1]?.id.slice(0, 8);
  expect(skipped[0]).toEqual({
    action: again,
    reason: `Already pending (action ${id}…): "Update subtitle (de-DE)"`,
  });
  expect(skipped).toHaveLength(3);
});

test('of two changes of one campaign only the first is proposed', () => {
  const campaign = { type: 'asa_campaign_update', campaignName: 'Discovery', rationale };
  const pause = ExternalActionSchema.parse({ ...campaign, campaignId: '7', operation: 'pause' });
  const budget = { ...campaign, operation: 'set_budget', dailyBudgetAmount: '9000' };
  const raise = ExternalActionSchema.parse({ ...budget, campaignId: '7' });
  const other = ExternalActionSchema.parse({ ...budget, campaignId: '8' });
  const { kept, skipped } = filterDuplicateProposedActions([pause, raise, other], []);
  expect(kept).toEqual([pause, other]);
  expect(skipped[0]?.reason).toContain('"Pause Apple Ads campaign: Discovery"');
});
