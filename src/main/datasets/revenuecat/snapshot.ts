/** Everything that the local store keeps of one RevenueCat project, read in one go. */

import { errorMessage } from '#common/error-message.ts';
import { asArray, type LooseRecord } from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import type { RevenueDay } from '#integrations/apple-ads/revenue-chart.ts';
import {
  type ChartPoint,
  chartPointReader,
  REVENUECAT_SYNCED_CHARTS,
  rcChartRequest,
} from '#integrations/revenuecat/charts.ts';
import {
  getChartData,
  getOverviewMetrics,
  patientCall,
  projectPath,
  type RevenueCatCall,
  readPages,
} from '#integrations/revenuecat/client.ts';
import { withProductNames } from '#integrations/revenuecat/customers.ts';
import {
  type RevenueCatTransaction,
  readCustomerTransactions,
} from '#integrations/revenuecat/transactions.ts';
import { adsCurrency, type ProjectAttribution, readAttribution } from './attribution.ts';
import { customersInTurn, NEVER } from './customers-in-turn.ts';
import type { RevenueCatProject } from './keys.ts';

const MAX_CUSTOMER_PAGES = 5;
const CUSTOMERS_AT_A_TIME = 6;

export type SyncLog = (message: string, fields?: Record<string, unknown>) => void;
type SyncDays = { startDate: string; endDate: string };

type StoredPoint = ChartPoint & {
  chartName: string;
  displayName: string;
  description: string | null;
  rawJson: string;
};

export type ProjectSnapshot = {
  project: RevenueCatProject;
  metrics: LooseRecord[];
  chartPoints: StoredPoint[];
  /** The project's revenue of each day. */
  revenueRows: RevenueDay[];
  /** What Apple Ads led to; null when it could not be read: what is stored of it still counts. */
  attribution: ProjectAttribution | null;
  customers: LooseRecord[];
  transactions: RevenueCatTransaction[];
  /** Whose transactions stay as they are stored, with when those were read. */
  unread: ReadonlyMap<string, string>;
  /** How many of them could not be read. */
  failedCustomers: number;
};

/** The segment that holds a project's revenue as a whole. */
export const revenueTotalSegment = (projectId: string) => `${projectId}:revenue`;

/** Logs how a step began, how it ended and how long it took. */
export async function timed<Result>(
  log: SyncLog,
  phase: string,
  fields: Record<string, unknown>,
  run: () => Promise<Result> | Result,
  describe: (result: Result) => Record<string, unknown> = () => ({}),
): Promise<Result> {
  const start = performance.now();
  const ms = () => Math.round(performance.now() - start);
  log(`${phase} start`, fields);
  try {
    const result = await run();
    log(`${phase} done`, { ...fields, ms: ms(), ...describe(result) });
    return result;
  } catch (error) {
    log(`${phase} failed`, { ...fields, ms: ms(), error: errorMessage(error) });
    throw error;
  }
}

export async function fetchProjectSnapshot(
  apiKey: string,
  project: RevenueCatProject,
  days: SyncDays,
  log: SyncLog,
  mostCustomers: number,
): Promise<ProjectSnapshot> {
  const about = { projectId: project.id };
  const window = { start_date: days.startDate, end_date: days.endDate };
  const call = patientCall();

  const metrics = await timed(
    log,
    'overview',
    about,
    async () => (await getOverviewMetrics(apiKey, project.id, undefined, call)).metrics,
    (found) => ({ metrics: found.length }),
  );

  const chartPoints = await timed(
    log,
    'charts',
    about,
    async () => {
      const points: StoredPoint[] = [];
      for (const name of REVENUECAT_SYNCED_CHARTS) {
        const { name: asked, selectors } = rcChartRequest(name);
        const options = { ...window, selectors };
        const chart = await getChartData(apiKey, project.id, asked, options, call);
        points.push(...pointsOf(name, chart));
      }
      return points;
    },
    (points) => ({ points: points.length }),
  );
  const totals = chartPoints
    .filter((point) => point.chartName === 'revenue')
    .map((point) => ({
      metric_date: point.metricDate,
      segment_id: revenueTotalSegment(project.id),
      segment_name: project.name,
      revenue: point.value,
      currency: 'USD',
    }));

  const attribution = await timed(
    log,
    'attribution',
    about,
    () => {
      const asked = { from: days.startDate, to: days.endDate };
      return readAttribution(apiKey, project.id, asked, adsCurrency());
    },
    ({ rows }) => ({ rows: rows.length }),
    // Many accounts have no Apple Ads: their other figures don't depend on it.
  ).catch(() => null);

  const { items: customers } = await timed(
    log,
    'customers',
    about,
    () =>
      readPages(apiKey, `${projectPath(project.id)}/customers`, {
        params: { limit: 100 },
        maxPages: MAX_CUSTOMER_PAGES,
        ...call,
      }),
    ({ items, pages }) => ({ pages, customers: items.length }),
  );

  const bought = await timed(
    log,
    'transactions',
    about,
    () => transactionsOf(apiKey, project, customers, mostCustomers, call),
    ({ transactions, unread, failedCustomers }) => ({
      transactions: transactions.length,
      unread: unread.size,
      failedCustomers,
    }),
  );
  return {
    project,
    metrics,
    chartPoints,
    revenueRows: totals,
    attribution,
    customers,
    ...bought,
  };
}

// Charts

function pointsOf(chartName: string, chart: LooseRecord): StoredPoint[] {
  const text = (value: unknown) => (typeof value === 'string' && value ? value : null);
  const read = chartPointReader(chart);
  return asArray(chart.values).flatMap((element) => {
    const point = read(element);
    if (!point) return [];
    return {
      ...point,
      chartName,
      displayName: text(chart.display_name) ?? chartName,
      description: text(chart.description),
      rawJson: JSON.stringify(element),
    };
  });
}

// Customers and what they bought

async function transactionsOf(
  apiKey: string,
  project: RevenueCatProject,
  customers: readonly LooseRecord[],
  mostCustomers: number,
  call: RevenueCatCall,
): Promise<Pick<ProjectSnapshot, 'transactions' | 'unread' | 'failedCustomers'>> {
  const { due, unread } = customersInTurn(project.id, customers, mostCustomers);
  let failedCustomers = 0;
  const found = await pMap(due, CUSTOMERS_AT_A_TIME, async (customerId) => {
    try {
      return await readCustomerTransactions(apiKey, { projectId: project.id, customerId }, call);
    } catch {
      failedCustomers += 1;
      unread.set(customerId, NEVER);
      return [];
    }
  });
  const transactions = await withProductNames(apiKey, project.id, found.flat());
  return { transactions, unread, failedCustomers };
}
