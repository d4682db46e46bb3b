/** What a good model makes of wishes for campaigns: it finds the one that is meant and queues the change. */

import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { queue } from './change-talk.ts';
import type { Answer, Conversation } from './conversation.ts';

const STATUS_WANTED =
  /^(pause|enable|resume)\b(?: (?:my|the|campaign))* (.+?)(?: campaign)?[.!]?$/i;
const NEGATIVES_WANTED = /\bnegative keywords? (.+) (?:to|in) (?:the )?(.+?)(?: campaign)?[.!]?$/i;

const BUDGET_WANTED = /\bdaily budget (?:of|for) (.+?) to \D?([\d,.]*\d)/i;

export function adsTalk(conversation: Conversation): Answer | undefined {
  const { question, results, tools } = conversation;
  const has = (name: string) => tools.some((tool) => tool.name === name);
  const budget = BUDGET_WANTED.exec(question);
  if (budget && has('meta_ads_campaigns')) {
    return metaBudgetTalk(conversation, budget[1] ?? '', budget[2] ?? '');
  }
  if (!has('apple_ads_campaigns') || !has('propose_action')) return undefined;
  const status = STATUS_WANTED.exec(question);
  const negatives = NEGATIVES_WANTED.exec(question);
  const wanted = (budget?.[1] ?? (status ?? negatives)?.[2])?.replace(/["“”]/g, '');
  if (!wanted) return undefined;

  const listed = results.find(({ name }) => name === 'apple_ads_campaigns');
  if (!listed) return { calls: [{ name: 'apple_ads_campaigns', input: { appId: 'all' } }] };
  const campaign = asArray(fieldsOf(listed.output).campaigns)
    .map(fieldsOf)
    .find(({ name }) => String(name).toLowerCase().includes(wanted.toLowerCase()));
  if (!campaign) return { text: `None of your Apple Ads campaigns is called "${wanted}".` };
  return queue(
    conversation,
    changeOf(campaign, status, negatives, budget?.[2]),
    `that for ${campaign.name}`,
  );
}

function metaBudgetTalk(conversation: Conversation, wanted: string, amount: string): Answer {
  const listed = conversation.results.find(({ name }) => name === 'meta_ads_campaigns');
  if (!listed) return { calls: [{ name: 'meta_ads_campaigns', input: { appId: 'all' } }] };
  const campaign = asArray(fieldsOf(listed.output).adAccounts)
    .flatMap((account) => asArray(fieldsOf(account).campaigns))
    .map(fieldsOf)
    .find(({ name }) => String(name).toLowerCase().includes(wanted.toLowerCase()));
  if (!campaign) return { text: `None of your campaigns on Meta is called "${wanted}".` };
  const change = {
    type: 'meta_campaign_update',
    objectId: campaign.campaignId,
    objectName: campaign.name,
    operation: 'set_budget',
    dailyBudget: Number(amount.replaceAll(',', '')),
    rationale: 'You asked for it.',
  };
  return queue(conversation, change, `that for ${campaign.name}`);
}

function changeOf(
  { campaignId, name: campaignName }: LooseRecord,
  status: RegExpExecArray | null,
  negatives: RegExpExecArray | null,
  budget: string | undefined,
): LooseRecord {
  const campaign = { campaignId, campaignName };
  if (budget) {
    const change = { operation: 'set_budget', dailyBudgetAmount: budget.replaceAll(',', '') };
    return { type: 'asa_campaign_update', ...campaign, ...change, rationale: 'You asked for it.' };
  }
  if (status) {
    const operation = status[1]?.toLowerCase() === 'pause' ? 'pause' : 'enable';
    return { type: 'asa_campaign_update', ...campaign, operation, rationale: 'You asked for it.' };
  }
  const texts = negatives?.[1]?.split(/, (?:and )?| and /) ?? [];
  return {
    type: 'asa_add_negative_keywords',
    ...campaign,
    keywords: texts.map((text) => ({ text: text.trim(), matchType: 'EXACT' })),
    rationale: 'These searches cost money and bring no installs.',
  };
}
