/** One App Store app's figures over a period. */

import type { StoreAnalyticsPayload } from '#bridge/local-data.ts';
import {
  APP_STORE_DAY_TABLES,
  type AppStoreDays,
  appStoreFigures,
} from '#common/app-store-figures.ts';
import type { DayWindow } from '#common/days.ts';
import { missingDaysIn } from '#common/missing-days.ts';
import {
  daysOf,
  daysToRead,
  type Period,
  type PeriodQuery,
  periodOf,
  spanOf,
} from '#common/periods.ts';
import { ASC_ACQUISITION_SOURCES } from '#integrations/app-store-connect/sales-reports.ts';
import { knownDaysIn } from '#main/databases/known-days.ts';
import { columnsOf, readStore, type StoreReader } from '#main/databases/store-reader.ts';
import { readMissingDays } from '../missing-days.ts';

/** Browsing and searching are how new customers come; other sources would count them twice. */
const IS_ACQUIRED = `(source IN (${ASC_ACQUISITION_SOURCES.map((source) => `'${source}'`).join(', ')}))`;

export function getAppStoreAnalyticsPayload({
  appId,
  ...query
}: PeriodQuery & { appId: string }): StoreAnalyticsPayload {
  const read = readStore('app_store_connect', (store) =>
    readFigures(store, appId, periodOf(query)),
  );
  if (read) return read;
  const known = { sales: null, visits: null };
  return payloadOf(appId, appStoreFigures({ known, sales: [], visits: [], missing: [] }, 1), {
    missing: [],
    countries: [],
    sources: [],
  });
}

const SALES = columnsOf<AppStoreDays['sales'][number]>({
  metric_date: 'metric_date',
  downloads: 'downloads',
  revenue: 'revenue',
});

const VISITS = columnsOf<AppStoreDays['visits'][number]>({
  metric_date: 'metric_date',
  impressions: `SUM(impressions_unique * ${IS_ACQUIRED})`,
  page_views: `SUM(page_views_unique * ${IS_ACQUIRED})`,
  all_impressions: 'SUM(impressions_unique)',
  all_page_views: 'SUM(page_views_unique)',
});

const OF_APP = 'WHERE app_apple_id = :appId AND metric_date BETWEEN :from AND :to';

function readFigures(store: StoreReader, appId: string, period: Period): StoreAnalyticsPayload {
  const isTold = APP_STORE_DAY_TABLES.some(
    (table) =>
      store.has(table) && store.get(`SELECT 1 FROM ${table} WHERE app_apple_id = ?`, appId),
  );
  const known = {
    // One report tells the sales of all apps.
    sales: isTold ? knownDaysIn(store, 'asc_daily_metrics') : null,
    visits: knownDaysIn(store, 'asc_analytics_source_metrics', { app_apple_id: appId }),
  };
  const rows = <Row>(window: DayWindow | null, sql: string): Row[] =>
    window ? store.all<Row>(sql, { appId, ...window }) : [];
  const read = {
    sales: daysToRead(known.sales, period),
    visits: daysToRead(known.visits, period),
  };
  const shown = {
    sales: known.sales && daysOf(known.sales, period),
    visits: known.visits && daysOf(known.visits, period),
  };
  const missing = readMissingDays(store, APP_STORE_DAY_TABLES, {
    appId,
    days: spanOf([read.sales, read.visits]),
  });
  const figures = appStoreFigures(
    {
      known,
      sales: rows(read.sales, `SELECT ${SALES} FROM asc_daily_metrics ${OF_APP}`),
      visits: rows(
        read.visits,
        `SELECT ${VISITS} FROM asc_analytics_source_metrics ${OF_APP} GROUP BY metric_date`,
      ),
      missing,
    },
    period,
  );
  return payloadOf(appId, figures, {
    missing: missingDaysIn(missing, spanOf([shown.sales, shown.visits])),
    countries: rows(
      shown.sales,
      `SELECT country, SUM(downloads) AS downloads, SUM(revenue) AS proceeds
       FROM asc_country_metrics ${OF_APP} GROUP BY country ORDER BY downloads DESC`,
    ),
    sources: rows(
      shown.visits,
      `SELECT COALESCE(NULLIF(source, ''), 'Unavailable') AS source,
         SUM(impressions_unique) AS impressions, SUM(page_views_unique) AS page_views,
         COALESCE(MIN(1.0, SUM(page_views_unique) * 1.0 / NULLIF(SUM(impressions_unique), 0)), 0)
           AS conversion_rate
       FROM asc_analytics_source_metrics ${OF_APP} GROUP BY 1 ORDER BY impressions DESC`,
    ),
  });
}

const payloadOf = (
  appId: string,
  figures: ReturnType<typeof appStoreFigures>,
  found: Pick<StoreAnalyticsPayload, 'missing' | 'countries' | 'sources'>,
): StoreAnalyticsPayload => ({
  appId,
  ...figures,
  ...found,
  source: 'connector-cache',
  cacheAvailable: figures.downloads !== null || figures.impressions !== null,
});
