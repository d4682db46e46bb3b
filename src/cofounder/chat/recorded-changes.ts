/**
 * What the chat changes at once, at the owner's word, is kept beside the changes that they approve: the
 * lists of what was done, the briefings, the memory and the measurements know of both.
 */

import type { ToolSet } from 'ai';
import { type ExternalAction, ExternalActionSchema } from '#common/action-schemas.ts';
import { fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { recordDone } from '../actions/action-review.ts';
import { withBudgets } from '../actions/ad-budgets.ts';
import { appOfChange } from '../actions/changed-app.ts';
import { withLiveText } from '../actions/live-texts.ts';
import { withTrueNames } from '../actions/true-names.ts';

type Context = { ownerEmail: string; appId: string };

const RATIONALE = 'You said so in the chat.';

/** The same as a proposal would say it; names and what was there before are found out. */
const ACTIONS: Readonly<Record<string, (input: LooseRecord) => readonly LooseRecord[]>> = {
  reply_to_review: ({ reviewId, body }) => [
    {
      type: 'asc_review_reply',
      reviewId,
      reviewTitle: '',
      reviewRating: 0,
      proposedReply: body,
      tone: 'your own',
    },
  ],
  asc_metadata_update: (input) => [{ type: 'asc_metadata_update', ...input }],
  asc_version_create: (input) => [{ type: 'asc_version_create', ...input }],
  linear_create_issue: ({ title, description = '' }) => [
    { type: 'linear_issue', title, description },
  ],
  apple_ads_set_campaign: ({ campaignId, status, dailyBudgetAmount: budget }) => {
    const change = { type: 'asa_campaign_update', campaignId, campaignName: campaignId };
    return [
      ...(status ? [{ ...change, operation: status === 'PAUSED' ? 'pause' : 'enable' }] : []),
      ...(budget
        ? [{ ...change, operation: 'set_budget', dailyBudgetAmount: String(budget) }]
        : []),
    ];
  },
  apple_ads_set_keyword_bid: ({ campaignId, keywordId, bidAmount }) =>
    bidAmount
      ? [
          {
            ...{ type: 'asa_keyword_bid_update', campaignId, keywordId, keywordText: keywordId },
            ...{ proposedBid: String(bidAmount), currency: 'USD' },
          },
        ]
      : [],
  apple_ads_add_negative_keywords: ({ campaignId, keywords }) => [
    { type: 'asa_add_negative_keywords', campaignId, campaignName: campaignId, keywords },
  ],
  meta_ads_set_status: ({ objectId, status }) => [
    {
      ...{ type: 'meta_campaign_update', objectId, objectName: objectId },
      operation: status === 'PAUSED' ? 'pause' : 'activate',
    },
  ],
  meta_ads_set_budget: ({ objectId, dailyBudget }) =>
    dailyBudget
      ? [
          {
            ...{ type: 'meta_campaign_update', objectId, objectName: objectId },
            ...{ operation: 'set_budget', dailyBudget },
          },
        ]
      : [],
  tiktok_ads_set_campaign_status: ({ status, ...campaign }) => [
    {
      ...{ type: 'tiktok_campaign_update', campaignName: campaign.campaignId, ...campaign },
      operation: status === 'DISABLE' ? 'disable' : 'enable',
    },
  ],
  tiktok_ads_set_campaign_budget: (input) => [
    {
      ...{ type: 'tiktok_campaign_update', campaignName: input.campaignId, ...input },
      operation: 'set_budget',
    },
  ],
};

export function recordingChanges(tools: ToolSet, { ownerEmail, appId: current }: Context): ToolSet {
  const recording = Object.entries(tools).map(([name, tool]) => {
    const { execute } = tool;
    const actionsOf = ACTIONS[name];
    if (!execute || !actionsOf) return [name, tool];
    const executeAndRecord: typeof execute = async (input, options) => {
      const given = fieldsOf(input);
      const named = trimmedText(given.appId) ?? current;
      const changes = await Promise.all(
        actionsOf(given).map((action) =>
          optional('what is changed', null, foundOut({ ownerEmail, appId: named }, action)),
        ),
      );
      const output = await execute(input, options);
      const { ok, detail } = fieldsOf(output);
      for (const change of ok === true ? changes : []) {
        const done = {
          externalId: idIn(fieldsOf(output)),
          detail: trimmedText(detail) ?? undefined,
        };
        const record = change && recordDone({ ownerEmail, ...change }, done);
        if (record) await optional('the record of a change', null, record);
      }
      return output;
    };
    return [name, { ...tool, execute: executeAndRecord }];
  });
  return Object.fromEntries(recording);
}

async function foundOut(
  { ownerEmail, appId: named }: Context,
  given: LooseRecord,
): Promise<{ appId: string; action: ExternalAction }> {
  const appId = await appOfChange(ownerEmail, given, named);
  const { keywordId } = given;
  const adGroupId = keywordId ? await adGroupOf(ownerEmail, String(keywordId)) : null;
  const action = ExternalActionSchema.parse({
    ...given,
    rationale: RATIONALE,
    ...(adGroupId && { adGroupId }),
  });
  const titled = await withTrueNames(ownerEmail, action);
  const budgeted = await withBudgets(ownerEmail, titled);
  return { appId, action: await withLiveText(ownerEmail, appId, budgeted) };
}

async function adGroupOf(ownerEmail: string, keywordId: string): Promise<string | null> {
  const { data } = await supabase
    .from('apple_ads_keyword_daily_metrics')
    .select('ad_group_id')
    .match({ owner_email: ownerEmail, keyword_id: keywordId })
    .limit(1);
  return data[0]?.ad_group_id ?? null;
}

/** As the approved change would have it. */
const idIn = (output: LooseRecord): string | undefined =>
  ['identifier', 'responseId', 'localizationId', 'versionId', 'keywordId', 'campaignId', 'objectId']
    .map((member) => trimmedText(output[member]))
    .find((id) => id !== null) ?? undefined;
