/** Outside services by id: their names, and what of each can be synced or routed. */

export type DataMode = 'cloud' | 'local';

const PROVIDER_LABELS: Readonly<Record<string, string>> = {
  app_store_connect: 'App Store Connect',
  apple_search_ads: 'Apple Search Ads',
  google_play: 'Google Play Console',
  revenuecat: 'RevenueCat',
  meta_ads: 'Meta Ads',
  tiktok_ads: 'TikTok Ads',
  dataforseo: 'DataForSEO',
  fal: 'fal.ai',
  elevenlabs: 'ElevenLabs',
  linear: 'Linear',
  github: 'GitHub',
  slack: 'Slack',
  notion: 'Notion',
  telegram: 'Telegram',
  webhook: 'Webhook',
  asc_write: 'App Store Connect',
  google_play_write: 'Google Play',
};

/** The provider's name as users know it; an unknown provider keeps its id. */
export function providerLabel(provider: string): string {
  return Object.hasOwn(PROVIDER_LABELS, provider)
    ? (PROVIDER_LABELS[provider] ?? provider)
    : provider;
}

export type RoutedCapability = {
  provider: string;
  capability: string;
  /** Where the data comes from until the user chooses. */
  defaultMode: DataMode;
};

/** Every provider and capability that can be routed, in the order in which lists show them. */
export const ROUTED_CAPABILITIES: readonly RoutedCapability[] = [
  { provider: 'app_store_connect', capability: 'analytics', defaultMode: 'cloud' },
  { provider: 'app_store_connect', capability: 'reviews', defaultMode: 'local' },
  { provider: 'google_play', capability: 'reports', defaultMode: 'local' },
  { provider: 'google_play', capability: 'reviews', defaultMode: 'local' },
  { provider: 'google_play', capability: 'vitals', defaultMode: 'local' },
  { provider: 'apple_search_ads', capability: 'ads', defaultMode: 'local' },
  { provider: 'apple_search_ads', capability: 'profitability', defaultMode: 'local' },
  { provider: 'revenuecat', capability: 'revenue', defaultMode: 'local' },
  { provider: 'meta_ads', capability: 'ads', defaultMode: 'local' },
  { provider: 'tiktok_ads', capability: 'ads', defaultMode: 'local' },
  { provider: 'dataforseo', capability: 'seo', defaultMode: 'cloud' },
  { provider: 'fal', capability: 'ugc', defaultMode: 'cloud' },
];

const CAPABILITY_LABELS: Readonly<Record<string, string>> = {
  analytics: 'Analytics',
  reviews: 'Reviews',
  reports: 'Reports',
  vitals: 'Vitals',
  ads: 'Ads',
  revenue: 'Revenue',
  profitability: 'Profitability',
  seo: 'Search data',
  ugc: 'Media generation',
};

export function capabilityLabel(capability: string): string {
  return Object.hasOwn(CAPABILITY_LABELS, capability)
    ? (CAPABILITY_LABELS[capability] ?? capability)
    : capability;
}

export type SyncTarget = { provider: string; capability: string };

/** The syncs that this version can run. A screen offers a sync only when it stands here. */
export const SYNC_TARGETS: readonly SyncTarget[] = [
  { provider: 'app_store_connect', capability: 'analytics' },
  { provider: 'google_play', capability: 'reports' },
  { provider: 'google_play', capability: 'vitals' },
  { provider: 'apple_search_ads', capability: 'ads' },
  { provider: 'apple_search_ads', capability: 'profitability' },
  { provider: 'revenuecat', capability: 'revenue' },
];

export function canSync(provider: string, capability: string): boolean {
  return SYNC_TARGETS.some(
    (target) => target.provider === provider && target.capability === capability,
  );
}
