/** What the paywalls of one application earn: figures, charts, purchases and campaigns. */

import { asArray, asRecord, asText, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { DAY_MS } from '#common/times.ts';
import {
  listIn,
  resolveSuperwallApp,
  SuperwallApiError,
  type SuperwallApp,
  swFetch,
} from './client.ts';

const applicationPath = ({ projectId, id }: SuperwallApp) =>
  `/projects/${encodeURIComponent(projectId)}/applications/${encodeURIComponent(id)}`;

// Which days, and whose purchases

export const DATE_PRESETS = [
  'last_24_hours',
  'today',
  'yesterday',
  'last_7_days',
  'last_30_days',
  'last_90_days',
  'last_180_days',
  'last_365_days',
  'year_to_date',
] as const;

type DatePreset = (typeof DATE_PRESETS)[number];
type SuperwallEnvironment = 'PRODUCTION' | 'SANDBOX';

export const normalizeDatePreset = (value?: string): DatePreset =>
  DATE_PRESETS.find((preset) => preset === value) ?? 'last_30_days';

export const normalizeEnvironment = (value?: string): SuperwallEnvironment =>
  value?.toUpperCase() === 'SANDBOX' ? 'SANDBOX' : 'PRODUCTION';

/** By the clock and calendar of this machine. So many days are complete ones, as everywhere. */
export function rangeFromPreset(
  preset: DatePreset,
  now = new Date(),
): { from: string; to: string } {
  const midnight = (month: number, day: number) => new Date(now.getFullYear(), month, day);
  const today = midnight(now.getMonth(), now.getDate());
  const lastDays = (days: number) => [midnight(now.getMonth(), now.getDate() - days), today];
  const [from, to] = {
    last_24_hours: [new Date(now.getTime() - DAY_MS), now],
    today: [today, now],
    yesterday: lastDays(1),
    last_7_days: lastDays(7),
    last_30_days: lastDays(30),
    last_90_days: lastDays(90),
    last_180_days: lastDays(180),
    last_365_days: lastDays(365),
    year_to_date: [midnight(0, 1), now],
  }[preset] as [Date, Date];
  return { from: from.toISOString(), to: to.toISOString() };
}

type Query = {
  applicationId?: string | undefined;
  environment?: string | undefined;
  datePreset?: string | undefined;
};

// Statistics

type MetricValue =
  { type: 'currency' | 'number' | 'percentage'; value: number } | { type: 'error'; value: string };

type SuperwallStatistic = {
  key: string;
  chart: string;
  name: string;
  description: string;
  value: MetricValue;
  previousValue?: MetricValue;
};

type SuperwallStatistics = {
  applicationId: string;
  projectId: string;
  environment: SuperwallEnvironment;
  datePreset: DatePreset;
  from: string | null;
  to: string | null;
  computedAt: number | null;
  statistics: SuperwallStatistic[];
};

export async function getApplicationStatistics(
  key: string,
  query: Query = {},
): Promise<SuperwallStatistics> {
  return readStatistics(key, await resolveSuperwallApp(key, query.applicationId), query);
}

async function readStatistics(
  key: string,
  app: SuperwallApp,
  query: Query,
): Promise<SuperwallStatistics> {
  const environment = normalizeEnvironment(query.environment);
  const datePreset = normalizeDatePreset(query.datePreset);
  const answer = await swFetch(key, `${applicationPath(app)}/statistics`, {
    query: { environment, date_preset: datePreset, ...rangeFromPreset(datePreset) },
  });
  const { from, to } = fieldsOf(answer.params);
  return {
    applicationId: app.id,
    projectId: app.projectId,
    environment,
    datePreset,
    from: asText(from),
    to: asText(to),
    computedAt: typeof answer.computed_at === 'number' ? answer.computed_at : null,
    statistics: listIn(answer, 'statistics').flatMap((row) => {
      const name = trimmedText(row.key);
      if (!name) return [];
      return {
        key: name,
        chart: asText(row.chart) ?? name,
        name: asText(row.name) ?? name,
        description: asText(row.description) ?? '',
        value: parseMetricValue(row.value),
        ...(row.previous_value !== undefined && {
          previousValue: parseMetricValue(row.previous_value),
        }),
      };
    }),
  };
}

export function parseMetricValue(given: unknown): MetricValue {
  const { type, value } = asRecord(given) ?? { type: 'error' };
  if (type === 'error') return { type, value: asText(value) || 'Missing Value' };
  const known = (['currency', 'percentage'] as const).find((one) => one === type);
  return { type: known ?? 'number', value: numberOf(value) };
}

/** What can't be read is 0. */
function numberOf(value: unknown): number {
  const number = Number(value ?? 0);
  return Number.isFinite(number) ? number : 0;
}

// Charts

type ChartQuery = Omit<Query, 'environment'> & {
  yAxis: string;
  xAxis?: string | undefined;
  dateInterval?: string | undefined;
};

type SuperwallChartPoint = { date: string; value: number; incomplete: boolean };

type SuperwallChart = {
  yAxis: string;
  yAxisName: string;
  valueType: string;
  xAxis: string;
  points: SuperwallChartPoint[];
};

export async function queryChartData(key: string, query: ChartQuery): Promise<SuperwallChart> {
  return readChart(key, await resolveSuperwallApp(key, query.applicationId), query);
}

async function readChart(
  key: string,
  app: SuperwallApp,
  query: ChartQuery,
): Promise<SuperwallChart> {
  const yAxis = query.yAxis.trim();
  if (!yAxis) throw new SuperwallApiError(400, 'MISSING_FIELDS', 'yAxis is required.');
  const xAxis = query.xAxis?.trim() || defaultXAxis(yAxis);
  const answer = await swFetch(key, '/charts/data', {
    method: 'POST',
    isRead: true,
    body: {
      application_id: app.id,
      y_axis: yAxis,
      x_axis: xAxis,
      date_interval: query.dateInterval?.trim() || 'day',
      date_filter: { dimension: xAxis, preset: normalizeDatePreset(query.datePreset) },
    },
  });
  const axis = fieldsOf(answer.y_axis);
  return {
    yAxis: asText(axis.key) ?? yAxis,
    yAxisName: asText(axis.name) ?? yAxis,
    valueType: asText(axis.value_type) ?? 'number',
    xAxis: asText(fieldsOf(answer.x_axis).key) ?? xAxis,
    points: listIn(answer).flatMap(({ x, values, incomplete }) => {
      if (typeof x !== 'string') return [];
      // One member for each series that the chart is broken down by; there is but one.
      const series = fieldsOf(values);
      const value = series[yAxis] ?? Object.values(series)[0];
      const number = numberOf(typeof value === 'object' ? fieldsOf(value).y : value);
      return { date: x.slice(0, 10), value: number, incomplete: incomplete === true };
    }),
  };
}

const X_AXES: Readonly<Record<string, string>> = {
  mrr: 'mrrDate',
  arr: 'mrrDate',
  activeMrr: 'mrrDate',
  newUsers: 'installDate',
  activeUsers: 'installDate',
  paywallUsers: 'installDate',
};

const defaultXAxis = (yAxis: string) =>
  Object.hasOwn(X_AXES, yAxis) ? (X_AXES[yAxis] ?? '') : 'purchaseDate';

// Transactions and campaigns

type SuperwallTransaction = {
  id: string;
  eventType: string;
  store: string | null;
  productId: string | null;
  productName: string | null;
  paywallName: string | null;
  countryCode: string | null;
  price: number | null;
  purchasedAt: string;
  appUserId: string | null;
};

type TransactionQuery = Query & { eventType?: string | undefined };

export async function getRecentTransactions(
  key: string,
  query: TransactionQuery = {},
): Promise<{ applicationId: string; transactions: SuperwallTransaction[] }> {
  const app = await resolveSuperwallApp(key, query.applicationId);
  return { applicationId: app.id, transactions: await readTransactions(key, app, query) };
}

async function readTransactions(
  key: string,
  app: SuperwallApp,
  query: TransactionQuery,
): Promise<SuperwallTransaction[]> {
  const answer = await swFetch(key, `${applicationPath(app)}/recent-transactions`, {
    query: {
      environment: normalizeEnvironment(query.environment),
      ...rangeFromPreset(normalizeDatePreset(query.datePreset)),
      event_type: query.eventType,
    },
  });
  return listIn(answer).flatMap((row) => {
    const { id, purchased_at: purchasedAt, price } = row;
    if (typeof id !== 'string' || typeof purchasedAt !== 'string') return [];
    const product = fieldsOf(row.product);
    return {
      id,
      eventType: asText(row.event_type) ?? '',
      store: asText(row.store),
      productId: asText(row.product_id ?? product.identifier),
      productName: asText(product.label),
      paywallName: asText(fieldsOf(row.paywall).name),
      countryCode: asText(row.country_code),
      price: typeof price === 'number' ? price : null,
      purchasedAt,
      appUserId: asText(fieldsOf(row.user).app_user_id),
    };
  });
}

type SuperwallCampaign = {
  id: string;
  description: string;
  archived: boolean;
  /** The events at which it shows a paywall. */
  placements: string[];
};

export async function listCampaigns(
  key: string,
  query: Pick<Query, 'applicationId'> = {},
): Promise<{ applicationId: string; campaigns: SuperwallCampaign[] }> {
  const app = await resolveSuperwallApp(key, query.applicationId);
  const wanted = { application_id: app.id, limit: 100, archived: 'false' };
  const campaigns = listIn(await swFetch(key, '/campaigns', { query: wanted })).flatMap((row) => {
    if (typeof row.id !== 'string') return [];
    const events = asArray(row.placements).map((one) => asText(fieldsOf(one).event_name) ?? '');
    return {
      id: row.id,
      description: asText(row.description) ?? '',
      archived: row.archived === true,
      placements: events.filter((name) => name),
    };
  });
  return { applicationId: app.id, campaigns };
}

// All of it

const DASHBOARD_CHARTS = ['netProceeds', 'mrr', 'newUsers', 'transactionCompletes', 'trialStarts'];

type SuperwallDashboard = Pick<
  SuperwallStatistics,
  'applicationId' | 'projectId' | 'datePreset' | 'statistics'
> & {
  charts: Record<string, SuperwallChartPoint[]>;
  transactions: SuperwallTransaction[];
};

export async function getMetricsDashboard(
  key: string,
  query: Query = {},
): Promise<SuperwallDashboard> {
  const app = await resolveSuperwallApp(key, query.applicationId);
  const [statistics, transactions, ...charts] = await Promise.all([
    readStatistics(key, app, query),
    readTransactions(key, app, query),
    ...DASHBOARD_CHARTS.map(async (yAxis) => {
      // One chart less is still a dashboard.
      const chart = await readChart(key, app, { ...query, yAxis }).catch(() => null);
      return [yAxis, chart?.points ?? []] as const;
    }),
  ]);
  return {
    applicationId: app.id,
    projectId: app.projectId,
    datePreset: statistics.datePreset,
    statistics: statistics.statistics,
    charts: Object.fromEntries(charts),
    transactions,
  };
}
