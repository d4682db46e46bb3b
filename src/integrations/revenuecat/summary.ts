/** How a product's subscriptions fare, as a block of the agent's context and for its sums. */

import { type DayWindow, isoDaysAgo } from '#common/days.ts';
import { moneyText, sumOf, sumOfKnown } from '#common/figures.ts';
import { asArray, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { commonDays, figureOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { HOUR_MS } from '#common/times.ts';
import { loadOwnerAppListings } from '#server/app-lookup.ts';
import { cache } from '#server/cache.ts';
import { optional } from '#server/optional.ts';
import { listingGroupKey, type OwnerAppListing } from '#server/product-groups.ts';
import {
  encodeRevenueCatAppFilter,
  findRevenueCatAppFilterName,
  isRevenueCatAppOf,
  resolveRevenueCatAppsForProduct,
} from './app-scope.ts';
import { type ChartPoint, parseRcChartDailyPoints, rcChartRequest, readingOf } from './charts.ts';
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
  monthlyChurnPct,
  normalizeChurnRatePct,
  type OverviewMetric,
  type RetentionSummary,
  seriesDelta,
  usualChurnPct,
} from './metrics-cache.ts';
import { getExperimentResults, listExperiments, listOfferings } from './offerings.ts';

type Metric = Pick<OverviewMetric, 'id' | 'name' | 'value' | 'unit' | 'period'>;

type RevenueFigures = {
  /** Up to the newest complete day that RevenueCat knows. */
  revenue7d: number | null;
  revenue30d: number | null;
  /** What the stores leave of the latter, where RevenueCat told it. */
  proceeds30d: number | null;
  /** Of the seven days, against those before. */
  deltaRevenuePct: number | null;
  revenueWeek: DayWindow | null;
  revenueMonth: DayWindow | null;
};

export type RevenueCatSummary = RetentionSummary &
  RevenueFigures & {
    metrics: Metric[];
    /** Projects whose figures have stopped or could not be read, which the sums are without. */
    leftOut?: string[];
    offerings?: { id: string; name: string; isCurrent: boolean; packageCount: number | null }[];
    experiments?: {
      id: string;
      name: string | null;
      status: string | null;
      leadingVariant: string | null;
      summary: string | null;
    }[];
  };

const SUMMARY_KEY = 'rc-cofounder-summary:';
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
  const key = `${SUMMARY_KEY}${ownerEmail.toLowerCase()}:${appId ?? '_project'}`;
  return cache.get(key, SUMMARY_TTL_MS, () => summaryOf(ownerEmail, appId));
}

/** Newer figures are stored: whoever asked just before the sync would still get the old ones. */
export const forgetRevenueCatSummaries = (): void => cache.invalidatePrefix(SUMMARY_KEY);

async function summaryOf(
  ownerEmail: string,
  appId: string | null,
): Promise<RevenueCatSummary | null> {
  if (!appId) {
    const projects = await getAllRevenueCatCredentialsFull(ownerEmail);
    const read = await Promise.allSettled(projects.map((project) => figuresOfProject(project)));
    const failed = read.find((one) => one.status === 'rejected');
    const found = added(read.flatMap((one) => (one.status === 'fulfilled' && one.value) || []));
    if (!found && failed) throw failed.reason;
    const unread = projects.filter((_, place) => read[place]?.status === 'rejected').map(nameOf);
    return summarized(found && { ...found, leftOut: [...found.leftOut, ...unread] });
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

/**
 * The first project that has the product's apps, by their ids or else by a name like theirs; one that can't be
 * asked matters only if no other has.
 */
async function scopeOf(ownerEmail: string, appId: string): Promise<Scope | null> {
  const [projects, listings] = await Promise.all([
    getAllRevenueCatCredentialsFull(ownerEmail),
    loadOwnerAppListings(ownerEmail),
  ]);
  const app = listings.find((one) => one.appId === appId || one.storeAppId === appId);
  const isOfProduct = (one: OwnerAppListing) =>
    app !== undefined && listingGroupKey(one) === listingGroupKey(app);
  const product = app
    ? listings.filter(isOfProduct)
    : [{ appId, storeAppId: appId, bundleId: null, appName: null, revenuecatAppIds: [] }];
  const others = listings.filter((one) => !isOfProduct(one));
  let named: Scope | null = null;
  let failure: unknown;
  for (const credentials of projects) {
    try {
      const projectId = await resolveProjectId(credentials.secretKey, credentials.projectId);
      const all = await cache.get(`rc-project-apps:${projectId}`, PROJECT_APPS_TTL_MS, () =>
        listProjectApps(credentials.secretKey, projectId),
      );
      const matched = resolveRevenueCatAppsForProduct(all, product, others);
      const scope = { project: { ...credentials, projectId }, all, matched };
      if (matched.some((app) => isRevenueCatAppOf(app, product))) return scope;
      if (matched.length > 0) named ??= scope;
    } catch (error) {
      failure ??= error;
    }
  }
  if (failure && !named) throw failure;
  return named;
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

type Figures = {
  project: string;
  metrics: Metric[];
  retention: RetentionSummary;
  revenue: readonly ChartPoint[];
  proceeds: readonly ChartPoint[];
};

async function figuresOfProject(credentials: RevenueCatCredentials): Promise<Figures | null> {
  const metrics = await loadRevenueCatOverviewFromCache(credentials);
  if (metrics) {
    // As many days before the last one, also after a pause of the syncs.
    const [retention, revenue, proceeds] = await Promise.all([
      loadRevenueCatRetentionFromCache(credentials),
      loadRevenueCatChartSeriesFromCache(credentials, 'revenue'),
      loadRevenueCatChartSeriesFromCache(credentials, 'proceeds'),
    ]);
    return {
      project: nameOf(credentials),
      metrics,
      retention,
      revenue: revenue ?? [],
      proceeds: proceeds ?? [],
    };
  }
  const projectId = await resolveProjectId(credentials.secretKey, credentials.projectId);
  return liveFigures({ ...credentials, projectId });
}

const nameOf = ({ projectName, projectId }: RevenueCatCredentials) =>
  projectName ?? projectId ?? 'a project';

/** With a filter there is no overview: it knows whole projects alone. */
async function liveFigures(project: Project, filters?: string): Promise<Figures | null> {
  const { secretKey, projectId } = project;
  const call = patientCall();
  // One more, from which the month's subscribers were gained or lost.
  const range = { start_date: isoDaysAgo(DAYS + 1), end_date: isoDaysAgo(1) };
  const chart = async (wanted: string) => {
    const { name, selectors } = rcChartRequest(wanted);
    const options = { ...range, selectors, ...(filters && { filters }) };
    return parseRcChartDailyPoints(await getChartData(secretKey, projectId, name, options, call));
  };
  const extra = (name: string) => optional(`RevenueCat's chart ${name}`, [], chart(name));
  const [overview, revenue, proceeds, trials, churn, actives, mrr] = await Promise.all([
    filters ? [] : liveOverview(secretKey, projectId),
    chart('revenue'),
    ...['proceeds', 'trial_conversion', 'churn', 'actives', 'mrr'].map(extra),
  ]);
  const activeSubscriptions = latestChartValue(actives ?? []);
  const metrics = overview.length > 0 ? overview : currentMetrics(mrr ?? [], activeSubscriptions);
  if (metrics.length === 0 && revenue.length === 0) return null;
  return {
    project: nameOf(project),
    metrics,
    revenue,
    proceeds: proceeds ?? [],
    retention: {
      trialConversionPct: meanNormalizedPct(trials ?? []),
      churnRatePct: normalizeChurnRatePct(latestChartValue(churn ?? [])),
      churnDay: churn?.at(-1)?.metricDate ?? null,
      avgChurnPct30d: meanNormalizedPct(churn ?? []),
      usualChurnPct: usualChurnPct(churn ?? []),
      monthlyChurnPct: monthlyChurnPct(churn ?? []),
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
function added(all: readonly Figures[]): (Figures & { leftOut: string[] }) | null {
  const { known, leftOut } = commonDays(
    Object.fromEntries(all.map(({ project, revenue }) => [project, readingOf(revenue).known])),
  );
  const projects = all.filter(({ project }) => !leftOut.includes(project));
  const [first] = projects;
  if (!first) return null;
  if (projects.length === 1) return { ...first, leftOut };
  const sum = (read: (retention: RetentionSummary) => number | null) =>
    sumOfKnown(projects.map(({ retention }) => read(retention)));
  const metrics = Map.groupBy(
    projects.flatMap((project) => project.metrics),
    ({ id }) => id,
  );
  const total = (list: readonly { value: number }[]) => sumOf(list.map(({ value }) => value));
  const daily = (name: 'revenue' | 'proceeds'): ChartPoint[] => {
    const points = projects.flatMap((project) => project[name]);
    const days = Map.groupBy(points, ({ metricDate }) => metricDate);
    return [...days]
      .map(([metricDate, same]) => ({ metricDate, value: total(same) }))
      .filter(({ metricDate }) => known && metricDate >= known.from && metricDate <= known.to)
      .sort((one, other) => one.metricDate.localeCompare(other.metricDate));
  };
  return {
    ...first,
    leftOut,
    metrics: [...metrics.values()].flatMap((same) =>
      same[0] && same[0].unit !== '%' ? [{ ...same[0], value: total(same) }] : [],
    ),
    revenue: daily('revenue'),
    proceeds: daily('proceeds'),
    retention: {
      trialConversionPct: null,
      churnRatePct: null,
      churnDay: null,
      avgChurnPct30d: null,
      usualChurnPct: null,
      monthlyChurnPct: null,
      netSubscribers30d: sum((one) => one.netSubscribers30d),
      activeSubscriptions: sum((one) => one.activeSubscriptions),
    },
  };
}

function summarized(figures: (Figures & { leftOut?: string[] }) | null): RevenueCatSummary | null {
  if (!figures) return null;
  const { metrics, retention } = figures;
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
    ...revenueFigures(figures),
    ...(figures.leftOut?.length && { leftOut: figures.leftOut }),
  };
}

function revenueFigures({
  revenue,
  proceeds,
}: Pick<Figures, 'revenue' | 'proceeds'>): RevenueFigures {
  const reading = readingOf(revenue);
  const [week, month] = [figureOf(reading, 7), figureOf(reading, DAYS)];
  const kept = month && figureOf(readingOf(proceeds), month);
  const cents = (value: number | null | undefined) => (value == null ? null : rounded(value, 2));
  return {
    revenue7d: cents(week?.value),
    revenue30d: cents(month?.value),
    proceeds30d: cents(kept?.days === month?.days ? kept?.value : null),
    deltaRevenuePct: week?.change == null ? null : Math.round(week.change),
    revenueWeek: week && { from: week.from, to: week.to },
    revenueMonth: month && { from: month.from, to: month.to },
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
  const {
    metrics,
    revenue7d,
    revenue30d,
    proceeds30d,
    revenueWeek: week,
    revenueMonth: month,
  } = summary;
  const { deltaRevenuePct, trialConversionPct } = summary;
  const { offerings = [], experiments = [] } = summary;
  if (metrics.length === 0 && revenue7d === null) return null;
  const change =
    deltaRevenuePct === null
      ? ''
      : ` (${deltaRevenuePct >= 0 ? '+' : ''}${deltaRevenuePct}% vs the 7 days before)`;
  return [
    '## RevenueCat (this product only — App Store + Play + web. Do NOT copy these numbers onto other apps.)',
    ...(revenue7d === null
      ? []
      : [
          'AUTHORITATIVE total revenue for THIS product. Never reuse for a sibling/other app:',
          `- Revenue 7d (this product, all stores incl. web): ${moneyText(revenue7d)}${change}, ${week?.from} to ${week?.to}`,
          ...(revenue30d === null
            ? []
            : [
                `- Revenue 30d (all stores incl. web): ${moneyText(revenue30d)}, ${month?.from} to ${month?.to}`,
              ]),
          ...(proceeds30d === null
            ? []
            : [`- Proceeds 30d (what the stores leave of it): ${moneyText(proceeds30d)}`]),
          '- The App Store\'s own "sales revenue" covers the App Store alone. Where it is lower, the rest came from the web and Google Play: no error in the data.',
          '',
        ]),
    ...metrics.map(({ name, value, unit, period }) => {
      const isMoney = unit === '$' || unit === 'USD';
      return `- ${name}: ${isMoney ? moneyText(value) : amount(value)}${period ? ` (${period})` : ''}`;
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
