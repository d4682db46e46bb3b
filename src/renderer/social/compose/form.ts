/** What the compose page holds, what it refuses and what it sends. */

import { trimmedText } from '#common/loose-values.ts';
import type { SocialMediaAsset, SocialPost, SocialPostInput } from '#common/social.ts';
import { ownTimeZone } from '#common/time-zones.ts';
import { HOUR_MS } from '#common/times.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { isVideo } from '../api/media.ts';
import { extraOf } from '../api/posts.ts';
import { localMinute } from '../navigation/paths.ts';
import { isSlideshow } from '../slideshow/slides.ts';
import { extraFromUserApp } from './linked-app.ts';
import { TWITTER_LIMIT, tweetLength } from './media-rules.ts';

export type ComposeForm = {
  content: string;
  /** In the order of choosing. */
  selectedAccountIds: readonly string[];
  mediaAssets: readonly SocialMediaAsset[];
  subreddit: string;
  redditTitle: string;
  pinterestBoard: string;
  pinterestLink: string;
  /** The row id of the app that the post promotes. */
  linkedAppId: string | null;
  timing: 'now' | 'schedule';
  /** A local time to the minute. */
  scheduledFor: string;
};

export const EMPTY_FORM: ComposeForm = {
  content: '',
  selectedAccountIds: [],
  mediaAssets: [],
  subreddit: '',
  redditTitle: '',
  pinterestBoard: '',
  pinterestLink: '',
  linkedAppId: null,
  timing: 'now',
  scheduledFor: '',
};

export function formFromPost(post: SocialPost): ComposeForm {
  const extra = extraOf(post);
  const text = (value: unknown) => (typeof value === 'string' ? value : '');
  const time = new Date(post.scheduled_for ?? Number.NaN);
  const isPlanned = !Number.isNaN(time.getTime());
  return {
    content: post.content,
    selectedAccountIds: post.social_media_platform_posts
      .map(({ account_id }) => account_id)
      .filter(Boolean),
    mediaAssets: post.media_assets ?? [],
    subreddit: text(extra.subreddit),
    redditTitle: text(extra.title),
    pinterestBoard: text(extra.boardId) || text(extra.board),
    pinterestLink: text(extra.link),
    linkedAppId: text(extra.user_app_id) || text(extra.userAppId) || null,
    timing: isPlanned ? 'schedule' : 'now',
    scheduledFor: isPlanned ? localMinute(time) : '',
  };
}

/** Nine in the morning, or the next full hour when that has passed. */
export function scheduleDefaultForDay(day: string, now = new Date()): string {
  const morning = new Date(`${day}T09:00`);
  if (morning > now) return localMinute(morning);
  const next = new Date(now.getTime() + HOUR_MS);
  next.setMinutes(0, 0, 0);
  return localMinute(next);
}

/** Needs that follow from where the post goes. */
export function needsOf(platforms: readonly string[]) {
  const goesTo = (...some: string[]) => some.some((platform) => platforms.includes(platform));
  return {
    media: goesTo('instagram', 'tiktok', 'pinterest'),
    subreddit: goesTo('reddit'),
    pinterestBoard: goesTo('pinterest'),
    isOnTikTok: goesTo('tiktok'),
    isOnX: goesTo('twitter'),
  };
}

export type Submit = {
  form: ComposeForm;
  /** Of the selected accounts. */
  platforms: readonly string[];
  /** A draft may lack all that only publishing needs. */
  intent: 'publish' | 'draft';
  defaultBoardId: string | undefined;
};

/** The first thing that keeps the post from being saved. */
export function refusalOf({ form, platforms, intent, defaultBoardId }: Submit): string | null {
  const needs = needsOf(platforms);
  const videos = form.mediaAssets.filter(isVideo).length;
  const isMixed = videos > 0 && videos < form.mediaAssets.length;
  if (!form.content.trim()) return 'Write post content first.';
  if (intent === 'draft') return null;
  if (form.selectedAccountIds.length === 0) return 'Select at least one account.';
  if (needs.media && form.mediaAssets.length === 0) {
    return 'Instagram, TikTok, and Pinterest need at least one image or video.';
  }
  if (needs.isOnTikTok && isMixed) {
    return "TikTok doesn't accept mixed image and video in one post.";
  }
  if (needs.isOnX && tweetLength(form.content.trim()) > TWITTER_LIMIT) {
    return `X posts must be ${TWITTER_LIMIT} characters or fewer.`;
  }
  if (needs.subreddit && !form.subreddit.trim()) return 'Reddit posts require a subreddit.';
  if (needs.pinterestBoard && !form.pinterestBoard.trim() && !defaultBoardId) {
    return 'Pinterest posts require a board.';
  }
  if (form.timing === 'schedule' && !form.scheduledFor) {
    return 'Pick a date and time, or switch to Publish now.';
  }
  return null;
}

const APP_MEMBERS = ['user_app_id', 'store_app_id', 'app_id', 'app_name', 'app_icon_url'];
const FORM_MEMBERS = ['subreddit', 'title', 'boardId', 'link'];

/** `post` is what the form began with. */
export function payloadOf(
  { form, platforms, defaultBoardId }: Submit,
  linkedApp: UserApp | undefined,
  post?: SocialPost,
): Partial<SocialPostInput> & Pick<SocialPostInput, 'scheduled_for'> {
  const needs = needsOf(platforms);
  const title = trimmedText(form.redditTitle);
  const link = trimmedText(form.pinterestLink);
  const board = trimmedText(form.pinterestBoard) ?? defaultBoardId;
  const before = post ? extraOf(post) : {};
  // The owner's apps may not have been read: the post keeps the one that it promotes.
  const isAppKept = form.linkedAppId !== null && !linkedApp;
  const dropped = [...FORM_MEMBERS, ...(isAppKept ? [] : APP_MEMBERS)]
    .filter((name) => name in before)
    .map((name) => [name, null]);
  return {
    content: form.content.trim(),
    account_ids: [...form.selectedAccountIds],
    scheduled_for:
      form.timing === 'schedule' && form.scheduledFor
        ? new Date(form.scheduledFor).toISOString()
        : null,
    timezone: ownTimeZone(),
    // A slideshow's pictures change together with their texts, in the slide editor.
    ...(!(post && isSlideshow(post)) && {
      media_ids: form.mediaAssets.map(({ id }) => id),
      media_urls: form.mediaAssets.map(({ publicUrl }) => publicUrl),
    }),
    extra: {
      ...Object.fromEntries(dropped),
      ...(needs.subreddit && { subreddit: form.subreddit.replace(/^r\//i, '').trim() }),
      ...(needs.subreddit && title && { title }),
      ...(needs.pinterestBoard && board && { boardId: board }),
      ...(needs.pinterestBoard && link && { link }),
      ...(linkedApp && extraFromUserApp(linkedApp)),
    },
  };
}
