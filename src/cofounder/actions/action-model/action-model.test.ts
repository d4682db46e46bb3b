import { beforeEach, expect, test } from 'vitest';
import { ACTION_TYPES_BY_PROVIDER, resolveProviderId } from '#common/action-providers.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { filterDuplicateProposedActions, listPendingActionsForApp } from './action-queue.ts';
import { type ExternalAction, ExternalActionSchema } from './external-action.ts';
import { computeActionFingerprint } from './fingerprint.ts';
import { getActionTitle, normalizeActionSubject } from './titles.ts';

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
const campaign = { campaignId: '7', campaignName: 'Brand', rationale };

test.each<[string, object]>([
  ['Update subtitle (de-DE)', metadata()],
  ['Reply to review: Great app', reply()],
  [
    'ASA budget → 40 EUR/day: Brand',
    {
      type: 'asa_campaign_update',
      operation: 'set_budget',
      dailyBudgetAmount: '40',
      currency: 'EUR',
      ...campaign,
    },
  ],
  [
    'ASA budget → ? /day: Brand',
    { type: 'asa_campaign_update', operation: 'set_budget', ...campaign, campaignName: 'Brand ' },
  ],
  [
    'ASA bid → 1.2 USD: "white noise"',
    {
      type: 'asa_keyword_bid_update',
      proposedBid: '1.2',
      currency: 'USD',
      keywordText: 'white noise',
    },
  ],
  [
    'ASA +2 negative keywords: Brand',
    { type: 'asa_add_negative_keywords', keywords: [{}, {}], ...campaign },
  ],
  [
    'Meta budget → 0.00/day: Spring',
    { type: 'meta_campaign_update', operation: 'set_budget', objectName: 'Spring' },
  ],
  [
    'Meta budget → 12.35/day: Spring',
    {
      type: 'meta_campaign_update',
      operation: 'set_budget',
      objectName: 'Spring',
      dailyBudgetMinor: 1234.5,
    },
  ],
  [
    'TikTok budget → ?: Brand',
    { type: 'tiktok_campaign_update', operation: 'set_budget', ...campaign },
  ],
  ['TikTok disable: Brand', { type: 'tiktok_campaign_update', operation: 'disable', ...campaign }],
  ['UGC Ida ep 3: Night', { type: 'ugc_clip', personaName: 'Ida', episode: 3, title: 'Night' }],
  [
    `UGC Ida: ${'I slept. '.repeat(6)}I slep`,
    {
      type: 'ugc_clip',
      personaName: 'Ida',
      episode: 0,
      title: '',
      script: 'I slept. '.repeat(20),
    },
  ],
  ['generate_localization', { type: 'generate_localization' }],
  ['toString', { type: 'toString' }],
  // Rows of other versions may lack what a title needs.
  ['ugc_clip', { type: 'ugc_clip', personaName: 'Ida' }],
  ['asa_add_negative_keywords', { type: 'asa_add_negative_keywords', campaignName: 'Brand' }],
])('the title "%s"', (title, action) => {
  expect(getActionTitle(action as ExternalAction)).toBe(title);
});

test('a subject stays the same whatever the amount and the spelling', () => {
  expect(normalizeActionSubject('ASA budget → 40 EUR/day:  Brand')).toBe(
    normalizeActionSubject('asa budget → ? /day: brand '),
  );
  expect(normalizeActionSubject('Create version 1.2')).not.toBe(
    normalizeActionSubject('Create version 1.3'),
  );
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

test('every type has its provider, and a delegation names its own', () => {
  const types = [...ACTION_TYPES_BY_PROVIDER.values()].flat();
  const schemas = ExternalActionSchema.options.map((schema) => schema.shape.type.value);
  expect(new Set(types)).toEqual(new Set(schemas));
  expect(ACTION_TYPES_BY_PROVIDER.get('apple_search_ads')).toHaveLength(3);
  expect(resolveProviderId(metadata())).toBe('asc_write');
  expect(resolveProviderId({ type: 'engineering_delegate', provider: 'cursor' })).toBe('cursor');
  expect(resolveProviderId({ type: 'engineering_delegate', provider: 'linear' })).toBeNull();
  expect(resolveProviderId({ type: 'constructor' })).toBeNull();
});

test('what waits already is not proposed again', async () => {
  const waiting = async (status: string, payload: ExternalAction, row: object = {}) => {
    const { error } = await client.from('cofounder_actions').insert({
      owner_email: ownerEmail,
      app_id: '1',
      fingerprint: crypto.randomUUID(),
      action_type: payload.type,
      payload,
      status,
      ...row,
    });
    expect(error).toBeNull();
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
  expect(kept).toEqual([keywords, otherReview, keywords]);
  const id = pending[1]?.id.slice(0, 8);
  expect(skipped[0]).toEqual({
    action: again,
    reason: `Already pending (action ${id}…): "Update subtitle (de-DE)"`,
  });
  expect(skipped).toHaveLength(2);
});
