/** How a product's subscriptions fare, as a block of the agent's context and for its sums. */

import { isoDaysAgo } from '#common/days.ts';
import { sumOf, sumOfKnown } from '#common/figures.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';
import { HOUR_MS } from '#common/times.ts';
import { loadOwnerAppListings } from '#server/app-lookup.ts';
import { cache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';
import { listingGroupKey } from '#server/product-groups.ts';
import {
  encodeRevenueCatAppFilter,
  findRevenueCatAppFilterName,
  resolveRevenueCatAppsForProduct,
} from './app-scope.ts';
import { type ChartPoint, parseRcChartDailyPoints, resolveRcChartApiName } from './charts.ts';
import {
  getChartData,
  getChartOptions,
  getOverviewMetrics,
  listProjectApps,
  patientCall,
  type RcApp,
  resolveProjectId,
} from './client.ts';
import { getAllRevenueCatCredentialsFull, type RevenueCatCredentials } from './credentials.ts';
import {
  latestChartValue,
  loadRevenueCatChartSeriesFromCache,
  loadRevenueCatOverviewFromCache,
  loadRevenueCatRetentionFromCache,
  meanNormalizedPct,
  normalizeChurnRatePct,
  type OverviewMetric,
  type RetentionSummary,
  seriesDelta,
} from './metrics-cache.ts';
import { getExperimentResults, listExperiments, listOfferings } from './offerings.ts';

type Metric = Pick<OverviewMetric, 'id' | 'name' | 'value' | 'unit' | 'period'>;

type RevenueFigures = {
  revenue7d: number | null;
  revenue30d: number | null;
  /** Of the last 15 days against those before. */
  deltaRevenuePct: number | null;
};

export type RevenueCatSummary = RetentionSummary &
  RevenueFigures & {
    metrics: Metric[];
    offerings?: { id: string; name: string; isCurrent: boolean; packageCount: number | null }[];
    experiments?: {
      id: string;
      name: string | null;
      status: string | null;
      leadingVariant: string | null;
      summary: string | null;
    }[];
  };

const SUMMARY_TTL_MS = 2 * 60_000;
const PROJECT_APPS_TTL_MS = HOUR_MS;
const DAYS = 30;

/**
 * Of one app's product, or of the whole company. Null when no project has the app: another product's
 * figures would be worse than none.
 */
export function collectRevenueCatSummary(
  ownerEmail: string,
  appId: string | null,
): Promise<RevenueCatSummary | null> {
  const key = `rc-cofounder-summary:${ownerEmail.toLowerCase()}:${appId ?? '_project'}`;
  return cache.get(key, SUMMARY_TTL_MS, () => summaryOf(ownerEmail, appId));
}

async function summaryOf(
  ownerEmail: string,
  appId: string | null,
): Promise<RevenueCatSummary | null> {
  if (!appId) {
    const projects = await getAllRevenueCatCredentialsFull(ownerEmail);
    const figures = await Promise.all(projects.map((project) => figuresOfProject(project)));
    return summarized(added(figures.filter((one) => one !== null)));
  }
  const scope = await scopeOf(ownerEmail, appId);
  if (!scope) return null;
  const { project, all, matched } = scope;
  const isWhole = matched.length === all.length;
  const [figures, offered] = await Promise.all([
    isWhole ? figuresOfProject(project) : liveFigures(project, await filterOf(project, matched)),
    enrichment(project),
  ]);
  const summary = summarized(figures);
  return summary && { ...summary, ...offered };
}

// Whose figures they are

type Project = RevenueCatCredentials & { projectId: string };
type Scope = { project: Project; all: RcApp[]; matched: RcApp[] };

/** The first project that has the product's apps; one that can't be asked matters only if no other has. */
async function scopeOf(ownerEmail: string, appId: string): Promise<Scope | null> {
  const [projects, listings] = await Promise.all([
    getAllRevenueCatCredentialsFull(ownerEmail),
    loadOwnerAppListings(ownerEmail),
  ]);
  const app = listings.find((one) => one.appId === appId || one.storeAppId === appId);
  const product = app
    ? listings.filter((one) => listingGroupKey(one) === listingGroupKey(app))
    : [{ appId, storeAppId: appId, bundleId: null, appName: null, revenuecatAppIds: [] }];
  let failure: unknown;
  for (const credentials of projects) {
    try {
      const projectId = await resolveProjectId(credentials.secretKey, credentials.projectId);
      const all = await cache.get(`rc-project-apps:${projectId}`, PROJECT_APPS_TTL_MS, () =>
        listProjectApps(credentials.secretKey, projectId),
      );
      const matched = resolveRevenueCatAppsForProduct(all, product);
      if (matched.length > 0) return { project: { ...credentials, projectId }, all, matched };
    } catch (error) {
      failure ??= error;
    }
  }
  if (failure) throw failure;
  return null;
}

export async function findRevenueCatScopeForApp(
  ownerEmail: string,
  appId: string,
): Promise<{ projectId: string; projectName: string | null } | null> {
  const scope = await scopeOf(ownerEmail, appId);
  return scope && { projectId: scope.project.projectId, projectName: scope.project.projectName };
}

async function filterOf({ secretKey, projectId }: Project, apps: readonly RcApp[]) {
  const none: LooseRecord = {};
  const options = await optional(
    "the names of RevenueCat's filters",
    none,
    getChartOptions(secretKey, projectId, 'revenue', patientCall()),
  );
  const name = findRevenueCatAppFilterName(asArray(options.filters).map(fieldsOf)) ?? 'app_id';
  return encodeRevenueCatAppFilter(
    name,
    apps.map(({ id }) => id),
  );
}

// Figures: as the last sync stored them, else from RevenueCat

type Figures = { metrics: Metric[]; retention: RetentionSummary; revenue: readonly ChartPoint[] };

async function figuresOfProject(credentials: RevenueCatCredentials): Promise<Figures | null> {
  const metrics = await loadRevenueCatOverviewFromCache(credentials);
  if (metrics) {
    const startDate = isoDaysAgo(DAYS);
    const [retention, revenue] = await Promise.all([
      loadRevenueCatRetentionFromCache(credentials),
      loadRevenueCatChartSeriesFromCache(credentials, 'revenue', { startDate }),
    ]);
    return { metrics, retention, revenue: revenue ?? [] };
  }
  const projectId = await resolveProjectId(credentials.secretKey, credentials.projectId);
  return liveFigures({ ...credentials, projectId });
}

/** With a filter there is no overview: it knows whole projects alone. */
async function liveFigures(
  { secretKey, projectId }: Project,
  filters?: string,
): Promise<Figures | null> {
  const call = patientCall();
  const range = { start_date: isoDaysAgo(DAYS), end_date: isoDaysAgo(0), resolution: 'day' };
  const chart = async (name: string) => {
    const options = { ...range, ...(filters && { filters }) };
    const found = await getChartData(
      secretKey,
      projectId,
      resolveRcChartApiName(name),
      options,
      call,
    );
    return parseRcChartDailyPoints(found);
  };
  const extra = (name: string) => optional(`RevenueCat's chart ${name}`, [], chart(name));
  const [overview, revenue, trials, churn, actives, mrr] = await Promise.all([
    filters ? [] : liveOverview(secretKey, projectId),
    chart('revenue'),
    ...['trial_conversion', 'churn', 'actives', 'mrr'].map(extra),
  ]);
  const activeSubscriptions = latestChartValue(actives ?? []);
  const metrics = overview.length > 0 ? overview : currentMetrics(mrr ?? [], activeSubscriptions);
  if (metrics.length === 0 && revenue.length === 0) return null;
  return {
    metrics,
    revenue,
    retention: {
      trialConversionPct: normalizeChurnRatePct(latestChartValue(trials ?? [])),
      churnRatePct: normalizeChurnRatePct(latestChartValue(churn ?? [])),
      avgChurnPct30d: meanNormalizedPct(churn ?? []),
      netSubscribers30d: seriesDelta(actives ?? [], DAYS),
      activeSubscriptions,
    },
  };
}

async function liveOverview(secretKey: string, projectId: string): Promise<Metric[]> {
  const { metrics } = await getOverviewMetrics(secretKey, projectId, undefined, patientCall());
  return metrics.map(({ id, name, value, unit, period }) => ({
    id: String(id),
    name: String(name ?? id),
    value: Number(value ?? 0),
    unit: unit ? String(unit) : null,
    period: period ? String(period) : null,
  }));
}

function currentMetrics(mrr: readonly ChartPoint[], activeSubscriptions: number | null): Metric[] {
  const current = { period: 'current' };
  const value = latestChartValue(mrr);
  return [
    ...(value === null ? [] : [{ id: 'mrr', name: 'MRR', value, unit: '$', ...current }]),
    ...(activeSubscriptions === null
      ? []
      : [
          {
            id: 'active_subscriptions',
            name: 'Active Subscriptions',
            value: activeSubscriptions,
            unit: null,
            ...current,
          },
        ]),
  ];
}

/** Of several projects: what can be counted is added up, while rates have no sum. */
function added(projects: readonly Figures[]): Figures | null {
  const [first, ...others] = projects;
  if (!first || others.length === 0) return first ?? null;
  const sum = (read: (retention: RetentionSummary) => number | null) =>
    sumOfKnown(projects.map(({ retention }) => read(retention)));
  const metrics = Map.groupBy(
    projects.flatMap((project) => project.metrics),
    ({ id }) => id,
  );
  const days = Map.groupBy(
    projects.flatMap(({ revenue }) => revenue),
    ({ metricDate }) => metricDate,
  );
  const total = (list: readonly { value: number }[]) => sumOf(list.map(({ value }) => value));
  return {
    metrics: [...metrics.values()].flatMap((same) =>
      same[0] && same[0].unit !== '%' ? [{ ...same[0], value: total(same) }] : [],
    ),
    revenue: [...days].map(([metricDate, same]) => ({ metricDate, value: total(same) })),
    retention: {
      trialConversionPct: null,
      churnRatePct: null,
      avgChurnPct30d: null,
      netSubscribers30d: sum((one) => one.netSubscribers30d),
      activeSubscriptions: sum((one) => one.activeSubscriptions),
    },
  };
}

function summarized(figures: Figures | null): RevenueCatSummary | null {
  if (!figures) return null;
  const { metrics, retention, revenue } = figures;
  const active = metrics.find(({ id }) => id === 'active_subscriptions')?.value;
  return {
    metrics: metrics.map(({ id, name, value, unit, period }) => ({
      id,
      name,
      value,
      unit,
      period,
    })),
    ...retention,
    activeSubscriptions: active ?? retention.activeSubscriptions,
    ...revenueFigures(revenue),
  };
}

function revenueFigures(points: readonly ChartPoint[]): RevenueFigures {
  if (points.length === 0) return { revenue7d: null, revenue30d: null, deltaRevenuePct: null };
  const values = points
    .toSorted((one, other) => one.metricDate.localeCompare(other.metricDate))
    .slice(-DAYS)
    .map(({ value }) => value);
  const [before, lately] = [sumOf(values.slice(0, -15)), sumOf(values.slice(-15))];
  return {
    revenue7d: rounded(sumOf(values.slice(-7)), 2),
    revenue30d: rounded(sumOf(values), 2),
    deltaRevenuePct: before > 0 ? Math.round(((lately - before) / before) * 100) : null,
  };
}

// What customers are offered

const SHOWN_EXPERIMENTS = 8;
const READ_EXPERIMENTS = 5;

async function enrichment({
  secretKey,
  projectId,
}: Project): Promise<Pick<RevenueCatSummary, 'offerings' | 'experiments'>> {
  const [offerings, experiments] = await Promise.all([
    optional("RevenueCat's offerings", null, listOfferings(secretKey, projectId)),
    optional("RevenueCat's experiments", null, listExperiments(secretKey, projectId)),
  ]);
  return {
    ...(offerings && {
      offerings: offerings.map(({ id, displayName, lookupKey, isCurrent, packageCount }) => ({
        id,
        name: displayName ?? lookupKey ?? id,
        isCurrent,
        packageCount,
      })),
    }),
    ...(experiments && {
      experiments: await Promise.all(
        experiments.slice(0, SHOWN_EXPERIMENTS).map(async (experiment, place) => {
          const hasResults = ['running', 'stopped'].includes(experiment.status ?? '');
          const results =
            hasResults && place < READ_EXPERIMENTS
              ? await optional(
                  'the results of an experiment',
                  null,
                  getExperimentResults(secretKey, projectId, experiment.id),
                )
              : null;
          const { leadingVariant = null, summary = null } = results ?? {};
          return { ...experiment, leadingVariant, summary };
        }),
      ),
    }),
  };
}

// The block

const amount = (value: number) => value.toLocaleString('en-US', { maximumFractionDigits: 2 });

export function formatRevenueCatSummary(summary: RevenueCatSummary | null): string | null {
  if (!summary) return null;
  const { metrics, revenue7d, revenue30d, deltaRevenuePct, trialConversionPct } = summary;
  const { offerings = [], experiments = [] } = summary;
  if (metrics.length === 0 && revenue7d === null) return null;
  const change =
    deltaRevenuePct === null
      ? ''
      : ` (${deltaRevenuePct >= 0 ? '+' : ''}${deltaRevenuePct}% vs prior 15d)`;
  return [
    '## RevenueCat (this product only — App Store + Play + web. Do NOT copy these numbers onto other apps.)',
    ...(revenue7d === null
      ? []
      : [
          'AUTHORITATIVE total revenue for THIS product. Never reuse for a sibling/other app:',
          `- Revenue 7d (this product, all stores incl. web): $${amount(revenue7d)}${change}`,
          ...(revenue30d === null
            ? []
            : [`- Revenue 30d (all stores incl. web): $${amount(revenue30d)}`]),
          '- The App Store\'s own "sales revenue" covers the App Store alone. Where it is lower, the rest came from the web and Google Play: no error in the data.',
          '',
        ]),
    ...metrics.map(({ name, value, unit, period }) => {
      const sign = unit === '$' || unit === 'USD' ? '$' : '';
      return `- ${name}: ${sign}${amount(value)}${period ? ` (${period})` : ''}`;
    }),
    ...(trialConversionPct === null ? [] : [`- Trial→paid conversion: ${trialConversionPct}%`]),
    ...(offerings.length > 0 ? ['', '### Offerings (monetization write surface)'] : []),
    ...offerings.map(
      ({ id, name, packageCount, isCurrent }) =>
        `- [${id}] ${name}${packageCount === null ? '' : ` · ${packageCount} pkg`}${isCurrent ? ' ← CURRENT' : ''}`,
    ),
    ...(experiments.length > 0
      ? [
          '',
          '### RevenueCat experiments (created in the RC dashboard — you can read but not create them)',
        ]
      : []),
    ...experiments.map(({ id, name, status, leadingVariant, summary: results }) =>
      [
        `- [${id}] ${name ?? 'experiment'} — ${status ?? 'unknown'}`,
        ...(leadingVariant ? [`leading: ${leadingVariant}`] : []),
        ...(results ? [results] : []),
      ].join(' · '),
    ),
  ].join('\n');
}
