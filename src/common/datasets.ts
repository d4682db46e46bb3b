/**
 * The datasets that local syncs fill. Settings, sidebar, palette, tray and statistics, what a brief
 * wants fresh and what the co-founder imports all follow from these records. How each sync works lies
 * in `src/main/datasets/`.
 */

import { capitalized } from './capitalized.ts';
import { normalizeEmail } from './email.ts';
import { byProvider, type DataMode, type SyncTarget } from './providers.ts';
import type { StorePlatform } from './store-platform.ts';

/** The files of the connector store, in the order of every list that shows them. */
export const STORE_DOMAINS = {
  app_store_connect: { file: 'app-store-connect.db', label: 'App Store Connect' },
  monetization: { file: 'apple-ads-revenuecat.db', label: 'Apple Ads & RevenueCat' },
  google_play: { file: 'google-play.db', label: 'Google Play' },
  keyword: { file: 'keyword.db', label: 'Keyword ranks' },
  paid_social: { file: 'paid-social.db', label: 'Meta & TikTok Ads' },
  seo_growth: { file: 'seo-growth.db', label: 'SEO' },
} as const;

export type DbDomain = keyof typeof STORE_DOMAINS;

/** In each of these files: when the rows of a table's day were last written, and how many there are. */
export const WRITTEN_DAYS = 'written_days';

/** As SQL: the day that a row of the store belongs to. Rows of tables without days have the empty one. */
export function storedDay(columns: readonly string[], row: '' | 'new.' | 'old.' = ''): string {
  if (columns.includes('metric_date')) return `${row}metric_date`;
  const written = 'review_last_modified_at';
  return columns.includes(written) ? `COALESCE(substr(${row}${written}, 1, 10), '')` : "''";
}

type DatasetSync = {
  capability: string;
  /** What it brings, in a few words. */
  hint: string;
  /** For one that its owner pays for. */
  price?: string;
  /** Whose briefs want its figures fresh. */
  platforms: readonly StorePlatform[];
  /** Those that hold its figures, when it doesn't fill the whole dataset. */
  tables?: readonly string[];
  /** Where screens read the figures until the user chooses: here, unless it says otherwise. */
  defaultMode?: DataMode;
};

export type LocalDataset = {
  id: string;
  label: string;
  description: string;
  provider: string;
  domain: DbDomain;
  /** By name, with what each holds: for lists, and for sentences on the days that one lacks. */
  tables: Readonly<Record<string, string>>;
  /** The first is the one that the dataset's own button starts. */
  syncs: readonly [DatasetSync, ...DatasetSync[]];
};

const APPLE_ADS_TABLES = {
  apple_ads_campaign_daily_metrics: 'Campaigns',
  apple_ads_ad_group_daily_metrics: 'Ad groups',
  apple_ads_country_daily_metrics: 'Countries',
  apple_ads_keyword_daily_metrics: 'Keywords',
  apple_ads_search_term_daily_metrics: 'Search terms',
} as const;

const GOOGLE_PLAY_REPORTS = {
  google_play_daily_metrics: 'Installs',
  google_play_country_metrics: 'Installs by country',
  google_play_store_performance_daily: 'Listing visitors',
  google_play_store_performance_breakdowns: 'Listing visitors by source',
  google_play_reviews: 'Reviews',
} as const;

const GOOGLE_PLAY_VITALS = { google_play_vitals_daily: 'Crashes and daily users' } as const;

const DATASETS = [
  {
    id: 'revenuecat',
    label: 'RevenueCat',
    description: 'Subscription revenue, MRR, and customer metrics from RevenueCat.',
    provider: 'revenuecat',
    domain: 'monetization',
    tables: {
      revenuecat_projects: 'RevenueCat projects',
      revenuecat_overview_metrics: 'Current figures',
      revenuecat_chart_points: 'Figures by day',
      revenuecat_revenue_daily: 'Revenue by keyword',
    },
    syncs: [
      {
        capability: 'revenue',
        hint: 'Revenue, subscriptions and customers of every project',
        platforms: ['apple', 'google'],
      },
    ],
  },
  {
    id: 'asc-analytics',
    label: 'ASC Store Analytics',
    description: 'Sales, analytics, and subscription metrics from App Store Connect.',
    provider: 'app_store_connect',
    domain: 'app_store_connect',
    tables: {
      asc_daily_metrics: 'Downloads and proceeds',
      asc_country_metrics: 'Downloads and proceeds by country',
      asc_analytics_daily_metrics: 'Impressions and page views',
      asc_analytics_source_metrics: 'Impressions and page views by source',
      asc_subscription_metrics_daily: 'Subscriptions',
    },
    syncs: [
      {
        capability: 'analytics',
        hint: 'Store analytics, proceeds and subscriptions',
        platforms: ['apple'],
        defaultMode: 'cloud',
      },
    ],
  },
  {
    id: 'apple-ads',
    label: 'Apple Search Ads',
    description: 'Campaign spend, installs, and profitability from Apple Search Ads.',
    provider: 'apple_search_ads',
    domain: 'monetization',
    tables: APPLE_ADS_TABLES,
    syncs: [
      { capability: 'ads', hint: 'Campaigns, keywords and search terms', platforms: ['apple'] },
      {
        capability: 'profitability',
        hint: 'Ad spend joined with attributed revenue',
        platforms: [],
        tables: [...Object.keys(APPLE_ADS_TABLES), 'revenuecat_revenue_daily'],
      },
    ],
  },
  {
    id: 'google-play',
    label: 'Google Play',
    description:
      'Reports (installs, store data, reviews cache) and vitals from Google Play Console.',
    provider: 'google_play',
    domain: 'google_play',
    tables: { ...GOOGLE_PLAY_REPORTS, ...GOOGLE_PLAY_VITALS },
    syncs: [
      {
        capability: 'reports',
        hint: 'Installs, store listing and the reviews cache',
        platforms: ['google'],
        tables: Object.keys(GOOGLE_PLAY_REPORTS),
      },
      {
        capability: 'vitals',
        hint: 'Crashes, unresponsiveness and daily users',
        platforms: ['google'],
        tables: Object.keys(GOOGLE_PLAY_VITALS),
      },
    ],
  },
  {
    id: 'meta-ads',
    label: 'Meta Ads',
    description: 'Campaign, ad set and ad insights from Meta Marketing API (90-day window).',
    provider: 'meta_ads',
    domain: 'paid_social',
    tables: { meta_ads_level_snapshots: 'Campaigns, ad sets and ads' },
    syncs: [{ capability: 'ads', hint: 'Campaigns, ad sets and ads', platforms: [] }],
  },
  {
    id: 'tiktok-ads',
    label: 'TikTok Ads',
    description: 'Campaign, ad group and ad performance from TikTok Marketing API (90-day window).',
    provider: 'tiktok_ads',
    domain: 'paid_social',
    tables: { tiktok_ads_level_snapshots: 'Campaigns, ad groups and ads' },
    syncs: [{ capability: 'ads', hint: 'Campaigns, ad groups and ads', platforms: [] }],
  },
  {
    id: 'seo-growth',
    label: 'SEO Growth',
    description:
      'Google rank history, keyword metrics and competitor keywords for your websites, scanned from DataForSEO on this computer.',
    provider: 'dataforseo',
    domain: 'seo_growth',
    tables: {
      seo_projects: 'SEO projects',
      seo_keywords: 'SEO keywords',
      seo_rank_checks: 'Rank checks',
      seo_serp_snapshots: 'Search results of today',
      seo_keyword_metrics: 'Search volumes',
      seo_competitors: 'SEO competitors',
      seo_competitor_keywords: 'Keywords of competitors',
    },
    syncs: [
      {
        capability: 'seo',
        hint: 'Google ranks and keyword metrics of your websites',
        price: 'DataForSEO bills about $1.75 for 100 keywords.',
        platforms: [],
        defaultMode: 'cloud',
      },
    ],
  },
] as const satisfies readonly LocalDataset[];

/** In the order of every list that shows them. */
export const LOCAL_DATASETS: readonly LocalDataset[] = DATASETS;

/** An id that no dataset has stands for the first. */
export function getLocalDataset(id: string): LocalDataset {
  return LOCAL_DATASETS.find((dataset) => dataset.id === id) ?? DATASETS[0];
}

/** What a table holds, in a few words; one that belongs to no dataset keeps its name. */
export function tableLabel(table: string): string {
  const dataset = LOCAL_DATASETS.find(({ tables }) => Object.hasOwn(tables, table));
  return dataset?.tables[table] ?? inWords(table);
}

const NAMES: readonly [start: string, name: string][] = [
  ['asc', 'App Store'],
  ['apple ads', 'Apple Ads'],
  ['google play', 'Google Play'],
  ['revenuecat', 'RevenueCat'],
  ['seo', 'SEO'],
];

/** "revenuecat_key_projects" reads "RevenueCat key projects". */
function inWords(table: string): string {
  const words = table.replaceAll('_', ' ');
  const known = NAMES.find(([start]) => words.startsWith(`${start} `));
  return known ? known[1] + words.slice(known[0].length) : capitalized(words);
}

type TableRows = { name: string; rows: number; owned?: Readonly<Record<string, number>> };

/** None while its own page is still empty: others have brought all that is there. */
export function datasetRowCount(
  { id, tables }: LocalDataset,
  stats: readonly TableRows[],
  /** Who is signed in. */
  ownerEmail: string | null = null,
): number {
  const own = stats.filter(({ name }) => Object.hasOwn(tables, name));
  const hasOwners = own.some(({ owned }) => owned);
  const filled = own
    .map((stat) => ({
      ...stat,
      rows: stat.owned ? (stat.owned[normalizeEmail(ownerEmail ?? '')] ?? 0) : stat.rows,
    }))
    .filter(({ rows }) => rows > 0);
  const isOfOthers = ({ name, owned }: TableRows) =>
    hasOwners
      ? !owned
      : LOCAL_SYNCS.some((sync) => sync.dataset.id !== id && sync.tables.includes(name));
  return filled.every(isOfOthers) ? 0 : filled.reduce((total, { rows }) => total + rows, 0);
}

// Syncs

type IdsOf<Dataset> = Dataset extends {
  provider: infer Provider extends string;
  syncs: infer Syncs;
}
  ? Syncs extends readonly { capability: infer Capability extends string }[]
    ? `${Provider}:${Capability}`
    : never
  : never;

/** A provider and one of its capabilities. */
export type SyncId = IdsOf<(typeof DATASETS)[number]>;

export type LocalSync = SyncTarget &
  Required<Omit<DatasetSync, 'price'>> &
  Pick<DatasetSync, 'price'> & { id: SyncId; dataset: LocalDataset };

export const syncRouteKey = (provider: string, capability: string) => `${provider}:${capability}`;

/** A screen offers a sync only when it stands here. */
export const LOCAL_SYNCS: readonly LocalSync[] = LOCAL_DATASETS.flatMap((dataset) =>
  dataset.syncs.map((sync) => ({
    tables: Object.keys(dataset.tables),
    defaultMode: 'local' as const,
    ...sync,
    dataset,
    provider: dataset.provider,
    id: syncRouteKey(dataset.provider, sync.capability) as SyncId,
  })),
).sort(byProvider);

export function findLocalSync({ provider, capability }: SyncTarget): LocalSync | undefined {
  return LOCAL_SYNCS.find((sync) => sync.provider === provider && sync.capability === capability);
}

/** The sync itself and those of its dataset that read the same reports. */
export function syncsLike(target: SyncTarget): SyncTarget[] {
  const tables = new Set(findLocalSync(target)?.tables);
  const alike = LOCAL_SYNCS.filter(
    (sync) => sync.provider === target.provider && sync.tables.some((table) => tables.has(table)),
  );
  return alike.length > 0 ? alike : [target];
}

// Where data come from

type RoutedCapability = SyncTarget & {
  /** Until the user chooses. */
  defaultMode: DataMode;
};

/** What can be routed without a sync of this version. */
const OTHER_ROUTES: readonly RoutedCapability[] = [
  { provider: 'app_store_connect', capability: 'reviews', defaultMode: 'local' },
  { provider: 'google_play', capability: 'reviews', defaultMode: 'local' },
  { provider: 'fal', capability: 'ugc', defaultMode: 'cloud' },
];

/** Every provider and capability that can be routed, in the order in which lists show them. */
export const ROUTED_CAPABILITIES: readonly RoutedCapability[] = [
  ...LOCAL_SYNCS,
  ...OTHER_ROUTES.filter((route) => !findLocalSync(route)),
].sort(byProvider);
