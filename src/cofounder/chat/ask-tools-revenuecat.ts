/**
 * The chat's tools for RevenueCat. Each project has a key of its own and is told by its name: one alone
 * would pass for the whole business, and a sum of all for each app's own.
 */

import { tool } from 'ai';
import { z } from 'zod';
import { addDays, isoDaysAgo } from '#common/days.ts';
import { rounded } from '#common/rounded.ts';
import { ServiceError } from '#common/service-error.ts';
import { getAttributionSummary } from '#integrations/revenuecat/attribution.ts';
import {
  rcChartRequest,
  rcChartTable,
  resolveSyncedChartName,
} from '#integrations/revenuecat/charts.ts';
import {
  getChartData,
  getOverviewMetrics,
  resolveProjectId,
} from '#integrations/revenuecat/client.ts';
import {
  getAllRevenueCatCredentialsFull,
  type RevenueCatCredentials,
} from '#integrations/revenuecat/credentials.ts';
import { getTransactions } from '#integrations/revenuecat/customers.ts';
import {
  loadRevenueCatChartSeriesFromCache,
  loadRevenueCatOverviewFromCache,
} from '#integrations/revenuecat/metrics-cache.ts';
import { rights } from './tool-rights.ts';

const RC_CHARTS = [
  'revenue',
  'mrr',
  'mrr_movement',
  'arr',
  'active_subscriptions',
  'actives_new',
  'churn',
  'refund_rate',
  'trials',
  'trials_new',
  'trial_conversion',
  'conversion_to_paying',
  'customers_new',
  'customers_active',
  'ltv_per_customer',
  'ltv_per_paying_customer',
] as const;

/** What a sync keeps as shares of 1. */
const RATES: readonly string[] = ['churn', 'trial_conversion'];

const SCOPE =
  "Each RevenueCat project has figures of its own, for all apps in it: give them under the project's name, never as another app's.";

const currencyInput = z
  .string()
  .length(3)
  .optional()
  .describe('Such as EUR; US dollars when left out.');

const isInDollars = (currency = 'USD') => currency.toUpperCase() === 'USD';

export function buildRevenueCatReadTools({ ownerEmail }: { ownerEmail: string }) {
  return {
    revenuecat_overview: tool({
      metadata: rights({ autonomous: true }),
      description: `The present figures of the subscription business: MRR, revenue, active subscriptions and trials, new customers. Use it first for what the apps earn now. ${SCOPE}`,
      inputSchema: z.object({ currency: currencyInput }),
      execute: ({ currency }) =>
        ofEachProject(ownerEmail, async (account) => {
          const synced = isInDollars(currency) && (await loadRevenueCatOverviewFromCache(account));
          if (synced) {
            const revenue = await loadRevenueCatChartSeriesFromCache(account, 'revenue');
            const knownThrough = revenue?.at(-1)?.metricDate ?? null;
            return { source: 'synced', knownThrough, metrics: synced };
          }
          const projectId = await resolveProjectId(account.secretKey, account.projectId);
          const { metrics } = await getOverviewMetrics(account.secretKey, projectId, currency);
          return {
            source: 'live',
            metrics: metrics.map((metric) => ({
              id: metric.id,
              name: metric.name,
              value: metric.value,
              unit: metric.unit,
              period: metric.period,
              updatedAt: metric.last_updated_at_iso8601 ?? metric.last_updated_at ?? null,
            })),
          };
        }),
    }),

    revenuecat_chart: tool({
      metadata: rights({ autonomous: true }),
      description: `One figure of the subscription business over time; the running day, week or month is left out. ${SCOPE}`,
      inputSchema: z.object({
        chart: z.enum(RC_CHARTS),
        startDate: z.string().optional().describe('YYYY-MM-DD; 90 days ago when left out.'),
        endDate: z.string().optional().describe('YYYY-MM-DD.'),
        resolution: z.enum(['day', 'week', 'month']).default('day'),
        currency: currencyInput,
      }),
      execute: ({ chart, startDate = isoDaysAgo(90), endDate, resolution, currency }) =>
        ofEachProject(ownerEmail, async (account) => {
          const isKept = resolution === 'day' && isInDollars(currency);
          const name = isKept ? resolveSyncedChartName(chart) : null;
          const synced =
            name &&
            (await loadRevenueCatChartSeriesFromCache(account, name, { startDate, endDate }));
          if (synced) {
            const isRate = RATES.includes(name);
            return {
              source: 'synced',
              chart,
              resolution,
              ...(isRate && { unit: '%' }),
              ...noteOn(synced, resolution),
              values: synced.map(({ metricDate, value }) => [
                metricDate,
                isRate ? rounded(value * 100, 2) : value,
              ]),
            };
          }
          const projectId = await resolveProjectId(account.secretKey, account.projectId);
          const { name: asked, selectors } = rcChartRequest(chart);
          const live = await getChartData(account.secretKey, projectId, asked, {
            start_date: startOfPeriod(startDate, resolution),
            resolution,
            selectors,
            ...(endDate && { end_date: endDate }),
            ...(currency && { currency }),
          });
          const table = rcChartTable(live);
          return {
            source: 'live',
            chart,
            resolution,
            currency: live.yaxis_currency ?? null,
            ...table,
            ...noteOn(table.values, resolution),
          };
        }),
    }),

    revenuecat_attribution_summary: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Which ads led customers to the apps (media source, campaign, keyword, country), and what they have paid since, from a sample.',
      inputSchema: z.object({
        limit: z.number().min(1).max(100).default(50).describe('Customers to sample, in all.'),
      }),
      execute: ({ limit }) =>
        ofEachProject(ownerEmail, async ({ secretKey, projectId }, share) =>
          getAttributionSummary(secretKey, await resolveProjectId(secretKey, projectId), {
            maxCustomers: share(limit),
          }),
        ),
    }),

    revenuecat_transactions: tool({
      metadata: rights({ autonomous: true }),
      description:
        'The latest subscriptions and purchases of a sample of customers: for refunds, which products sell, or what stands behind a jump in revenue.',
      inputSchema: z.object({
        max_customers: z
          .number()
          .min(1)
          .max(500)
          .default(200)
          .describe('Customers to sample, in all.'),
        limit: z.number().min(1).max(500).default(100),
      }),
      execute: ({ max_customers, limit }) =>
        ofEachProject(ownerEmail, async ({ secretKey, projectId }, share) => {
          const project = await resolveProjectId(secretKey, projectId);
          const options = { maxCustomers: share(max_customers), limit: share(limit) };
          const transactions = await getTransactions(secretKey, project, options);
          return { count: transactions.length, transactions };
        }),
    }),
  };
}

/** An empty list would read like nothing earned. */
function noteOn(values: readonly unknown[], resolution: 'day' | 'week' | 'month') {
  if (values.length > 0) return {};
  const advice = resolution === 'day' ? '' : ' Ask for its days.';
  return { note: `No whole ${resolution} in that range is known yet: it isn't nought.${advice}` };
}

/** Half a week or month at the beginning would read like a jump. */
function startOfPeriod(day: string, resolution: 'day' | 'week' | 'month'): string {
  if (resolution === 'month') return `${day.slice(0, 7)}-01`;
  const daysSinceMonday = (new Date(day).getUTCDay() + 6) % 7;
  return resolution === 'week' ? addDays(day, -daysSinceMonday) : day;
}

/** One project's trouble doesn't silence the others. */
async function ofEachProject<Figures extends object>(
  ownerEmail: string,
  read: (account: RevenueCatCredentials, share: (total: number) => number) => Promise<Figures>,
) {
  const accounts = await getAllRevenueCatCredentialsFull(ownerEmail);
  if (accounts.length === 0) return { error: "RevenueCat isn't connected for this account." };
  const share = (total: number) => Math.ceil(total / accounts.length);
  const projects = await Promise.all(
    accounts.map(async (account) => {
      const project = account.projectName ?? account.projectId;
      try {
        return { project, ...(await read(account, share)) };
      } catch (error) {
        if (error instanceof ServiceError) return { project, error: error.message };
        throw error;
      }
    }),
  );
  return { projects };
}
