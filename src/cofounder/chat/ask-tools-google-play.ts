/** The chat's tools for the owner's figures on Google Play, as far as they are synced. */

import { tool } from 'ai';
import { z } from 'zod';
import { type GooglePlayFigures, googlePlayFigures } from '#common/google-play-figures.ts';
import { type MissingDays, missingDaysIn } from '#common/missing-days.ts';
import { dailyRows, type Period, periodOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { hasGooglePlayCredentials } from '#integrations/google-play/credentials.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { storeBuildsOf } from '#server/store-builds.ts';
import { readGooglePlayDays } from '../figures/google-play-days.ts';
import type { AskToolContext } from './ask/types.ts';
import { noteOnMissingDays } from './daily-downloads.ts';
import { readGooglePlayCountries } from './google-play-countries.ts';
import { anyAppInput, resolveUser } from './store-app.ts';
import { periodInputs, toldFigure } from './tool-figures.ts';
import { rights } from './tool-rights.ts';

const NOT_CONNECTED = {
  error: 'Google Play analytics not available — connect Google Play in Settings.',
};

export function buildGooglePlayReadTools({ ownerEmail, appId, appIds }: AskToolContext) {
  const figuresOf = async (packageNames: readonly string[], period: Period) => {
    const user = await resolveUser(ownerEmail);
    if ('error' in user) return user;
    const read = await Promise.all(
      packageNames.map(async (packageName) => {
        const days = await readGooglePlayDays({ ownerEmail, ...user, packageName }, period);
        const figures = googlePlayFigures(days, period);
        return { packageName, figures, missing: missingDaysIn(days.missing, figures.installs) };
      }),
    );
    const known = read.filter(({ figures }) => figures.installs ?? figures.listing_visitors);
    if (known.length === 0 && !(await hasGooglePlayCredentials(ownerEmail))) return NOT_CONNECTED;
    return known;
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
      inputSchema: z.object({ ...periodInputs(), package_name: z.string().optional() }),
      execute: async ({ package_name, ...period }) => {
        const listed = await packages();
        const wanted = listed.filter(
          ({ packageName }) => packageName === (package_name ?? packageName),
        );
        const read = await figuresOf(
          wanted.map(({ packageName }) => packageName),
          periodOf(period),
        );
        if ('error' in read) return read;
        return {
          apps: read.map((app) => ({
            appName: listed.find(({ packageName }) => packageName === app.packageName)?.name,
            ...summaryOf(app),
          })),
          ...(read.length === 0 && NOTHING_SYNCED),
        };
      },
    }),

    google_play_app_analytics: tool({
      metadata: rights({ autonomous: true }),
      description:
        "An app's synced Google Play figures in detail: installs day by day, countries, what came of visits to its listing, crashes. For a product that is in both stores call it beside get_daily_downloads, and name both stores.",
      inputSchema: z.object({
        package_name: anyAppInput,
        ...periodInputs(),
      }),
      execute: async ({ package_name, ...period }) => {
        const { packageName } = await storeBuildsOf(ownerEmail, package_name ?? appId);
        if (!packageName) return { error: "This app isn't on Google Play." };
        if (appIds && !(await packages()).some((one) => one.packageName === packageName)) {
          return { error: 'The person who asks has no access to that app.' };
        }
        const read = await figuresOf([packageName], periodOf(period));
        if ('error' in read) return read;
        const [app] = read;
        if (!app) return { packageName, ...NOTHING_SYNCED };
        const { installs, uninstalls, listing_visitors: visitors } = app.figures;
        return {
          ...summaryOf(app),
          countries: installs
            ? await readGooglePlayCountries({ ownerEmail, packageName, ...installs })
            : [],
          series: dailyRows({ installs, uninstalls, listingVisitors: visitors }).reverse(),
        };
      },
    }),
  };
}

const NOTHING_SYNCED = {
  note: 'No Google Play figures of these days have been synced, so they are unknown (not zero).',
};

type App = { packageName: string; figures: GooglePlayFigures; missing: readonly MissingDays[] };

function summaryOf({ packageName, figures, missing }: App) {
  const gaps = noteOnMissingDays(missing);
  const percent = (rate: number | null) => rate && rounded(rate * 100, 2);
  return {
    packageName,
    installs: toldFigure(figures.installs),
    uninstalls: toldFigure(figures.uninstalls),
    /** What customers paid. */
    revenueUsd: toldFigure(figures.revenue, 2),
    listingVisitors: toldFigure(figures.listing_visitors),
    listingConversionPct: percent(figures.conversion_rate),
    dailyUsers: figures.daily_users && Math.round(figures.daily_users),
    crashRatePct: percent(figures.crash_rate),
    anrRatePct: percent(figures.anr_rate),
    ...(gaps && { missing: gaps }),
  };
}
