/** Which integration carries out an action of the co-founder. */

export const PROVIDER_FOR_ACTION = {
  slack_summary: 'slack',
  linear_issue: 'linear',
  github_issue: 'github',
  asc_metadata_update: 'asc_write',
  asc_review_reply: 'asc_write',
  asc_version_create: 'asc_write',
  ppo_experiment_create: 'asc_write',
  google_play_metadata_update: 'google_play_write',
  webhook_post: 'webhook',
  notion_page: 'notion',
  revenuecat_experiment: 'revenuecat',
  lifecycle_campaign: 'email',
  asa_campaign_update: 'apple_search_ads',
  asa_keyword_bid_update: 'apple_search_ads',
  asa_add_negative_keywords: 'apple_search_ads',
  meta_campaign_update: 'meta_ads',
  tiktok_campaign_update: 'tiktok_ads',
  ugc_clip: 'ugc',
} as const;

/** The owner's coding agents: a delegation names the one that it is for. */
export const CODING_AGENTS = ['hermes', 'openclaw', 'cursor'] as const;

export type ActionType = keyof typeof PROVIDER_FOR_ACTION | 'engineering_delegate';

export type ActionProviderId =
  (typeof PROVIDER_FOR_ACTION)[keyof typeof PROVIDER_FOR_ACTION] | (typeof CODING_AGENTS)[number];

const WITH_FIXED_PROVIDER = Object.keys(
  PROVIDER_FOR_ACTION,
) as (keyof typeof PROVIDER_FOR_ACTION)[];

/** Providers that carry out nothing aren't in it. */
export const ACTION_TYPES_BY_PROVIDER: ReadonlyMap<string, readonly ActionType[]> = new Map<
  string,
  readonly ActionType[]
>([
  ...Map.groupBy(WITH_FIXED_PROVIDER, (type) => PROVIDER_FOR_ACTION[type]),
  ...CODING_AGENTS.map((agent) => [agent, ['engineering_delegate']] as const),
]);

/** Stored actions may be of a type that this version doesn't know: nobody carries them out. */
export function resolveProviderId(action: { type: string; provider?: unknown }): string | null {
  if (action.type === 'engineering_delegate') {
    return CODING_AGENTS.find((agent) => agent === action.provider) ?? null;
  }
  const providers: Readonly<Record<string, string>> = PROVIDER_FOR_ACTION;
  return Object.hasOwn(providers, action.type) ? (providers[action.type] ?? null) : null;
}
