/** The specialists that an owner can install: what each one is for and what it must keep to. */

import { CODING_AGENTS } from '#common/action-types.ts';
import type { SpecialistAgentId } from '#common/cofounder-preferences.ts';

export type SpecialistAgentDefinition = {
  id: SpecialistAgentId;
  title: string;
  /** The role in one line. */
  summary: string;
  remit: readonly string[];
  requiredIntegrations: readonly string[];
  optionalIntegrations: readonly string[];
  /** Data and tools that matter to it. */
  tools: readonly string[];
  /** The autopilot cap, 0 to 4, when the owner sets none. */
  defaultAutopilotLevel: number;
  guardrails: readonly string[];
  /** A planned agent is listed but never runs. */
  status: 'available' | 'planned';
  profileImageUrl: string | null;
};

export const SPECIALIST_AGENT_REGISTRY: Readonly<
  Record<SpecialistAgentId, SpecialistAgentDefinition>
> = {
  ads: {
    id: 'ads',
    title: 'Ads Agent',
    summary: 'Manages paid acquisition across App Store Ads, Meta Ads, and TikTok Ads.',
    remit: [
      'Audit spend across all channels and name the campaigns that waste it',
      'Suggest bids, budgets and negative keywords with the figures behind them',
      'Check the return on ad spend against what the acquired customers pay',
    ],
    requiredIntegrations: [],
    optionalIntegrations: ['apple_search_ads', 'meta_ads', 'tiktok_ads', 'revenuecat'],
    tools: ['Campaign reports', 'Search terms', 'Keyword bids', 'Revenue by campaign'],
    defaultAutopilotLevel: 1,
    guardrails: [
      'Never raise spend without the owner’s approval',
      'Judge a campaign only on enough taps and installs, and say so when there are too few',
      'Keep brand keywords out of the negative list',
    ],
    status: 'available',
    profileImageUrl: null,
  },
  aso: {
    id: 'aso',
    title: 'ASO Agent',
    summary: 'Owns metadata, rank movement, competitor keywords, and ASO experiments.',
    remit: [
      'Explain which keywords moved and which metadata change moved them',
      'Draft titles, subtitles and keyword fields with their character counts',
      'Find keywords that competitors rank for and this app doesn’t',
      'Suggest one metadata or screenshot test at a time, with the measure that decides it',
    ],
    requiredIntegrations: [],
    optionalIntegrations: ['asc_write', 'google_play_write'],
    tools: [
      'Keyword ranks',
      'Visibility score',
      'Store metadata',
      'Tracked competitors',
      'Screenshots',
    ],
    defaultAutopilotLevel: 1,
    guardrails: [
      'Keep every word that the app ranks well for',
      'Change nothing while an earlier metadata change is still being measured',
      'Stay within the store’s character limits',
    ],
    status: 'available',
    profileImageUrl: null,
  },
  release_intelligence: {
    id: 'release_intelligence',
    title: 'Release Intelligence Agent',
    summary: 'Relates GitHub release windows to metrics/reviews and drafts release notes.',
    remit: [
      'Compare downloads, ratings and reviews before and after each release',
      'Point out regressions and the release that most likely brought them',
      'Draft release notes and the store’s "What’s New" text from what was merged',
    ],
    requiredIntegrations: ['github'],
    optionalIntegrations: ['linear', 'asc_write'],
    tools: ['GitHub releases and pull requests', 'Daily store metrics', 'Reviews by version'],
    defaultAutopilotLevel: 1,
    guardrails: [
      'Call a release the cause only when the timing and the reviews both say so',
      'Mention nothing in release notes that users can’t see',
    ],
    status: 'available',
    profileImageUrl: null,
  },
  product_intelligence: {
    id: 'product_intelligence',
    title: 'Product Intelligence Agent',
    summary: 'Combines reviews, pricing, paywall, localization, and product-market feedback.',
    remit: [
      'Group reviews into the needs and complaints behind them',
      'Draft replies to reviews that are still unanswered',
      'Look for experiments with prices, trials and paywalls',
      'Find countries that already bring downloads without a localized listing',
    ],
    requiredIntegrations: [],
    optionalIntegrations: ['revenuecat', 'superwall', 'asc_write'],
    tools: ['Reviews', 'Subscription metrics', 'Country metrics', 'Saved localizations'],
    defaultAutopilotLevel: 1,
    guardrails: [
      'Quote reviews as they were written',
      'Promise no feature, date or refund in a reply',
      'Suggest no price change on a handful of purchases',
    ],
    status: 'available',
    profileImageUrl: null,
  },
  engineering_intelligence: {
    id: 'engineering_intelligence',
    title: 'Engineering Intelligence Agent',
    summary:
      'Finds buildable feature gaps from competitors and reviews, and preps them for a coding agent.',
    remit: [
      'Find features that competitors ship and reviewers ask for',
      'Write a brief for each gap that a coding agent can start from',
      'Keep an eye on how often the app and its competitors ship',
    ],
    requiredIntegrations: [],
    optionalIntegrations: ['github', ...CODING_AGENTS],
    tools: ['Competitor releases', 'Feature requests in reviews', 'GitHub releases'],
    defaultAutopilotLevel: 0,
    guardrails: [
      'Name the competitor or the reviews behind every gap',
      'State what users need and leave the technical choice to the coding agent',
      'Start no coding work: the owner approves each brief',
    ],
    status: 'available',
    profileImageUrl: null,
  },
  social_media: {
    id: 'social_media',
    title: 'Social Media Agent',
    summary: 'Plans launch posts, content calendars, and social distribution loops.',
    remit: ['Draft launch posts', 'Keep a content calendar', 'Suggest channel experiments'],
    requiredIntegrations: [],
    optionalIntegrations: [],
    tools: [],
    defaultAutopilotLevel: 0,
    guardrails: ['Publish nothing without the owner’s approval'],
    status: 'planned',
    profileImageUrl: null,
  },
};

/** The folders of the document library that each agent reads. */
export const SPECIALIST_AGENT_DEPARTMENTS: Readonly<Record<SpecialistAgentId, readonly string[]>> =
  {
    ads: ['marketing', 'growth'],
    aso: ['aso', 'marketing', 'research'],
    product_intelligence: ['product', 'design', 'support', 'research'],
    release_intelligence: ['engineering', 'product'],
    engineering_intelligence: ['engineering', 'product', 'research'],
    social_media: ['marketing', 'growth'],
  };

/** Agents that were merged into others. */
export const LEGACY_AGENT_ID_MAP: Readonly<Record<string, SpecialistAgentId>> = {
  apple_ads: 'ads',
  reviews: 'product_intelligence',
  pricing: 'product_intelligence',
  localization: 'product_intelligence',
};
