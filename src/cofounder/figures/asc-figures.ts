/** What an App Store app has sold and how often it was seen there, from the copies of the store syncs. */

import { appStoreFigures } from '#common/app-store-figures.ts';
import { sumOf } from '#common/figures.ts';
import { type AppOfUser, readAppStoreDays } from './app-store-days.ts';
import { type StoreMetrics, type StoreVisits, storeMetricsOf, visitRate } from './store-metrics.ts';

export type AscMetricsSummary = StoreMetrics & {
  /** A line of the sales report, not the number of people who pay. */
  subscriptionsActive?: number;
};

const TOP_SOURCES = 5;
const MONTH = 30;

/** Revenue is what Apple pays of it. */
export async function getAscFigures(
  app: AppOfUser,
): Promise<{ metrics: AscMetricsSummary | null; analytics: StoreVisits | null }> {
  const days = await readAppStoreDays(app, MONTH);
  const [week, month] = [appStoreFigures(days, 7), appStoreFigures(days, MONTH)];
  const metrics = storeMetricsOf({
    week: { downloads: week.downloads, revenue: week.proceeds },
    month: { downloads: month.downloads, revenue: month.proceeds },
  });
  const newest = days.sales.find((row) => row.metric_date === metrics?.freshThrough);
  const { impressions, page_views: pageViews } = week;
  return {
    metrics: metrics && { ...metrics, subscriptionsActive: newest?.subscriptions ?? 0 },
    analytics: impressions && {
      impressions7d: impressions.value ?? 0,
      pageViews7d: pageViews?.value ?? 0,
      conversionRate7d: visitRate(impressions.value ?? 0, pageViews?.value ?? 0),
      topSources: [
        ...Map.groupBy(
          days.sources.filter(
            ({ metric_date: day }) => day >= impressions.from && day <= impressions.to,
          ),
          ({ source }) => source,
        ),
      ]
        .map(([source, rows]) => ({
          source,
          impressions: sumOf(rows.map((row) => row.impressions_unique ?? 0)),
        }))
        .sort((one, other) => other.impressions - one.impressions)
        .slice(0, TOP_SOURCES),
    },
  };
}
