/**
 * The owner's apps with what belongs to each, as the co-founder's chat asks for them. What has no type of its
 * own goes to a model as it comes.
 */

import type { TableRow } from '../database.ts';
import { webRoute } from './route.ts';

export type OwnerApp = Omit<
  TableRow<'user_apps'>,
  'app_id' | 'subtitle' | 'description' | 'languages' | 'created_at'
> & {
  /** As text: models copy an id as they find it. */
  app_id: string;
};

type OfApp = { appId: string };
type Window = { country: string; sinceDays: number; limit?: number };

type AppTexts = {
  appName?: string | undefined;
  subtitle?: string | undefined;
  description?: string | undefined;
  category?: string | undefined;
  isLive?: boolean | undefined;
};

type VersionTexts = {
  title?: string | undefined;
  subtitle?: string | undefined;
  description?: string | undefined;
  keywords?: string | undefined;
  notes?: string | undefined;
};

type NewCompetitor = {
  competitorAppId: string;
  competitorStoreAppId: string;
  competitorName?: string | undefined;
  platform?: string | undefined;
};

export const myAppRoutes = {
  listApps: webRoute<object, OwnerApp[]>()('GET', '/user/apps'),
  updateApp: webRoute<OfApp & AppTexts, TableRow<'user_apps'>>()('PATCH', '/user/apps/:appId'),

  listCompetitors: webRoute<OfApp, TableRow<'user_app_competitors'>[]>()(
    'GET',
    '/user/apps/:appId/competitors',
  ),
  addCompetitor: webRoute<OfApp & NewCompetitor, object>()('POST', '/user/apps/:appId/competitors'),
  removeCompetitor: webRoute<OfApp & { competitorAppId: string }, { removed: true }>()(
    'DELETE',
    '/user/apps/:appId/competitors/:competitorAppId',
  ),
  listCompetitorEvents: webRoute<OfApp & Window, object[]>()(
    'GET',
    '/user/apps/:appId/competitors/timeline',
  ),
  listReleaseEvents: webRoute<OfApp & Window, object[]>()(
    'GET',
    '/user/apps/:appId/release/timeline',
  ),

  listKeywords: webRoute<OfApp, object[]>()('GET', '/user/apps/:appId/keywords'),
  addKeyword: webRoute<
    OfApp & { keyword: string; country: string; language: string },
    { keyword: string; alreadyTracked: boolean }
  >()('POST', '/user/apps/:appId/keywords'),
  removeKeyword: webRoute<OfApp & { keywordId: string }, { removed: true }>()(
    'DELETE',
    '/user/apps/:appId/keywords/:keywordId',
  ),

  listVersions: webRoute<OfApp, TableRow<'app_versions'>[]>()('GET', '/user/apps/:appId/versions'),
  createVersion: webRoute<OfApp & VersionTexts, TableRow<'app_versions'>>()(
    'POST',
    '/user/apps/:appId/versions',
  ),
  updateVersion: webRoute<OfApp & { versionId: string } & VersionTexts, TableRow<'app_versions'>>()(
    'PATCH',
    '/user/apps/:appId/versions/:versionId',
  ),

  listReports: webRoute<{ appId: string; type?: string | undefined; limit: number }, object[]>()(
    'GET',
    '/user/reports',
  ),
  getReport: webRoute<{ reportId: string }, TableRow<'reports'>>()(
    'GET',
    '/user/reports/:reportId',
  ),
};

/** What only the hosted service draws up. */
export const competitorReportRoutes = {
  compare: webRoute<OfApp & { competitorId: string; country: string }, unknown>()(
    'GET',
    '/aso/competitor/:appId/:competitorId',
  ),
};
