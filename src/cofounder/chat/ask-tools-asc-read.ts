/** The chat's tools for an App Store app's figures, from the copies that the store syncs keep. */

import { tool } from 'ai';
import { z } from 'zod';
import { addDays } from '#common/days.ts';
import { isTold } from '#common/missing-days.ts';
import { overlapOf, periodOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { timeDaysAgo } from '#common/times.ts';
import { listAppVersions, nextCursor } from '#integrations/app-store-connect/client/resources.ts';
import { getAscCredentialsFull } from '#integrations/app-store-connect/credentials.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { readMissingDays } from '#server/missing-days.ts';
import { hasStoreAccountSource } from '#server/store-accounts.ts';
import { noteOnMissingDays, readDailyDownloads, readDownloadsByApp } from './daily-downloads.ts';
import { buildReviewReadTools } from './review-tools.ts';
import { anyAppInput, resolveAppStoreApp, resolveUser } from './store-app.ts';
import { summarizeSubscriptionDays } from './subscription-days.ts';
import { knownPart, periodInputs } from './tool-figures.ts';
import { rights } from './tool-rights.ts';

type Context = {
  ownerEmail: string;
  appId: string;
  /** Those that whoever asks may see; all when there are none. */
  appIds?: readonly string[] | null | undefined;
};

const SUBSCRIPTION_COLUMNS =
  'metric_date, mrr_usd, arpu_usd, paying_subscribers, new_subscriptions, canceled_subscriptions, refunded_subscriptions, reactivated_subscriptions, trial_starts, trial_conversions, expired_subscriptions, billing_retries, churn_rate';

export function buildAscReadTools({ ownerEmail, appId: currentAppId, appIds }: Context) {
  return {
    ...buildReviewReadTools({ ownerEmail, appId: currentAppId }),

    get_daily_downloads: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Daily first-time downloads of an App Store app from the Sales reports, with impressions and product page views from Analytics, newest day first: for questions about downloads, traffic, conversion, or how an app did. With appId "all" a line for each app: how all did, and which of them rose or fell.',
      inputSchema: z.object({ appId: anyAppInput, ...periodInputs(14) }),
      execute: async ({ appId: named = currentAppId, ...period }) => {
        if (named === 'all') {
          const user = await resolveUser(ownerEmail);
          return 'error' in user
            ? user
            : readDownloadsByApp({ ...user, appIds }, periodOf(period, 14));
        }
        const app = await resolveAppStoreApp(ownerEmail, named);
        if ('error' in app) return app;
        const { elsewhere, ...wanted } = app;
        return { ...(await readDailyDownloads(wanted, periodOf(period, 14))), ...elsewhere };
      },
    }),

    get_subscription_metrics: tool({
      metadata: rights({ autonomous: true }),
      description:
        "An App Store app's daily subscription figures from App Store Connect: MRR, ARPU, paying subscribers, new, canceled, refunded and reactivated subscriptions, trials and their conversion, churn rate.",
      inputSchema: z.object({ appId: anyAppInput, ...periodInputs() }),
      execute: async ({ appId: named = currentAppId, ...period }) => {
        const app = await resolveAppStoreApp(ownerEmail, named);
        if ('error' in app) return app;
        const { userId, appId, elsewhere } = app;
        const table = 'asc_subscription_metrics_daily';
        const known = await knownDaysIn(table, { user_id: userId, app_apple_id: appId });
        if (!known) return { appId, ...summarizeSubscriptionDays([], ''), ...elsewhere };
        const { covers, ...days } = knownPart(known, period);
        const [{ data }, missing] = await Promise.all([
          supabase
            .from(table)
            .select(SUBSCRIPTION_COLUMNS)
            .eq('user_id', userId)
            .eq('app_apple_id', appId)
            .gte('metric_date', addDays(days.from, -1))
            .lte('metric_date', days.to)
            .order('metric_date', { ascending: false }),
          readMissingDays({ userId, appId, tables: [table], ...days }),
        ]);
        const gaps = noteOnMissingDays(missing);
        return {
          appId,
          ...days,
          covers,
          ...summarizeSubscriptionDays(data, days.from, missing),
          ...(gaps && { missing: gaps }),
          ...elsewhere,
        };
      },
    }),

    get_country_breakdown: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Downloads and proceeds (what Apple pays, in US dollars) of an App Store app by country, from the Sales reports, most downloads first.',
      inputSchema: z.object({
        appId: anyAppInput,
        ...periodInputs(),
        topN: z.number().min(1).max(50).default(10).describe('How many countries to return.'),
      }),
      execute: async ({ appId: named = currentAppId, topN, ...period }) => {
        const app = await resolveAppStoreApp(ownerEmail, named);
        if ('error' in app) return app;
        const { userId, appId, elsewhere } = app;
        const known = await knownDaysIn('asc_daily_metrics', { user_id: userId });
        if (!known) return { appId, note: NO_SALES, countries: [], ...elsewhere };
        const { covers, ...days } = knownPart(known, period);
        const tables = ['asc_daily_metrics'];
        const missing = await readMissingDays({ userId, appId, tables, ...days });
        const gaps = noteOnMissingDays(missing);
        if (!isTold('asc_daily_metrics', overlapOf(known, days), missing)) {
          const unread = { note: NO_SALES_THEN, countries: [], ...(gaps && { missing: gaps }) };
          return { appId, ...days, covers, ...unread, ...elsewhere };
        }
        const { data: rows } = await supabase.rpc('asc_country_summary', {
          p_user_id: userId,
          p_app_apple_id: appId,
          p_from: days.from,
          p_to: days.to,
        });
        const sum = (values: (number | null)[]) =>
          values.reduce<number>((total, value) => total + (value ?? 0), 0);
        return {
          appId,
          ...days,
          covers,
          /** Of every country. */
          totals: {
            downloads: sum(rows.map(({ downloads }) => downloads)),
            proceedsUsd: rounded(sum(rows.map(({ revenue }) => revenue)), 2),
          },
          countries: rows.slice(0, topN).map(({ country, downloads, revenue }) => ({
            country,
            downloads: downloads ?? 0,
            proceedsUsd: rounded(revenue ?? 0, 2),
          })),
          ...(rows.length > topN && {
            note: `The totals cover all ${rows.length} countries, the list the first ${topN}.`,
          }),
          ...(gaps && { missing: gaps }),
          ...elsewhere,
        };
      },
    }),

    ...(!hasStoreAccountSource() && buildNotificationTools({ ownerEmail, appId: currentAppId })),

    asc_list_app_versions: tool({
      metadata: rights({ autonomous: true }),
      description:
        "An app's versions as App Store Connect has them now, with state, release type and dates. Only it tells whether a version exists, is live or in review: old actions and the plans in my_apps_versions_list don't.",
      inputSchema: z.object({
        appId: anyAppInput,
        platform: z.enum(['IOS', 'MAC_OS', 'TV_OS']).default('IOS'),
        limit: z.number().min(1).max(50).default(20),
      }),
      execute: async ({ appId: named = currentAppId, platform, limit }) => {
        const app = await resolveAppStoreApp(ownerEmail, named);
        if ('error' in app) return app;
        const credentials = await getAscCredentialsFull(ownerEmail);
        if (!credentials) return { error: 'ASC credentials not configured for this account.' };
        const options = { platform, limit: Math.trunc(limit) };
        const page = await listAppVersions(credentials, app.appId, options);
        const { data = [] } = page;
        return {
          appId: app.appId,
          platform,
          ...(nextCursor(page) ? { hasMore: true } : { count: data.length }),
          versions: data.map(({ id, attributes = {} }) => ({
            id,
            versionString: attributes.versionString ?? null,
            state: attributes.appStoreState ?? null,
            platform: attributes.platform ?? null,
            releaseType: attributes.releaseType ?? null,
            earliestReleaseDate: attributes.earliestReleaseDate ?? null,
            createdDate: attributes.createdDate ?? null,
          })),
          note: 'Live data from App Store Connect API. Pending cofounder_actions may be stale — trust this list.',
        };
      },
    }),
  };
}

/** Apple sends them to a public address, which no user's machine has. */
function buildNotificationTools({ ownerEmail, appId: currentAppId }: Context) {
  return {
    get_subscription_events: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Single events of an app's subscriptions (subscribed, canceled, refunded, billing trouble), with price and storefront: what stands behind a jump in churn.",
      inputSchema: z.object({
        appId: anyAppInput,
        days: z.number().min(1).max(90).default(7),
        type: z
          .string()
          .optional()
          .describe(
            "Apple's type, such as DID_CHANGE_RENEWAL_STATUS, REFUND, EXPIRED or SUBSCRIBED.",
          ),
        limit: z.number().min(1).max(50).default(20),
      }),
      execute: async ({ appId: named = currentAppId, days, type, limit }) => {
        const app = await resolveAppStoreApp(ownerEmail, named);
        if ('error' in app) return app;
        const { data, count } = await supabase
          .from('asc_subscription_events')
          .select(
            'occurred_at, notification_type, subtype, product_id, price_cents, currency, storefront, original_transaction_id',
            { count: 'exact' },
          )
          .match({
            owner_email: ownerEmail,
            apple_app_id: app.appId,
            ...(type && { notification_type: type }),
          })
          .gte('occurred_at', timeDaysAgo(days))
          .order('occurred_at', { ascending: false })
          .limit(Math.trunc(limit));
        return {
          appId: app.appId,
          window: `${days}d`,
          count,
          events: data.map((row) => ({
            occurredAt: row.occurred_at,
            type: row.notification_type,
            subtype: row.subtype,
            productId: row.product_id,
            price: row.price_cents === null ? null : Math.round(row.price_cents) / 100,
            currency: row.currency,
            storefront: row.storefront,
            txnId: row.original_transaction_id,
          })),
        };
      },
    }),
  };
}

const NO_SALES = 'No Sales reports are here yet, so the figures are unknown (not zero).';
const NO_SALES_THEN =
  'No Sales reports of these days are here, so the figures are unknown (not zero).';
