/** What the store holds of a synced route, counted. */

import type { LocalSyncRequest, SyncSummary } from '#bridge/sync.ts';
import { errorMessage } from '#common/error-message.ts';
import { DB_PATHS, domainForTable, openStoreReadOnly } from '#main/connector/store.ts';
import { ADS_TABLES } from '#main/local-data/ads-entities.ts';
import { failed } from '#main/sync-runner.ts';

/** The tables that each sync fills with its own figures, all in one domain's file. */
const TABLES_BY_ROUTE: Readonly<Record<string, readonly string[]>> = {
  'app_store_connect:analytics': [
    'asc_daily_metrics',
    'asc_analytics_daily_metrics',
    'asc_country_metrics',
    'asc_subscription_metrics_daily',
  ],
  'apple_search_ads:ads': ADS_TABLES,
  'apple_search_ads:profitability': [...ADS_TABLES, 'revenuecat_revenue_daily'],
  'google_play:reports': [
    'google_play_daily_metrics',
    'google_play_country_metrics',
    'google_play_store_performance_daily',
    'google_play_store_performance_breakdowns',
    'google_play_reviews',
  ],
  'google_play:vitals': ['google_play_vitals_daily'],
  'revenuecat:revenue': [
    'revenuecat_projects',
    'revenuecat_overview_metrics',
    'revenuecat_chart_points',
    'revenuecat_revenue_daily',
  ],
};

export function summarizeLocalConnectorCache(input: LocalSyncRequest): SyncSummary {
  const route = `${input.provider}:${input.capability}`;
  const tables = Object.hasOwn(TABLES_BY_ROUTE, route) ? TABLES_BY_ROUTE[route] : undefined;
  if (!tables) return failed(`No local cache adapter is mapped for ${route} yet.`);
  const domain = domainForTable(tables[0] ?? '');
  if (!domain) return failed('No local connector cache found at (unmapped domain)');
  try {
    const counts = countRows(domain, tables);
    if (!counts) return failed(`No local connector cache found at ${DB_PATHS[domain]}`);
    if (counts.length === 0) {
      return failed(`Local connector cache has no tables for ${route} yet.`);
    }
    const shown = counts.map(({ table, rows }) => `${table}: ${rows.toLocaleString()}`);
    return {
      status: 'success',
      rowsImported: counts.reduce((sum, { rows }) => sum + rows, 0),
      message: `Refreshed local cache summary (${shown.join(', ')}).`,
    };
  } catch (error) {
    return failed(errorMessage(error) || 'Local sync failed');
  }
}

type TableRows = { table: string; rows: number };

/** Of the tables that exist; null while nothing was ever synced there. */
function countRows(domain: keyof typeof DB_PATHS, tables: readonly string[]): TableRows[] | null {
  const db = openStoreReadOnly(domain);
  if (!db) return null;
  try {
    const exists = db.prepare("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ?");
    return tables
      .filter((table) => exists.get(table))
      .map((table) => ({
        table,
        rows: Number(db.prepare(`SELECT count(*) AS count FROM ${table}`).get()?.count),
      }));
  } finally {
    db.close();
  }
}
