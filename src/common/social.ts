/** The records of posts, accounts and media files, as the core API and the pages exchange them. */

/** A post on one account. */
type SocialDestination = {
  id: string;
  post_id?: string;
  account_id: string;
  platform: string;
  /** `published` once it went out; `unknown` where it may have, as the platform's answer was lost. */
  status?: string;
  platform_post_url?: string | null;
  published_at?: string | null;
  /** Why it didn't go out. */
  error?: string | null;
};

/** What only some platforms or kinds of posts have. */
export type SocialPostExtra = Record<string, unknown>;

export type SocialPost = {
  id: string;
  owner_email: string;
  content: string;
  /** `pending` waits for its hour. */
  status: string;
  scheduled_for: string | null;
  timezone: string | null;
  media_ids: string[] | null;
  /** In the post's order. */
  media_assets?: SocialMediaAsset[];
  extra_data?: SocialPostExtra | null;
  created_at: string;
  updated_at: string;
  social_media_platform_posts: SocialDestination[];
};

/** What becomes of a post when it is saved. */
type SocialPostIntent = 'draft' | 'schedule' | 'publish';

/** What an update leaves out stays as it is. */
export type SocialPostInput = {
  intent: SocialPostIntent;
  content: string;
  account_ids: string[];
  scheduled_for: string | null;
  timezone: string;
  media_ids: string[];
  media_urls: string[];
  /** Merged into the post's `extra_data`. */
  extra: SocialPostExtra;
};

export type SocialAccount = {
  id: string;
  platform: string;
  displayName?: string;
  platformUserId: string;
  isActive: boolean;
  lastError?: string;
  createdAt: string;
  /** Changes whenever the connection is made or renewed. */
  updatedAt: string;
};

export type SocialPlatformAvailability = {
  platform: string;
  comingSoon: boolean;
  configured: boolean;
};

export type SocialMediaAsset = {
  id: string;
  publicUrl: string;
  previewUrl?: string;
  mimeType: string;
  sizeBytes: number;
  createdAt: string;
  /** Null in the library's root. */
  folderId: string | null;
  name: string | null;
};

export type SocialMediaFolder = {
  id: string;
  parentId: string | null;
  name: string;
  createdAt: string;
  updatedAt: string;
  assetCount: number;
  folderCount: number;
};

/** From the top down. */
export type SocialFolderCrumb = { id: string; name: string };

export type PinterestBoard = { id: string; name: string; description?: string | null };

/** Where a post stands in the calendar: when it went out, else when it should, else when it was begun. */
export function socialPostTime(
  post: Pick<SocialPost, 'scheduled_for' | 'created_at' | 'social_media_platform_posts'>,
): string {
  const sent = post.social_media_platform_posts.find(({ published_at }) => published_at);
  return sent?.published_at ?? post.scheduled_for ?? post.created_at;
}

/** Writes posts about one app by itself; the hosted service runs it. */
export type SocialAutomation = {
  id: string;
  name: string;
  status: string;
  platform: string;
  app_name?: string | null;
  app_icon_url?: string | null;
  social_media_accounts?: { display_name: string | null; platform_user_id: string | null } | null;
  draft_mode: boolean;
  next_run_at: string | null;
  last_run_at: string | null;
  last_error: string | null;
  /** The latest post that it made. */
  social_media_posts?: Pick<
    SocialPost,
    'id' | 'content' | 'status' | 'extra_data' | 'created_at'
  > | null;
  owner_email: string;
  timezone: string;
  schedule_crons?: string[] | null;
};

export type NewSocialAutomation = {
  platform: 'pinterest' | 'tiktok';
  user_app_id: string;
  account_id: string;
  name: string;
  schedule_crons: string[];
  timezone: string;
  review_mode: boolean;
  draft_mode: boolean;
  content_config: Record<string, string>;
  style_config: Record<string, string>;
  publish_config: Record<string, unknown>;
};
