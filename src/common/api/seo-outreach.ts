/** Links, letters and pages worth writing: search engine optimisation that only the hosted service does. */

import type {
  ExpandedKeyword,
  MinedApp,
  NewMailbox,
  PageType,
  SeoBacklink,
  SeoComplaintMine,
  SeoMailbox,
  SeoOpportunity,
  SeoOpportunityDiscovery,
  SeoPageBrief,
  SeoTemplatePreset,
  SeoThread,
  SeoThreadDetail,
} from '../seo-outreach.ts';
import { coreRoute } from './route.ts';

type ById = { id: string };
type ForProject = { projectId: string };
type Listed = { project: string; limit: number };
/** Any unless one is named. */
type ByStatus = Listed & { status?: string };
type Tracked = { added: number };
type Deleted = { deleted: true };

export type ThreadAction = 'queue' | 'send' | 'stop' | 'won';

export const seoLinkRoutes = {
  listBacklinks: coreRoute<ByStatus, { backlinks: SeoBacklink[] }>()('GET', '/seo/backlinks'),
  addBacklink: coreRoute<ForProject & { sourceUrl: string }, { backlink: SeoBacklink }>()(
    'POST',
    '/seo/backlinks',
  ),
  verifyBacklink: coreRoute<ById, { verification: SeoBacklink }>()(
    'POST',
    '/seo/backlinks/:id/verify',
  ),
  removeBacklink: coreRoute<ById, Deleted>()('DELETE', '/seo/backlinks/:id'),

  listOpportunities: coreRoute<ByStatus, { opportunities: SeoOpportunity[] }>()(
    'GET',
    '/seo/opportunities',
  ),
  discoverOpportunities: coreRoute<ForProject, { discovery: SeoOpportunityDiscovery }>()(
    'POST',
    '/seo/opportunities/discover',
  ),
  addOpportunity: coreRoute<ForProject & { url: string }, { opportunity: SeoOpportunity }>()(
    'POST',
    '/seo/opportunities',
  ),
  updateOpportunity: coreRoute<ById & { status: 'ignored' }, { opportunity: SeoOpportunity }>()(
    'PATCH',
    '/seo/opportunities/:id',
  ),
  draftPitch: coreRoute<ById, { thread: SeoThread }>()('POST', '/seo/opportunities/:id/draft'),

  listThreads: coreRoute<ByStatus, { threads: SeoThread[] }>()('GET', '/seo/threads'),
  getThread: coreRoute<ById, SeoThreadDetail>()('GET', '/seo/threads/:id'),
  updateThread: coreRoute<ById & { subject: string; pitchBody: string }, { thread: SeoThread }>()(
    'PATCH',
    '/seo/threads/:id',
  ),
  /** `sourceUrl` is where a won link stands, when it is known. */
  changeThread: coreRoute<
    ById & { action: ThreadAction; sourceUrl?: string },
    { thread: SeoThread }
  >()('POST', '/seo/threads/:id/:action'),
};

export type BriefRequest = ForProject & {
  keyword: string;
  pageType: PageType;
  sourceKind: 'manual' | 'complaint';
  complaintMineId?: string;
  /** From 0. */
  clusterIndex?: number;
  notes?: string;
};

export const seoPageRoutes = {
  listMines: coreRoute<Listed, { mines: SeoComplaintMine[] }>()('GET', '/seo/complaints'),
  getMine: coreRoute<ById, { mine: SeoComplaintMine }>()('GET', '/seo/complaints/:id'),
  startMine: coreRoute<
    ForProject & { apps: Omit<MinedApp, 'lowRatingCount'>[] },
    { mine: SeoComplaintMine }
  >()('POST', '/seo/complaints/mine'),
  trackComplaintQueries: coreRoute<ById & { queries: readonly string[] }, Tracked>()(
    'POST',
    '/seo/complaints/:id/track',
  ),

  listBriefs: coreRoute<Listed, { briefs: SeoPageBrief[] }>()('GET', '/seo/briefs'),
  getBrief: coreRoute<ById & { format: 'markdown' }, { brief: SeoPageBrief; markdown: string }>()(
    'GET',
    '/seo/briefs/:id',
  ),
  createBrief: coreRoute<BriefRequest, { brief: SeoPageBrief }>()('POST', '/seo/briefs'),
  updateBrief: coreRoute<
    ById & { status: 'published'; publishedUrl: string | null },
    { brief: SeoPageBrief }
  >()('PATCH', '/seo/briefs/:id'),
  deleteBrief: coreRoute<ById, Deleted>()('DELETE', '/seo/briefs/:id'),

  listTemplatePresets: coreRoute<{ project: string }, { presets: SeoTemplatePreset[] }>()(
    'GET',
    '/seo/templates/presets',
  ),
  /** `variables` are those that the user typed; of the others the service knows the values. */
  expandTemplate: coreRoute<
    ForProject & { template: string; variables: Readonly<Record<string, readonly string[]>> },
    { rows: ExpandedKeyword[] }
  >()('POST', '/seo/templates/expand'),
  trackTemplateKeywords: coreRoute<ForProject & { keywords: readonly string[] }, Tracked>()(
    'POST',
    '/seo/templates/track',
  ),
  /** The service watches them as a group of their own. */
  trackSeedKeywords: coreRoute<ForProject & { keywords: readonly string[] }, Tracked>()(
    'POST',
    '/seo/keywords/seed/track',
  ),
};

export const seoMailboxRoutes = {
  listMailboxes: coreRoute<object, { mailboxes: SeoMailbox[] }>()('GET', '/seo/settings/mailboxes'),
  saveMailbox: coreRoute<NewMailbox, { mailbox: SeoMailbox }>()('PUT', '/seo/settings/mailboxes'),
  verifyMailbox: coreRoute<ById, { mailbox: SeoMailbox }>()(
    'POST',
    '/seo/settings/mailboxes/:id/verify',
  ),
  deleteMailbox: coreRoute<ById, Deleted>()('DELETE', '/seo/settings/mailboxes/:id'),
};
