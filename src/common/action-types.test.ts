import { expect, test } from 'vitest';
import { ExternalActionSchema } from './action-schemas.ts';
import {
  ACTION_TYPES_BY_PROVIDER,
  actionSubject,
  getActionTitle,
  normalizeActionSubject,
  proposedTextOf,
  resolveProviderId,
} from './action-types.ts';

const rationale = 'Two terms of the description rank nowhere.';
const campaign = { campaignId: '7', campaignName: 'Brand', rationale };
const appleBudget = {
  ...{ type: 'asa_campaign_update', operation: 'set_budget', dailyBudgetAmount: '9000' },
  ...campaign,
};

test.each<[string, { type: string; [member: string]: unknown }]>([
  [
    'Update subtitle (de-DE)',
    { type: 'asc_metadata_update', field: 'subtitle', locale: 'de-DE', rationale },
  ],
  [
    'Reply to review: Great app',
    { type: 'asc_review_reply', reviewId: '14', reviewTitle: 'Great app' },
  ],
  [
    'Apple Ads budget → €40/day: Brand',
    {
      type: 'asa_campaign_update',
      operation: 'set_budget',
      dailyBudgetAmount: '40',
      currency: 'EUR',
      ...campaign,
    },
  ],
  [
    'Apple Ads budget → ?/day: Brand',
    { type: 'asa_campaign_update', operation: 'set_budget', ...campaign, campaignName: 'Brand ' },
  ],
  [
    'Pause Apple Ads campaign: Brand',
    { type: 'asa_campaign_update', operation: 'pause', ...campaign },
  ],
  ['Apple Ads campaign change', { type: 'asa_campaign_update', ...campaign }],
  [
    'Apple Ads bid → 1.2 USD: "white noise"',
    {
      type: 'asa_keyword_bid_update',
      proposedBid: '1.2',
      currency: 'USD',
      keywordText: 'white noise',
    },
  ],
  [
    'Add 2 negative keywords: Brand',
    { type: 'asa_add_negative_keywords', keywords: [{}, {}], ...campaign },
  ],
  [
    'Meta budget → ?/day: Spring',
    { type: 'meta_campaign_update', operation: 'set_budget', objectName: 'Spring' },
  ],
  [
    'Meta budget → $12.35/day: Spring',
    {
      type: 'meta_campaign_update',
      operation: 'set_budget',
      objectName: 'Spring',
      dailyBudgetMinor: 1235,
      currency: 'USD',
    },
  ],
  // Yen have no cents.
  [
    'Meta budget → ¥5,000/day: Spring',
    {
      type: 'meta_campaign_update',
      operation: 'set_budget',
      objectName: 'Spring',
      dailyBudgetMinor: 5000,
      currency: 'JPY',
    },
  ],
  [
    'TikTok budget → ?: Brand',
    { type: 'tiktok_campaign_update', operation: 'set_budget', ...campaign },
  ],
  [
    'Disable on TikTok: Brand',
    { type: 'tiktok_campaign_update', operation: 'disable', ...campaign },
  ],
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
  ['Generate localization', { type: 'generate_localization' }],
  ['ToString', { type: 'toString' }],
  // Rows of other versions may lack what a title needs.
  ['Creator clip', { type: 'ugc_clip', personaName: 'Ida' }],
  ['Apple Ads negative keywords', { type: 'asa_add_negative_keywords', campaignName: 'Brand' }],
])('the title "%s"', (title, action) => {
  expect(getActionTitle(action)).toBe(title);
});

test('a subject stays the same whatever the amount and the spelling', () => {
  expect(normalizeActionSubject('ASA budget → 40 EUR/day:  Brand')).toBe(
    normalizeActionSubject('asa budget → ? /day: brand '),
  );
  expect(normalizeActionSubject('Create version 1.2')).not.toBe(
    normalizeActionSubject('Create version 1.3'),
  );
});

test.each([
  [{ type: 'asa_campaign_update', operation: 'pause', ...campaign }, null],
  [
    { ...appleBudget, currency: 'USD', presentBudget: '$140' },
    { before: '$140 a day', after: '$9,000 a day' },
  ],
  [appleBudget, { before: null, after: '9000 a day' }],
  [
    { type: 'asc_metadata_update', currentValue: '', proposedValue: 'New tides' },
    { before: '', after: 'New tides' },
  ],
])('of %j the owner reads %j', (action, text) => {
  expect(proposedTextOf(action)).toEqual(text);
});

test('reviews of one title are different subjects', () => {
  const reply = { type: 'asc_review_reply', reviewTitle: 'Great app' };
  expect(actionSubject({ ...reply, reviewId: '14' } as { type: string })).not.toBe(
    actionSubject({ ...reply, reviewId: '15' } as { type: string }),
  );
});

test('every type has its provider, and a delegation names its own', () => {
  const types = [...ACTION_TYPES_BY_PROVIDER.values()].flat();
  const schemas = ExternalActionSchema.options.map((schema) => schema.shape.type.value);
  expect(new Set(types)).toEqual(new Set(schemas));
  expect(ACTION_TYPES_BY_PROVIDER.get('apple_search_ads')).toHaveLength(3);
  expect(resolveProviderId({ type: 'asc_metadata_update' })).toBe('asc_write');
  expect(resolveProviderId({ type: 'engineering_delegate', provider: 'cursor' })).toBe('cursor');
  expect(resolveProviderId({ type: 'engineering_delegate', provider: 'linear' })).toBeNull();
  expect(resolveProviderId({ type: 'constructor' })).toBeNull();
});
