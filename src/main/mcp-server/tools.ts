/** What a coding agent can ask for: one tool for each thing that the connector reads. */

import { z } from 'zod';
import type { SyncTarget } from '#common/providers.ts';

export type Tool = SyncTarget & {
  name: string;
  description: string;
  /** Below the version, as connector and hosted service serve it. `:names` are required parameters. */
  path: string;
  parameters: Readonly<Record<string, z.ZodType<string | number | boolean | undefined>>>;
};

const text = (description: string) => z.string().min(1).describe(description);
const count = (description: string) => z.number().int().positive().describe(description);

const DAYS = {
  days: count('So many of the newest days that are known').max(365).optional(),
  from: z.iso.date().optional().describe('First day, YYYY-MM-DD, in place of a number of days'),
  to: z.iso.date().optional().describe('Last day, YYYY-MM-DD; the newest known when left out'),
};
const APPLE_APP = { appId: text('The numeric App Store id of the app') };
const ONE_OR_ALL_APPS = {
  appId: text('The numeric App Store id of one app; all apps when left out').optional(),
};
const APPLE_PAGE = {
  limit: count('How many to list, 200 at most').max(200).optional(),
  cursor: text('Where to go on, from the earlier reply').optional(),
};
const PACKAGE = { packageName: text('The package name on Google Play') };
const GOOGLE_PAGE_TOKEN = { pageToken: text('Where to go on, from the earlier reply').optional() };

const STORE_FIGURES = { provider: 'app_store_connect', capability: 'analytics' } as const;

export const TOOLS: readonly Tool[] = [
  {
    name: 'asc_list_apps',
    description: 'Lists the apps of the App Store Connect account, with their App Store ids.',
    path: '/connect/apps',
    provider: 'app_store_connect',
    capability: 'apps',
    parameters: { ...APPLE_PAGE, bundleId: text('Only the app with this bundle id').optional() },
  },
  {
    name: 'asc_get_app',
    description: 'Reads the record of one app in App Store Connect.',
    path: '/connect/apps/:appId',
    provider: 'app_store_connect',
    capability: 'apps',
    parameters: APPLE_APP,
  },
  {
    name: 'asc_list_customer_reviews',
    description: 'Lists what users wrote about an app in the App Store, newest first.',
    path: '/connect/apps/:appId/customer-reviews',
    provider: 'app_store_connect',
    capability: 'reviews',
    parameters: { ...APPLE_APP, ...APPLE_PAGE },
  },
  {
    name: 'asc_get_connection',
    description:
      'Tells whether App Store Connect is connected and whether its figures have been synced.',
    path: '/connect/credentials/status',
    ...STORE_FIGURES,
    parameters: {},
  },
  {
    name: 'asc_get_metrics',
    description:
      'Downloads, proceeds, impressions and page views in the App Store: totals, days, countries and apps. The newest 30 days unless told otherwise; null is unknown, not zero.',
    path: '/connect/metrics',
    ...STORE_FIGURES,
    parameters: { ...DAYS, ...ONE_OR_ALL_APPS },
  },
  {
    name: 'asc_list_metric_apps',
    description: 'Lists the apps that have synced App Store figures, with their App Store ids.',
    path: '/connect/metrics/apps',
    ...STORE_FIGURES,
    parameters: {},
  },
  {
    name: 'asc_get_app_metrics',
    description:
      'The App Store figures of one app in detail, day by day, and its 20 largest countries. The newest 90 days unless told otherwise; null is unknown, not zero.',
    path: '/connect/metrics/apps/:appId',
    ...STORE_FIGURES,
    parameters: { ...APPLE_APP, ...DAYS },
  },
  {
    name: 'asc_get_app_sources',
    description:
      'Where the impressions and page views of an app come from: search, browsing, other apps, the web. The newest 30 days unless told otherwise; null is unknown, not zero.',
    path: '/connect/metrics/apps/:appId/sources',
    ...STORE_FIGURES,
    parameters: { ...APPLE_APP, ...DAYS },
  },
  {
    name: 'asc_get_subscription_metrics',
    description:
      'Paying subscribers, recurring revenue, churn and trial conversion from App Store Connect. The newest 30 days unless told otherwise; null is unknown, not zero.',
    path: '/connect/metrics/subscriptions',
    ...STORE_FIGURES,
    parameters: { ...DAYS, ...ONE_OR_ALL_APPS },
  },
  {
    name: 'google_play_list_apps',
    description: 'Lists the apps that the Google Play account may report on.',
    path: '/connect/google-play/apps',
    provider: 'google_play',
    capability: 'apps',
    parameters: {
      pageSize: count('How many to list, 1000 at most').max(1000).optional(),
      ...GOOGLE_PAGE_TOKEN,
    },
  },
  {
    name: 'google_play_list_reviews',
    description: 'Lists what users wrote about an app on Google Play in the last week.',
    path: '/connect/google-play/apps/:packageName/reviews',
    provider: 'google_play',
    capability: 'reviews',
    parameters: {
      ...PACKAGE,
      maxResults: count('How many to list, 100 at most').max(100).optional(),
      ...GOOGLE_PAGE_TOKEN,
      translationLanguage: text('Translates them into this language, such as "en"').optional(),
    },
  },
  {
    name: 'google_play_get_daily_vitals',
    description:
      'Crashes, unresponsiveness and daily users on Google Play as they were synced, day by day. The newest 30 days unless told otherwise.',
    path: '/connect/google-play/vitals-daily',
    provider: 'google_play',
    capability: 'vitals',
    parameters: {
      ...DAYS,
      packageName: text('The package name of one app; all apps when left out').optional(),
    },
  },
  {
    name: 'google_play_query_vitals',
    description:
      'Asks Google Play for one set of vitals, broken down as wanted. The last 28 days unless told otherwise.',
    path: '/connect/google-play/apps/:packageName/vitals/:metricSet',
    provider: 'google_play',
    capability: 'vitals',
    parameters: {
      ...PACKAGE,
      metricSet: text('The set of vitals, such as "crashRate" or "anrRate"'),
      days: count('How many days, 90 at most').max(90).optional(),
      endOffsetDays: count('How many days before today the last day lies').optional(),
      filter: text('A filter in the form of the Play Developer Reporting API').optional(),
      dimensions: text(
        'Break down by these, separated by commas, such as "versionCode"',
      ).optional(),
      metrics: text('Only these metrics, separated by commas').optional(),
    },
  },
  {
    name: 'apple_ads_get_profitability',
    description:
      'Spend, installs and attributed revenue of the Apple Ads campaigns, with what stands out; null is unknown, not zero.',
    path: '/connect/apple-ads/profitability',
    provider: 'apple_search_ads',
    capability: 'profitability',
    parameters: {
      level: z
        .enum(['campaign', 'adgroup', 'keyword', 'search_term', 'country'])
        .optional()
        .describe('What each row stands for; a keyword when left out'),
      ...DAYS,
      minSpend: z
        .number()
        .nonnegative()
        .optional()
        .describe('The spend from which a row counts for what stands out'),
      includeInsights: z.boolean().optional().describe('False leaves out what stands out'),
    },
  },
];
