/**
 * The chat's tools for My Apps: the owner's apps with their competitors, tracked keywords, drafted
 * versions and timelines, as the pages show them. Nothing here reaches a store.
 */

import { tool } from 'ai';
import { z } from 'zod';
import { myAppRoutes as routes } from '#common/api/my-apps.ts';
import { storeAppRoutes } from '#common/api/store-apps.ts';
import type { TableRow } from '#common/database.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { storeBuildsOf } from '#server/store-builds.ts';
import { orvantaApiFetch } from '#server/web-api.ts';
import type { AskToolContext } from './ask/types.ts';
import { anyAppInput } from './store-app.ts';
import { rights } from './tool-rights.ts';

const countryInput = z.string().default('us');

export function buildMyAppsReadTools({ ownerEmail, appId: currentAppId, appIds }: AskToolContext) {
  /** Answered under its name; what the service doesn't tell isn't an empty list. */
  const listOf = async <Row extends object>(
    named: string | undefined,
    name: string,
    read: (appId: string) => Promise<Row[] | null>,
    rowOf: (row: Row) => object = (row) => row,
  ) => {
    const app = await ownApp(ownerEmail, named ?? currentAppId);
    if ('error' in app) return app;
    const rows = await read(app.appId);
    if (!Array.isArray(rows)) return { error: `The app's ${name} can't be read just now.` };
    return { appId: app.appId, count: rows.length, [name]: rows.map(rowOf) };
  };
  return {
    my_apps_list: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The owner's My Apps as on the dashboard. Use it rather than list_apps for tracked apps, competitors or keywords.",
      inputSchema: z.object({}),
      execute: async () => {
        const apps = await orvantaApiFetch(routes.listApps, {}, ownerEmail);
        if (!Array.isArray(apps)) return { error: "The list of apps can't be read just now." };
        const listed = apps.map((app, index) => ({
          listIndex: index + 1,
          appId: String(app.app_id),
          appName: app.app_name,
          isLive: Boolean(app.is_live),
        }));
        const seen = appIds ? listed.filter(({ appId }) => appIds.includes(appId)) : listed;
        return {
          count: seen.length,
          activeAppId: currentAppId,
          apps: seen,
          note: 'Pass app_id to my_apps_competitors_list for the app the user asked about.',
        };
      },
    }),

    my_apps_competitors_list: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Lists the competitors that the owner watches beside an app. Always call it before you say that there are none.',
      inputSchema: z.object({ app_id: anyAppInput }),
      execute: ({ app_id }) =>
        listOf(
          app_id,
          'competitors',
          (appId) => orvantaApiFetch(routes.listCompetitors, { appId }, ownerEmail),
          competitorOf,
        ),
    }),

    my_apps_keywords_list: tool({
      metadata: rights({ autonomous: true }),
      description: 'Lists the keywords that are tracked for an app, with the id and rank of each.',
      inputSchema: z.object({ app_id: anyAppInput }),
      execute: ({ app_id }) =>
        listOf(app_id, 'keywords', (appId) =>
          orvantaApiFetch(routes.listKeywords, { appId }, ownerEmail),
        ),
    }),

    my_apps_versions_list: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Lists an app's saved metadata versions: drafts of title, subtitle and keywords.",
      inputSchema: z.object({ app_id: anyAppInput }),
      execute: ({ app_id }) =>
        listOf(app_id, 'versions', (appId) =>
          orvantaApiFetch(routes.listVersions, { appId }, ownerEmail),
        ),
    }),

    my_apps_competitors_timeline: tool({
      metadata: rights({ autonomous: true }),
      description:
        'What the competitors changed on their store pages, and when: title, subtitle, keywords, screenshots.',
      inputSchema: z.object({
        app_id: anyAppInput,
        country: countryInput,
        since_days: z.number().min(7).max(365).default(90),
        limit: z.number().min(1).max(500).default(200),
      }),
      execute: ({ app_id, country, since_days: sinceDays, limit }) =>
        listOf(app_id, 'events', (appId) => {
          const asked = { appId, country, sinceDays, limit };
          return orvantaApiFetch(routes.listCompetitorEvents, asked, ownerEmail);
        }),
    }),

    my_apps_release_timeline: tool({
      metadata: rights({ autonomous: true }),
      description:
        "The app's own releases and changes of its store page, as they were seen in the store. What is in App Store Connect at this moment, asc_list_app_versions knows.",
      inputSchema: z.object({
        app_id: anyAppInput,
        country: countryInput,
        since_days: z.number().min(7).max(365).default(120),
      }),
      execute: ({ app_id, country, since_days: sinceDays }) =>
        listOf(app_id, 'events', (appId) =>
          orvantaApiFetch(routes.listReleaseEvents, { appId, country, sinceDays }, ownerEmail),
        ),
    }),

    get_app_similar: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Finds apps like this one, in the App Store or on Google Play. Use it to suggest competitors to watch.',
      inputSchema: z.object({
        app_id: z.string().optional().describe('An App Store id or a package name.'),
        platform: z.enum(['apple', 'google']).default('apple'),
        country: countryInput,
      }),
      execute: async ({ app_id = currentAppId, platform, country }) => {
        const { appleId, packageName } = await storeBuildsOf(ownerEmail, app_id);
        const appId = (platform === 'google' ? packageName : appleId) ?? app_id;
        const asked = { appId, country, platform };
        const similar = await orvantaApiFetch(storeAppRoutes.listSimilar, asked, ownerEmail);
        return similar ?? { error: 'Could not load similar apps' };
      },
    }),
  };
}

const versionTexts = {
  title: z.string().optional(),
  subtitle: z.string().optional(),
  description: z.string().optional(),
  keywords: z.string().optional(),
  notes: z.string().optional().describe('Release notes, or why this version is to come.'),
};

export function buildMyAppsWriteTools({ ownerEmail, appId: currentAppId }: AskToolContext) {
  const change = async (
    named: string | undefined,
    make: (appId: string) => Promise<unknown>,
    told: object = {},
    failure = 'API request failed',
  ) => {
    const app = await ownApp(ownerEmail, named ?? currentAppId);
    if ('error' in app) return { ok: false, ...app };
    const data = await make(app.appId);
    return data === null
      ? { ok: false, error: failure }
      : { ok: true, appId: app.appId, ...told, data };
  };
  return {
    my_apps_competitors_add: tool({
      metadata: rights({ writes: 'undoable' }),
      description: 'Adds a competitor to the watch list of an app, as on the dashboard.',
      inputSchema: z.object({
        app_id: anyAppInput,
        competitor_app_id: z.string().describe('An App Store id or a Google Play package name.'),
        competitor_name: z.string().optional(),
        platform: z.enum(['apple', 'google', 'ios', 'android']).optional(),
      }),
      execute: ({ app_id, competitor_app_id: id, competitor_name: competitorName, platform }) => {
        const added = { competitorAppId: id, competitorStoreAppId: id, competitorName, platform };
        return change(
          app_id,
          (appId) => orvantaApiFetch(routes.addCompetitor, { appId, ...added }, ownerEmail),
          { competitorAppId: id },
        );
      },
    }),

    my_apps_competitors_remove: tool({
      metadata: rights({
        writes: 'account',
        title: 'Stop watching a competitor, and delete all that was noted of it',
      }),
      description: 'Takes a competitor off the watch list of an app.',
      inputSchema: z.object({
        app_id: anyAppInput,
        competitor_app_id: z.string().describe('As my_apps_competitors_list gives it.'),
      }),
      execute: ({ app_id, competitor_app_id: competitorAppId }) =>
        change(
          app_id,
          (appId) =>
            orvantaApiFetch(routes.removeCompetitor, { appId, competitorAppId }, ownerEmail),
          { removed: true, competitorAppId },
          'API request failed or competitor not found',
        ),
    }),

    my_apps_keywords_add: tool({
      metadata: rights({ writes: 'undoable' }),
      description: 'Starts tracking a keyword for an app in one country.',
      inputSchema: z.object({
        app_id: anyAppInput,
        keyword: z.string(),
        country: countryInput,
        language: z.string().default('en'),
      }),
      execute: ({ app_id, ...added }) =>
        change(
          app_id,
          (appId) => orvantaApiFetch(routes.addKeyword, { appId, ...added }, ownerEmail),
          { keyword: added.keyword },
        ),
    }),

    my_apps_keywords_remove: tool({
      metadata: rights({ writes: 'undoable' }),
      description: 'Stops tracking a keyword.',
      inputSchema: z.object({
        app_id: anyAppInput,
        keyword_id: z.string().describe('The id that my_apps_keywords_list gives.'),
      }),
      execute: ({ app_id, keyword_id: keywordId }) =>
        change(
          app_id,
          (appId) => orvantaApiFetch(routes.removeKeyword, { appId, keywordId }, ownerEmail),
          { removed: true, keywordId },
        ),
    }),

    my_apps_versions_create: tool({
      metadata: rights({ writes: 'account', title: "Save a draft of the app's store texts" }),
      description:
        "Saves a new draft of an app's metadata under My Apps, Releases. Use it also when no version could be created in App Store Connect.",
      inputSchema: z.object({ app_id: anyAppInput, ...versionTexts }),
      execute: ({ app_id, ...texts }) =>
        change(app_id, (appId) =>
          orvantaApiFetch(routes.createVersion, { appId, ...texts }, ownerEmail),
        ),
    }),

    my_apps_versions_update: tool({
      metadata: rights({ writes: 'account', title: "Change a draft of the app's store texts" }),
      description: 'Changes a saved metadata version that is still a draft.',
      inputSchema: z.object({
        app_id: anyAppInput,
        version_id: z.string().describe('The id that my_apps_versions_list gives.'),
        ...versionTexts,
      }),
      execute: ({ app_id, version_id: versionId, ...texts }) =>
        change(
          app_id,
          (appId) =>
            orvantaApiFetch(routes.updateVersion, { appId, versionId, ...texts }, ownerEmail),
          {},
          'Update failed — version may not exist or is already released',
        ),
    }),

    my_apps_update: tool({
      metadata: rights({ writes: 'account', title: 'Change how My Apps describes the app' }),
      description:
        "Changes how My Apps describes an app: name, subtitle, description, category. It doesn't publish anything.",
      inputSchema: z.object({
        app_id: anyAppInput,
        app_name: z.string().optional(),
        subtitle: z.string().optional(),
        description: z.string().optional(),
        category: z.string().optional(),
        is_live: z.boolean().optional(),
      }),
      execute: ({ app_id, app_name: appName, is_live: isLive, ...texts }) =>
        change(app_id, (appId) =>
          orvantaApiFetch(routes.updateApp, { appId, appName, isLive, ...texts }, ownerEmail),
        ),
    }),
  };
}

const competitorOf = (competitor: TableRow<'user_app_competitors'>) => ({
  competitorAppId: String(competitor.competitor_store_app_id ?? competitor.competitor_app_id),
  name: competitor.competitor_name ?? null,
  developer: competitor.competitor_developer ?? null,
  notes: competitor.notes ?? null,
});

/** By whichever id a model names it: the routes know the app's own. */
async function ownApp(
  ownerEmail: string,
  appId: string,
): Promise<{ appId: string } | { error: string }> {
  const app = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  return app ? { appId: app.app_id } : { error: `App ${appId} isn't in My Apps.` };
}
