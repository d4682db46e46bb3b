/** The chat's tools for the owner's figures on Google Play, as far as they are synced. */

import { tool } from 'ai';
import { z } from 'zod';
import { isoDaysAgo } from '#common/days.ts';
import { rounded } from '#common/rounded.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { hasGooglePlayCredentials } from '#integrations/google-play/credentials.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import type { AskToolContext } from './ask/types.ts';
import { noteOnMissingDays } from './daily-downloads.ts';
import {
  type GooglePlayFigures,
  readGooglePlayCountries,
  readGooglePlayFigures,
} from './google-play-figures.ts';
import { resolveUser } from './store-app.ts';
import { storeBuildsOf } from './store-builds.ts';
import { rights } from './tool-rights.ts';

const windowInputs = {
  from: z.string().optional().describe('YYYY-MM-DD; 30 days ago when left out.'),
  to: z.string().optional().describe('YYYY-MM-DD; yesterday when left out.'),
};

const NOT_CONNECTED = {
  error: 'Google Play analytics not available — connect Google Play in Settings.',
};

export function buildGooglePlayReadTools({ ownerEmail, appId, appIds }: AskToolContext) {
  const figuresOf = async (
    packageNames: readonly string[],
    { from = isoDaysAgo(30), to = isoDaysAgo(1) }: { from?: string; to?: string },
  ) => {
    const user = await resolveUser(ownerEmail);
    if ('error' in user) return user;
    const read = await Promise.all(
      packageNames.map((packageName) =>
        readGooglePlayFigures({ ownerEmail, ...user, packageName, from, to }),
      ),
    );
    const known = read.filter(({ series }) => series.length > 0);
    if (known.length === 0 && !(await hasGooglePlayCredentials(ownerEmail))) return NOT_CONNECTED;
    return { from, to, known };
  };
  /** Those of the owner's list that whoever asks may see. */
  const packages = async () => {
    const apps = await loadOwnerApps(ownerEmail);
    return apps.flatMap(({ platform, store_app_id: packageName, app_name: name, app_id }) =>
      parseStorePlatform(platform) === 'google' && packageName && (appIds?.includes(app_id) ?? true)
        ? [{ packageName, name }]
        : [],
    );
  };
  return {
    google_play_analytics_overview: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The Google Play figures of all the owner's Android apps: installs, store listing, crashes.",
      inputSchema: z.object({ ...windowInputs, package_name: z.string().optional() }),
      execute: async ({ package_name, ...window }) => {
        const listed = await packages();
        const wanted = listed.filter(
          ({ packageName }) => packageName === (package_name ?? packageName),
        );
        const read = await figuresOf(
          wanted.map(({ packageName }) => packageName),
          window,
        );
        if ('error' in read) return read;
        return {
          from: read.from,
          to: read.to,
          apps: read.known.map((figures) => ({
            appName: listed.find(({ packageName }) => packageName === figures.packageName)?.name,
            ...summaryOf(figures),
          })),
          ...(read.known.length === 0 && NOTHING_SYNCED),
        };
      },
    }),

    google_play_app_analytics: tool({
      metadata: rights({ autonomous: true }),
      description:
        "An app's synced Google Play figures in detail: installs day by day, countries, what came of visits to its listing, crashes. For a product that is in both stores call it beside get_daily_downloads, and name both stores.",
      inputSchema: z.object({
        package_name: z.string().optional().describe('Leave it out for the current app.'),
        ...windowInputs,
      }),
      execute: async ({ package_name, ...window }) => {
        const { packageName } = await storeBuildsOf(ownerEmail, package_name ?? appId);
        if (!packageName) return { error: "This app isn't on Google Play." };
        if (appIds && !(await packages()).some((one) => one.packageName === packageName)) {
          return { error: 'The person who asks has no access to that app.' };
        }
        const read = await figuresOf([packageName], window);
        if ('error' in read) return read;
        const [figures] = read.known;
        const { from, to } = read;
        if (!figures) return { packageName, from, to, ...NOTHING_SYNCED };
        return {
          from,
          to,
          ...summaryOf(figures),
          countries: await readGooglePlayCountries({ ownerEmail, packageName, from, to }),
          series: figures.series.toReversed().map((day) => ({
            date: day.metric_date,
            installs: day.installs,
            uninstalls: day.uninstalls,
            listingVisitors: day.listing_visitors,
          })),
        };
      },
    }),
  };
}

const NOTHING_SYNCED = {
  note: 'No Google Play figures of these days have been synced, so they are unknown (not zero).',
};

function summaryOf({ packageName, totals, missing }: GooglePlayFigures) {
  const gaps = noteOnMissingDays(missing);
  const percent = (rate: number | null) => rate && rounded(rate * 100, 2);
  return {
    packageName,
    installs: totals.installs,
    uninstalls: totals.uninstalls,
    listingVisitors: totals.listing_visitors,
    listingConversionPct: percent(totals.conversion_rate),
    dailyUsers: totals.avg_daily_users || null,
    crashRatePct: percent(totals.avg_crash_rate),
    anrRatePct: percent(totals.avg_anr_rate),
    ...(gaps && { missing: gaps }),
  };
}
