/** What cards, calendar and agenda show of a post. */

import { asArray } from '#common/loose-values.ts';
import { clipText } from '#common/short-text.ts';
import { type SocialPost, socialPostTime } from '#common/social.ts';
import { assetDisplayUrl, isVideo } from '../api/media.ts';
import { extraOf } from '../api/posts.ts';

export function getSocialPostDisplayDate(post: SocialPost): Date {
  const time = new Date(socialPostTime(post));
  return Number.isNaN(time.getTime()) ? new Date(post.created_at) : time;
}

type Cover = { url: string; isVideo: boolean };

/** The first of the post's media; null for a post of words. */
export function getSocialPostCover(post: SocialPost): Cover | null {
  const [asset] = post.media_assets ?? [];
  if (asset) return { url: assetDisplayUrl(asset), isVideo: isVideo(asset) };
  const [url] = asArray(extraOf(post).media_urls);
  return typeof url === 'string'
    ? { url: assetDisplayUrl({ publicUrl: url }), isVideo: /\.(mp4|mov|webm)(\?|$)/i.test(url) }
    : null;
}

const CAPTION_LENGTH = 120;

export const calendarPostCaption = (post: SocialPost): string =>
  clipText(post.content, CAPTION_LENGTH) || 'Untitled post';
