/**
 * The changes outside the application that the co-founder can propose, one record a type: who carries
 * one out, what it is called and what it is about.
 */

import type { ActionOf, ActionType } from './action-schemas.ts';
import { capitalized } from './capitalized.ts';
import { counted } from './counted.ts';
import { amountText } from './figures.ts';
import { trimmedText } from './loose-values.ts';
import { metaBudgetText } from './meta-budgets.ts';
import { cutText } from './short-text.ts';

/**
 * `proposed` waits for the owner. `approved` with an error is one whose execution failed: approving it
 * again tries again. `applied` is done and never deleted; `superseded` gave way to a newer proposal.
 */
export type ActionStatus = 'proposed' | 'approved' | 'applied' | 'rejected' | 'superseded';

/** Whether an applied change was only kept here. No store shows it, so it has no effect that one could wait for. */
export const isDraftReference = (externalId: string | null | undefined): boolean =>
  /^(?:version-)?draft:/.test(externalId ?? '');

/** The owner's coding agents: a delegation names the one that it is for. */
export const CODING_AGENTS = ['hermes', 'openclaw', 'cursor'] as const;

export type ActionProviderId =
  | 'slack'
  | 'linear'
  | 'github'
  | 'asc_write'
  | 'google_play_write'
  | 'webhook'
  | 'notion'
  | 'revenuecat'
  | 'email'
  | 'apple_search_ads'
  | 'meta_ads'
  | 'tiktok_ads'
  | 'ugc'
  | (typeof CODING_AGENTS)[number];

/** What an action puts into the world, word for word. */
export type ProposedText = {
  /** What stands there now: empty for nothing, null when it isn't known, absent where nothing can. */
  before?: string | null;
  after: string;
  /** What the owner must know before they agree. */
  warning?: string;
};

/** What a change is about, and where its successes and failures count. */
export type ActionArea =
  'aso_metadata' | 'aso' | 'reviews' | 'product' | 'revenue' | 'ads' | 'other';

type ActionTypeRecord<Action> = {
  /** As the owner calls one, in the middle of a sentence. */
  name: string;
  area: ActionArea;
  /** By which a message means one of these, in English and Turkish; patterns without accents. */
  words: readonly string[];
  /** The integration that carries it out; of several the action names its own. */
  providers: readonly ActionProviderId[];
  title: (action: Action) => string | null;
  /** Tells apart what shares a title. */
  subject?: (action: Action) => string;
  /** What takes one change at a time, whatever the change: two that wait would contradict each other. */
  target?: (action: Action) => string;
  /**
   * What is changed, and into what: a proposal that comes again has the same, however its reasons are
   * worded this time. Messages are new with every new text.
   */
  identity: (action: Action) => unknown[];
  /** What the title doesn't say already: nobody should agree to it unseen. */
  text?: (action: Action) => ProposedText;
  /** The chat proposes it, too. */
  isForChat?: true;
};

const SCRIPT_CHARS = 60;

const CLIP_IS_BILLED =
  'Approving has the clip made, which is billed. You approve it again before it is posted.';

type ChangedText = Pick<
  ActionOf<'asc_metadata_update'>,
  'currentValue' | 'proposedValue' | 'rankingTermsAtRisk'
>;

const changedText = ({
  currentValue,
  proposedValue,
  rankingTermsAtRisk: terms = [],
}: ChangedText): ProposedText => ({
  before: currentValue ?? null,
  after: proposedValue,
  ...(terms.length > 0 && { warning: droppedTermsWarning(terms) }),
});

/** "promotional text", "What's New". */
const fieldName = (field: string | undefined) =>
  field === 'whats_new' ? "What's New" : field?.replaceAll('_', ' ');

/** Of the other operations the title says it all. */
const budgetChange = (
  operation: string,
  present: string | undefined,
  after: string,
  per = ' a day',
): ProposedText =>
  operation === 'set_budget'
    ? { before: present ? present + per : null, after: after + per }
    : { after: '' };

function droppedTermsWarning(terms: readonly { keyword: string; rank: number }[]): string {
  const named = terms.map(({ keyword, rank }) => `"${keyword}" (#${rank})`).join(', ');
  return `This drops words for which the app ranks now: ${named}`;
}

const ACTION_TYPES: { readonly [Type in ActionType]: ActionTypeRecord<ActionOf<Type>> } = {
  slack_summary: {
    name: 'Slack message',
    area: 'other',
    words: ['slack'],
    providers: ['slack'],
    title: ({ headline }) => words`${headline}`,
    identity: ({ headline, bodyMarkdown }) => [headline, bodyMarkdown],
    text: ({ bodyMarkdown }) => ({ after: bodyMarkdown }),
  },
  linear_issue: {
    name: 'Linear issue',
    area: 'product',
    words: ['linear'],
    providers: ['linear'],
    title: ({ title }) => words`${title}`,
    identity: ({ title }) => [normalizeActionSubject(title)],
    text: ({ description }) => ({ after: description }),
    isForChat: true,
  },
  github_issue: {
    name: 'GitHub issue',
    area: 'product',
    words: ['github'],
    providers: ['github'],
    title: ({ title }) => words`${title}`,
    identity: ({ title }) => [normalizeActionSubject(title)],
    text: ({ body }) => ({ after: body }),
    isForChat: true,
  },
  asc_metadata_update: {
    name: 'metadata update',
    area: 'aso_metadata',
    words: [
      'metadata',
      'keywords?',
      'subtitle',
      'description',
      'promotional',
      'promo',
      'taslak',
      'draft',
    ],
    providers: ['asc_write'],
    title: ({ field, locale }) => words`Update ${fieldName(field)} (${locale})`,
    identity: ({ field, locale, proposedValue }) => [field, locale, proposedValue],
    text: changedText,
    isForChat: true,
  },
  asc_review_reply: {
    name: 'review reply',
    area: 'reviews',
    words: ['review', 'reply', 'yorum', 'cevap'],
    providers: ['asc_write'],
    title: ({ reviewTitle }) => words`Reply to review: ${reviewTitle}`,
    // Many reviews share a title.
    subject: ({ reviewId }) => reviewId,
    identity: ({ reviewId }) => [reviewId],
    text: ({ proposedReply, presentReply: before }) => ({
      ...(before && { before }),
      after: proposedReply,
    }),
    isForChat: true,
  },
  asc_version_create: {
    name: 'new version',
    area: 'product',
    words: ['version', 'release', 'whats new', 'changelog', 'surum', 'versiyon'],
    providers: ['asc_write'],
    title: ({ versionString }) => words`Create version ${versionString}`,
    identity: ({ versionString }) => [versionString],
    text: ({ whatsNew }) => ({ after: whatsNew ?? '' }),
    isForChat: true,
  },
  ppo_experiment_create: {
    name: 'product page experiment',
    area: 'aso',
    words: ['ppo', 'product page', 'screenshots? test'],
    providers: ['asc_write'],
    title: ({ assetType, name }) => words`PPO ${assetType} experiment: ${name}`,
    identity: ({ name }) => [normalizeActionSubject(name)],
    text: ({ treatments }) => ({ after: treatments?.map(({ name }) => name).join('\n') }),
  },
  google_play_metadata_update: {
    name: 'Play metadata update',
    area: 'aso_metadata',
    words: ['google play', 'play store', 'metadata', 'description'],
    providers: ['google_play_write'],
    title: ({ field, language }) => words`Update Google Play ${fieldName(field)} (${language})`,
    identity: ({ field, language, proposedValue }) => [field, language, proposedValue],
    text: changedText,
    isForChat: true,
  },
  webhook_post: {
    name: 'webhook event',
    area: 'other',
    words: ['webhook'],
    providers: ['webhook'],
    title: ({ event }) => words`${event}`,
    identity: ({ event, summary }) => [event, summary],
    text: ({ summary }) => ({ after: summary }),
  },
  notion_page: {
    name: 'Notion page',
    area: 'other',
    words: ['notion'],
    providers: ['notion'],
    title: ({ title }) => words`${title}`,
    identity: ({ title, bodyMarkdown }) => [title, bodyMarkdown],
    text: ({ bodyMarkdown }) => ({ after: bodyMarkdown }),
  },
  revenuecat_experiment: {
    name: 'RevenueCat offering change',
    area: 'revenue',
    words: ['revenuecat', 'offering'],
    providers: ['revenuecat'],
    title: ({ offeringName }) => words`Promote offering: ${offeringName}`,
    identity: ({ operation, offeringId }) => [operation, offeringId],
    text: ({ currentOfferingName, offeringName }) => ({
      before: currentOfferingName ?? null,
      after: offeringName,
    }),
  },
  lifecycle_campaign: {
    name: 'win-back campaign',
    area: 'revenue',
    words: ['win-?back'],
    providers: ['email'],
    title: ({ segment }) => words`Winback: ${segment}`,
    identity: ({ segment }) => [normalizeActionSubject(segment)],
    text: ({ subjectLine, bodyMarkdown }) => ({ after: `${subjectLine}\n\n${bodyMarkdown}` }),
  },
  asa_campaign_update: {
    name: 'Apple Ads campaign change',
    area: 'ads',
    words: ['apple (?:search )?ads', 'campaign', 'budget'],
    providers: ['apple_search_ads'],
    title: ({ operation, campaignName, dailyBudgetAmount, currency }) =>
      operation === 'set_budget'
        ? words`Apple Ads budget → ${amountText(Number(dailyBudgetAmount), currency)}/day: ${campaignName}`
        : words`${operation && capitalized(operation)} Apple Ads campaign: ${campaignName}`,
    target: ({ campaignId }) => campaignId,
    identity: ({ campaignId, operation, dailyBudgetAmount }) => [
      campaignId,
      operation,
      dailyBudgetAmount,
    ],
    text: ({ operation, presentBudget, dailyBudgetAmount, currency }) =>
      budgetChange(operation, presentBudget, amountText(Number(dailyBudgetAmount), currency)),
    isForChat: true,
  },
  asa_keyword_bid_update: {
    name: 'Apple Ads bid change',
    area: 'ads',
    words: ['apple (?:search )?ads', 'bid'],
    providers: ['apple_search_ads'],
    title: ({ proposedBid, currency, keywordText }) =>
      words`Apple Ads bid → ${proposedBid} ${currency}: "${keywordText}"`,
    // Several campaigns bid on the same words.
    target: ({ keywordId }) => keywordId,
    identity: ({ keywordId, proposedBid }) => [keywordId, proposedBid],
    text: ({ currentBid, proposedBid, currency }) => ({
      before: currentBid ? amountText(Number(currentBid), currency) : null,
      after: amountText(Number(proposedBid), currency),
    }),
    isForChat: true,
  },
  asa_add_negative_keywords: {
    name: 'Apple Ads negative keywords',
    area: 'ads',
    words: ['apple (?:search )?ads', 'negative keywords?'],
    providers: ['apple_search_ads'],
    title: ({ keywords, campaignName }) =>
      keywords ? words`Add ${counted(keywords.length, 'negative keyword')}: ${campaignName}` : null,
    // A campaign takes any number of them.
    target: ({ campaignId, keywords }) => JSON.stringify([campaignId, keywords]),
    identity: ({ campaignId, keywords }) => [campaignId, keywords],
    text: ({ keywords }) => ({
      after: keywords?.map(({ text, matchType }) => `${text} (${matchType})`).join('\n'),
    }),
    isForChat: true,
  },
  meta_campaign_update: {
    name: 'Meta campaign change',
    area: 'ads',
    words: ['meta ads', 'campaign', 'budget'],
    providers: ['meta_ads'],
    title: ({ operation, objectName, dailyBudgetMinor, currency }) =>
      operation === 'set_budget'
        ? words`Meta budget → ${metaBudgetText(dailyBudgetMinor, currency)}/day: ${objectName}`
        : words`${operation && capitalized(operation)} on Meta: ${objectName}`,
    target: ({ objectId }) => objectId,
    identity: ({ objectId, operation, dailyBudgetMinor }) => [
      objectId,
      operation,
      dailyBudgetMinor,
    ],
    text: ({ operation, presentBudget, dailyBudgetMinor, currency }) =>
      budgetChange(operation, presentBudget, metaBudgetText(dailyBudgetMinor, currency)),
    isForChat: true,
  },
  tiktok_campaign_update: {
    name: 'TikTok campaign change',
    area: 'ads',
    words: ['tiktok', 'campaign', 'budget'],
    providers: ['tiktok_ads'],
    title: ({ operation, campaignName, budget, currency }) =>
      operation === 'set_budget'
        ? words`TikTok budget → ${amountText(budget, currency)}: ${campaignName}`
        : words`${operation && capitalized(operation)} on TikTok: ${campaignName}`,
    target: ({ campaignId }) => campaignId,
    identity: ({ campaignId, operation, budget }) => [campaignId, operation, budget],
    text: ({ operation, presentBudget, budget, currency }) =>
      budgetChange(operation, presentBudget, amountText(budget, currency), ''),
    isForChat: true,
  },
  ugc_clip: {
    name: 'creator clip',
    area: 'other',
    words: ['clip', 'ugc'],
    providers: ['ugc'],
    title: ({ personaName, episode, title, script }) =>
      words`UGC ${personaName}${episode ? ` ep ${episode}` : ''}: ${title || (script && cutText(script, SCRIPT_CHARS))}`,
    identity: ({ personaId, script }) => [personaId, script],
    text: ({ script, caption, scene }) => ({
      after: [script, scene && `Scene: ${scene}`, caption].filter(Boolean).join('\n\n'),
      warning: CLIP_IS_BILLED,
    }),
  },
  engineering_delegate: {
    name: 'task for a coding agent',
    area: 'product',
    words: ['coding agent', 'delegat\\w*'],
    providers: CODING_AGENTS,
    title: ({ title }) => words`${title}`,
    identity: ({ title }) => [normalizeActionSubject(title)],
    text: ({ brief, constraints = [], repo, featureGap, evidence }) => ({
      after: [
        brief,
        constraints.map((one) => `- ${one}`).join('\n'),
        featureGap && `Feature gap: ${featureGap}`,
        evidence && `Evidence: ${evidence}`,
        repo && `Repository: ${repo}`,
      ]
        .filter(Boolean)
        .join('\n\n'),
    }),
  },
};

/** Null when a member that the title names is missing, as in rows of other versions. */
function words(texts: TemplateStringsArray, ...values: unknown[]): string | null {
  if (values.some((value) => value === undefined || value === null)) return null;
  return String.raw({ raw: texts }, ...values);
}

/** Any action, also of a type that this version doesn't know. */
type SomeAction = { type: string };

/** Takes the actions of its own type only, which the compiler can't follow here. */
function recordOf({ type }: SomeAction): ActionTypeRecord<never> | null {
  return isActionType(type) ? ACTION_TYPES[type] : null;
}

/** What the owner reads in place of a type's id; one that this version doesn't know has no better name. */
export const actionTypeName = (type: string): string =>
  recordOf({ type })?.name ?? type.replaceAll('_', ' ');

/** An action that lacks what its title needs goes by its type. */
export function getActionTitle(action: SomeAction): string {
  const title = recordOf(action)?.title(action as never);
  return title?.trim() ?? capitalized(actionTypeName(action.type));
}

export const actionAreaOf = (type: string | null): ActionArea =>
  (type && recordOf({ type })?.area) || 'other';

/** Why it is proposed, in the words of whoever does. */
export const reasonOf = (action: SomeAction): string | null =>
  'rationale' in action ? trimmedText(action.rationale) : null;

/** Null where the title says it all, or where a row of another version lacks it. */
export function proposedTextOf(action: SomeAction): ProposedText | null {
  const text = recordOf(action)?.text?.(action as never);
  return text?.after?.trim() ? text : null;
}

/** It puts a text or an amount in the place of another one. */
export const isReplacement = (action: SomeAction): boolean =>
  proposedTextOf(action)?.before !== undefined;

/** What is proposed is there already, as far as anybody knows. */
export function changesNothing(action: SomeAction): boolean {
  const text = proposedTextOf(action);
  return text !== null && text.before?.trim() === text.after.trim();
}

/** For messages, which have no columns and only so much room. */
export function proposedTextLines(text: ProposedText | null | undefined, maxChars: number): string {
  if (!text) return '';
  const shown = (part: string) =>
    part.length > maxChars ? `${cutText(part, maxChars)}… (the rest is in Orvanta Desktop)` : part;
  const { before, after, warning } = text;
  const change =
    before === undefined
      ? shown(after)
      : `Now: ${shown(before ?? 'not known') || 'nothing'}\nNew: ${shown(after)}`;
  return warning ? `⚠️ ${warning}\n${change}` : change;
}

/** The same for titles that differ in letter case, in white space, or in the amount after an arrow. */
export function normalizeActionSubject(title: string): string {
  return title
    .toLowerCase()
    .replace(/→[^:]*(?=:)/, '')
    .replace(/\s+/g, ' ')
    .trim();
}

/** Two actions of one type and subject are about the same thing. */
export function actionSubject(action: SomeAction): string {
  const subject = normalizeActionSubject(getActionTitle(action));
  const further = recordOf(action)?.subject?.(action as never);
  return further ? `${subject} (${further})` : subject;
}

/** Of two actions of one type with the same claim a briefing proposes only one. */
export const actionClaim = (action: SomeAction): string =>
  recordOf(action)?.target?.(action as never) ?? actionSubject(action);

const setsBudget = (action: SomeAction): boolean =>
  'operation' in action && action.operation === 'set_budget';

/** Whether the newer of two actions of one type takes the other's place: a budget doesn't undo a pause. */
export const isSameChange = (one: SomeAction, other: SomeAction): boolean =>
  actionClaim(one) === actionClaim(other) && setsBudget(one) === setsBudget(other);

export const actionIdentity = (action: SomeAction): unknown[] =>
  recordOf(action)?.identity(action as never) ?? [];

/** Null for what nobody carries out. */
export function resolveProviderId(action: SomeAction & { provider?: unknown }): string | null {
  const providers = recordOf(action)?.providers ?? [];
  if (providers.length === 1) return providers[0] ?? null;
  return providers.find((provider) => provider === action.provider) ?? null;
}

const TYPES = Object.keys(ACTION_TYPES) as ActionType[];

export const isActionType = (type: string): type is ActionType => Object.hasOwn(ACTION_TYPES, type);

/** Which kinds of actions a message means; its text is normalized. */
export const actionTypesMeantBy = (text: string): ActionType[] =>
  TYPES.filter((type) => new RegExp(`\\b(?:${ACTION_TYPES[type].words.join('|')})\\b`).test(text));

/** Providers that carry out nothing aren't in it. */
export const ACTION_TYPES_BY_PROVIDER: ReadonlyMap<string, readonly ActionType[]> = new Map(
  TYPES.flatMap((type) => ACTION_TYPES[type].providers).map((provider) => [
    provider,
    TYPES.filter((type) => ACTION_TYPES[type].providers.includes(provider)),
  ]),
);

export const CHAT_ACTION_TYPES: readonly ActionType[] = TYPES.filter(
  (type) => ACTION_TYPES[type].isForChat,
);
