/** The chat's tools for what people do inside the owner's apps. They only read. */

import { tool } from 'ai';
import { z } from 'zod';
import {
  ANALYTICS_RANGES,
  type AnalyticsDashboard,
  type BreakdownRow,
  type RoasReport,
  type SmartLinkStats,
  USER_STATUSES,
  type UserDetail,
  type UsersPage,
} from '#common/analytics.ts';
import {
  AnalyticsAccessError,
  cloudRequest,
  queryString,
  resolveAnalyticsLink,
} from './analytics-cloud-client.ts';
import type { AskToolContext } from './ask/types.ts';
import { getRoas } from './roas-report.ts';
import { rights } from './tool-rights.ts';

const MAX_ROWS = 25;
const MAX_LINKS = 50;
const MAX_EVENTS = 100;

const range = z.enum(ANALYTICS_RANGES).default('30d').describe('The period up to now.');
const filter = z
  .string()
  .optional()
  .describe('Narrows it to one value: dimension, colon, value, as in "source:apple_search_ads".');
const app_id = z.string().optional().describe('Another app than the current one.');

const HINT =
  " The owner can turn on attribution in the app's Analytics tab and add the Orvanta SDK.";

/** What the model can act on is an answer; anything else is told by the wrapper of all tools. */
async function orReason<Answer extends object>(answer: Promise<Answer>) {
  try {
    return await answer;
  } catch (error) {
    if (!(error instanceof AnalyticsAccessError)) throw error;
    const { message, code } = error;
    return { error: code === 'NOT_ENABLED' ? message + HINT : message, code };
  }
}

export function buildAnalyticsReadTools(ctx: Pick<AskToolContext, 'ownerEmail' | 'appId'>) {
  const { ownerEmail } = ctx;
  const linkOf = (appId?: string) => resolveAnalyticsLink(ownerEmail, appId?.trim() || ctx.appId);
  const view = async <Answer>(
    appId: string | undefined,
    name: string,
    params: Parameters<typeof queryString>[0] = {},
  ): Promise<Answer> => {
    const { analyticsAppId } = await linkOf(appId);
    const path = `/apps/${encodeURIComponent(analyticsAppId)}/${name}${queryString(params)}`;
    return cloudRequest<Answer>(ownerEmail, path);
  };
  return {
    analytics_summary: tool({
      metadata: rights({ autonomous: true }),
      description:
        'What the SDK counts in an app: installs, active users, revenue, conversion from install to paid, average session and who is online now, each with its change against the period before.',
      inputSchema: z.object({ range, filter, app_id }),
      execute: (input) =>
        orReason(
          view<AnalyticsDashboard>(input.app_id, 'dashboard', {
            range: input.range,
            filter: input.filter,
          }).then(({ since, until, timeZone, kpis, onlineUsers, ...reply }) => ({
            range: reply.range ?? input.range,
            ...{ since, until, timeZone, kpis, onlineUsers },
          })),
        ),
    }),

    analytics_breakdown: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Installs and revenue in an app by source, campaign, Apple Search Ads keyword, country, device, app version or screen; for versions and screens it counts users.',
      inputSchema: z.object({
        dimension: z.enum([
          'source',
          'campaign',
          'keyword',
          'country',
          'device',
          'version',
          'screen',
        ]),
        ...{ range, filter, app_id },
      }),
      execute: ({ dimension, ...input }) =>
        orReason(
          view<{ rows?: BreakdownRow[] }>(input.app_id, 'breakdown', {
            range: input.range,
            dim: dimension,
            filter: input.filter,
          }).then(({ rows = [] }) => ({
            dimension,
            range: input.range,
            count: rows.length,
            rows: rows.slice(0, MAX_ROWS),
          })),
        ),
    }),

    analytics_users: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Single users of an app, newest first: source, campaign, country, sessions, revenue and status. With an install's id that user's own timeline: attribution, smart link, ad click and events with what was paid.",
      inputSchema: z.object({
        range,
        status: z.enum(USER_STATUSES).default('all'),
        install_id: z.string().optional().describe("One user's install id, for the timeline."),
        app_id,
      }),
      execute: async ({ install_id, status, ...input }) => {
        const installId = install_id?.trim();
        if (installId) {
          const path = `users/${encodeURIComponent(installId)}`;
          return orReason(view<UserDetail>(input.app_id, path).then(latestEvents));
        }
        return orReason(
          view<UsersPage>(input.app_id, 'users', {
            range: input.range,
            status: status === 'all' ? null : status,
            limit: String(MAX_ROWS),
          }).then(({ users = [], nextCursor }) => ({
            range: input.range,
            status,
            users,
            more: Boolean(nextCursor),
          })),
        );
      },
    }),

    analytics_links: tool({
      metadata: rights({ autonomous: true }),
      description:
        "How an app's smart links do: clicks by platform, installs and revenue of each, with its channel and external id.",
      inputSchema: z.object({ range, app_id }),
      execute: (input) =>
        orReason(
          view<{ links?: SmartLinkStats[] }>(input.app_id, 'links', { range: input.range }).then(
            ({ links = [] }) => ({ range: input.range, links: links.slice(0, MAX_LINKS) }),
          ),
        ),
    }),

    analytics_roas: tool({
      metadata: rights({ autonomous: true }),
      description:
        'What Apple Search Ads cost beside the installs that the SDK saw of them and what those new customers paid so far, by campaign, ad group or keyword: cost per install, revenue of the first days, and a daily series. What ads earn in all, their ROAS, is in apple_ads_profitability. TikTok and Meta campaigns come with the smart links that carry their ids.',
      inputSchema: z.object({
        range,
        level: z.enum(['campaign', 'adgroup', 'keyword']).default('campaign'),
        app_id,
      }),
      execute: (input) =>
        orReason(
          linkOf(input.app_id)
            .then((link) => getRoas(link, input.range, input.level))
            .then(ofNewCustomers),
        ),
    }),

    analytics_anomalies: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Recent days on which installs, revenue, trials or conversion in an app were far above or below the median of 14 days.',
      inputSchema: z.object({ range, app_id }),
      execute: (input) => orReason(view<object>(input.app_id, 'anomalies', { range: input.range })),
    }),
  };
}

/** Their ROAS under a name of its own: earlier customers, who go on paying, are not in it. */
function ofNewCustomers({ rows, totals, channels, ...report }: RoasReport) {
  const named = <Figures extends { roas: number | null }>({ roas, ...figures }: Figures) => ({
    ...figures,
    newCustomersRoas: roas,
  });
  return {
    ...report,
    rows: rows.map(named),
    totals: totals && named(totals),
    channels: channels.map((channel) => ({
      ...channel,
      rows: channel.rows.map(named),
      totals: channel.totals && named(channel.totals),
    })),
  };
}

function latestEvents({ events = [], ...detail }: UserDetail) {
  const omitted = Math.max(events.length - MAX_EVENTS, 0);
  return { ...detail, events: events.slice(-MAX_EVENTS), eventsOmitted: omitted };
}
