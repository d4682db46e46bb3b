/** The datasets that local syncs fill: their names, their sync and the tables that hold them. */

export type LocalDataset = {
  id: string;
  label: string;
  description: string;
  /** Tables of the connector store, in order. */
  tables: readonly string[];
  provider: string;
  capability: string;
};

const REVENUECAT: LocalDataset = {
  id: 'revenuecat',
  label: 'RevenueCat',
  description: 'Cross-platform revenue, subscriptions, and customer metrics from RevenueCat.',
  tables: [
    'revenuecat_projects',
    'revenuecat_overview_metrics',
    'revenuecat_chart_points',
    'revenuecat_revenue_daily',
  ],
  provider: 'revenuecat',
  capability: 'revenue',
};

/** In the order of every list that shows them. */
export const LOCAL_DATASETS: readonly LocalDataset[] = [
  REVENUECAT,
  {
    id: 'asc-analytics',
    label: 'ASC Store Analytics',
    description:
      'App Store downloads, proceeds, impressions, subscription metrics, and territory breakdown from ASC reports.',
    tables: [
      'asc_daily_metrics',
      'asc_country_metrics',
      'asc_analytics_daily_metrics',
      'asc_analytics_source_metrics',
      'asc_subscription_metrics_daily',
    ],
    provider: 'app_store_connect',
    capability: 'analytics',
  },
  {
    id: 'apple-ads',
    label: 'Apple Search Ads',
    description:
      'Keyword spend, installs, and profitability joined with local RevenueCat attribution.',
    tables: [
      'apple_ads_campaign_daily_metrics',
      'apple_ads_keyword_daily_metrics',
      'apple_ads_search_term_daily_metrics',
    ],
    provider: 'apple_search_ads',
    capability: 'ads',
  },
  {
    id: 'google-play',
    label: 'Google Play',
    description:
      'Vitals, installs, store listing metrics, and country breakdown from Play Console bulk reports.',
    tables: [
      'google_play_vitals_daily',
      'google_play_daily_metrics',
      'google_play_country_metrics',
      'google_play_store_performance_daily',
      'google_play_store_performance_breakdowns',
      'google_play_reviews',
    ],
    provider: 'google_play',
    capability: 'reports',
  },
  {
    id: 'meta-ads',
    label: 'Meta Ads',
    description: 'Campaign, ad set and ad spend synced locally via Meta Marketing API (OAuth).',
    tables: ['meta_ads_level_snapshots'],
    provider: 'meta_ads',
    capability: 'ads',
  },
  {
    id: 'tiktok-ads',
    label: 'TikTok Ads',
    description:
      'Campaign, ad group and ad performance synced locally via TikTok Marketing API (OAuth).',
    tables: ['tiktok_ads_level_snapshots'],
    provider: 'tiktok_ads',
    capability: 'ads',
  },
  {
    id: 'seo-growth',
    label: 'SEO Growth',
    description:
      'Google rank history, keyword metrics and competitor keywords for your websites, scanned from DataForSEO on this Mac.',
    tables: [
      'seo_projects',
      'seo_keywords',
      'seo_rank_checks',
      'seo_serp_snapshots',
      'seo_keyword_metrics',
      'seo_competitors',
      'seo_competitor_keywords',
    ],
    provider: 'dataforseo',
    capability: 'seo',
  },
];

export function getLocalDataset(id: string): LocalDataset {
  return LOCAL_DATASETS.find((dataset) => dataset.id === id) ?? REVENUECAT;
}
