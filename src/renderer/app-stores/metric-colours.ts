/** The colour of each metric, on every dashboard. */

const SERIES = {
  impressions: 1,
  listing_visitors: 1,
  distinct_users: 1,
  page_views: 4,
  listing_acquisitions: 4,
  conversion: 4,
  downloads: 3,
  installs: 3,
  customers_new: 3,
  proceeds: 2,
  revenue: 2,
  mrr: 2,
  actives: 6,
  trials: 5,
  crash_rate: 5,
  anr_rate: 6,
} as const;

export type ColouredMetric = keyof typeof SERIES;

export const colourOf = (metric: ColouredMetric): string => `var(--color-series-${SERIES[metric]})`;
