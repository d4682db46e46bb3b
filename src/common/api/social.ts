/** The owner's posts, the files that they use, and the accounts on which they appear. */

import type {
  NewSocialAutomation,
  PinterestBoard,
  SocialAccount,
  SocialAutomation,
  SocialFolderCrumb,
  SocialMediaAsset,
  SocialMediaFolder,
  SocialPlatformAvailability,
  SocialPost,
  SocialPostExtra,
  SocialPostInput,
} from '../social.ts';
import type { OwnKeyPlatform, SocialCredentials } from '../social-credentials.ts';
import { coreRoute, type Page } from './route.ts';

type ById = { id: string };
type PageOf = { page: number; limit: number };

export const socialPostRoutes = {
  /**
   * The newest first; those of some days, all at once, where both ends are given. `status` names one or, with
   * commas, several; `search` is a part of the text.
   */
  listPosts: coreRoute<
    (PageOf & { status?: string; search?: string }) | { from: string; to: string },
    Page<SocialPost>
  >()('GET', '/social/posts'),
  getPost: coreRoute<ById, SocialPost>()('GET', '/social/posts/:id'),
  /**
   * Whoever asks gives the post its id, and keeps it for another try: when only the answer was lost, the
   * post isn't written, or sent, a second time.
   */
  createPost: coreRoute<Partial<SocialPostInput> & { id?: string }, SocialPost>()(
    'POST',
    '/social/posts',
  ),
  /** What is left out stays as it is. */
  updatePost: coreRoute<ById & Partial<SocialPostInput>, SocialPost>()(
    'PATCH',
    '/social/posts/:id',
  ),
  updatePostMedia: coreRoute<
    ById & { media_ids?: readonly string[]; extra: SocialPostExtra },
    SocialPost
  >()('PATCH', '/social/posts/:id/media'),
  /**
   * Goes to all accounts that surely lack it. One that may have it gets it again only when it is named,
   * and then alone.
   */
  publishPost: coreRoute<ById & { account_ids?: readonly string[] }, SocialPost>()(
    'POST',
    '/social/posts/:id/publish',
  ),
  /** The owner has looked: where nobody knew whether it went out, it stands. */
  confirmPost: coreRoute<ById & { account_id: string }, SocialPost>()(
    'POST',
    '/social/posts/:id/confirm',
  ),
  deletePost: coreRoute<ById, null>()('DELETE', '/social/posts/:id'),
};

/** Files are uploaded by the page itself: the bridge carries none. */
export const socialMediaRoutes = {
  /**
   * `type` is "image" or "video"; a folder's id, or "root" for what lies in none; `search` is a part of the
   * name.
   */
  listMedia: coreRoute<
    PageOf & { type?: string; folderId?: string; search?: string },
    Page<SocialMediaAsset>
  >()('GET', '/social/media'),
  updateMedia: coreRoute<ById & { name?: string; folderId?: string | null }, SocialMediaAsset>()(
    'PATCH',
    '/social/media/:id',
  ),
  deleteMedia: coreRoute<ById, null>()('DELETE', '/social/media/:id'),
  listFolders: coreRoute<
    { parentId: string },
    { folders: SocialMediaFolder[]; breadcrumbs: SocialFolderCrumb[] }
  >()('GET', '/social/folders'),
  createFolder: coreRoute<{ name: string; parentId: string | null }, { id: string }[]>()(
    'POST',
    '/social/folders',
  ),
  updateFolder: coreRoute<ById & { name?: string; parentId?: string | null }, null>()(
    'PATCH',
    '/social/folders/:id',
  ),
  /** What lies in it moves up. */
  deleteFolder: coreRoute<ById, null>()('DELETE', '/social/folders/:id'),
};

/** The hosted service alone writes and illustrates posts by itself; elsewhere the list is empty. */
export const socialAutomationListRoute = {
  listAutomations: coreRoute<object, SocialAutomation[]>()('GET', '/social/automations'),
};

export const socialAutomationRoutes = {
  ...socialAutomationListRoute,
  /** The page gives it its id, and keeps that for another try: a lost answer makes no second one. */
  createAutomation: coreRoute<NewSocialAutomation & ById, SocialAutomation>()(
    'POST',
    '/social/automations',
  ),
  updateAutomation: coreRoute<ById & { status: 'active' | 'paused' }, SocialAutomation>()(
    'PATCH',
    '/social/automations/:id',
  ),
  deleteAutomation: coreRoute<ById, null>()('DELETE', '/social/automations/:id'),
  /** Nothing more begins when it has run since `last_run_at`: the answer to an earlier try was lost. */
  generatePost: coreRoute<Pick<SocialAutomation, 'id' | 'last_run_at'>, null>()(
    'POST',
    '/social/automations/:id/generate',
  ),
};

type OwnKeys = {
  [Platform in OwnKeyPlatform]: { platform: Platform; credentials: SocialCredentials[Platform] };
}[OwnKeyPlatform];

export const socialAccountRoutes = {
  listPlatforms: coreRoute<object, { platforms: SocialPlatformAvailability[] }>()(
    'GET',
    '/connect/social/platforms',
  ),
  listAccounts: coreRoute<object, SocialAccount[]>()('GET', '/connect/social/accounts'),
  /** With keys that the owner made there. */
  connectAccount: coreRoute<OwnKeys, SocialAccount>()('POST', '/connect/social/accounts'),
  disconnectAccount: coreRoute<ById, null>()('DELETE', '/connect/social/accounts/:id'),
};

/** What the hosted service does for accounts besides. */
export const socialSignInRoutes = {
  startSignIn: coreRoute<{ platform: string }, { connected?: boolean; authorizeUrl?: string }>()(
    'POST',
    '/connect/social/:platform/start',
  ),
  listBoards: coreRoute<ById, { boards: PinterestBoard[] }>()(
    'GET',
    '/connect/social/accounts/:id/pinterest/boards',
  ),
  createBoard: coreRoute<ById & { name: string; description: string }, PinterestBoard>()(
    'POST',
    '/connect/social/accounts/:id/pinterest/boards',
  ),
};
