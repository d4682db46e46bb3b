/** Which texts and media the platforms take. */

import { graphemesOf } from '#common/letters.ts';
import type { SocialMediaAsset } from '#common/social.ts';
import { socialPlatformName } from '#common/social-platforms.ts';

export const TWITTER_LIMIT = 280;

/** However long it is, X shortens it. */
const LINK_LENGTH = 23;

const LINK = /https?:\/\/\S+/g;

/** Emoji, and letters of scripts in which one says more than a Latin one. */
const COUNTED_TWICE = /^[\u1100-\u1FFF\u200E\u200F\u2020-\u2031\u2038-\uFFFF]/;

export function tweetLength(text: string): number {
  const links = text.match(LINK)?.length ?? 0;
  const rest = graphemesOf(text.replace(LINK, '').normalize('NFC'));
  return rest.reduce(
    (sum, letter) => sum + (COUNTED_TWICE.test(letter) ? 2 : 1),
    links * LINK_LENGTH,
  );
}

const MB = 2 ** 20;

type MediaRules = {
  label: string;
  imageMimes: readonly string[];
  videoMimes: readonly string[];
  /** A GIF must stand alone. */
  gifIsSolo: boolean;
  maxImages: number;
  maxImageBytes: number;
  maxGifBytes: number;
  maxVideoBytes: number;
};

const RULES: Readonly<Record<string, MediaRules>> = {
  twitter: {
    label: socialPlatformName('twitter'),
    imageMimes: ['image/jpeg', 'image/png', 'image/webp', 'image/gif'],
    videoMimes: ['video/mp4', 'video/quicktime'],
    gifIsSolo: true,
    maxImages: 4,
    maxImageBytes: 5 * MB,
    maxGifBytes: 15 * MB,
    maxVideoBytes: 512 * MB,
  },
  linkedin: {
    label: socialPlatformName('linkedin'),
    imageMimes: ['image/jpeg', 'image/png', 'image/gif'],
    videoMimes: ['video/mp4'],
    gifIsSolo: false,
    maxImages: 20,
    maxImageBytes: 5 * MB,
    maxGifBytes: 5 * MB,
    maxVideoBytes: 500 * MB,
  },
};

type Media = Pick<SocialMediaAsset, 'mimeType' | 'sizeBytes'>;

const GIF = 'image/gif';

const normalize = (type: string) => type.toLowerCase().replace('image/jpg', 'image/jpeg');

const SHORT_NAMES: Readonly<Record<string, string>> = { quicktime: 'MOV' };

function shortName(type: string): string {
  const name = type.split('/')[1] ?? type;
  return SHORT_NAMES[name] ?? name.toUpperCase();
}

/** The first reason for which the platform won't take them. */
function check(rules: MediaRules, media: readonly Media[]): string | null {
  const { label, imageMimes, videoMimes, maxImages } = rules;
  const types = media.map(({ mimeType }) => normalize(mimeType));
  const images = types.filter((type) => imageMimes.includes(type));
  const videos = types.filter((type) => videoMimes.includes(type));
  const unknown = types.find((type) => !images.includes(type) && !videos.includes(type));
  if (unknown !== undefined) return `${label} doesn't support ${shortName(unknown)} files.`;
  if (videos.length > 0 && images.length > 0) {
    return `${label} takes images or one video, not both.`;
  }
  if (videos.length > 1) return `${label} takes only one video per post.`;
  if (rules.gifIsSolo && images.includes(GIF) && images.length > 1) {
    return `${label} takes a GIF on its own, not with other images.`;
  }
  if (images.length > maxImages) return `${label} takes up to ${maxImages} images.`;
  const limitOf = (type = '') =>
    videoMimes.includes(type)
      ? rules.maxVideoBytes
      : type === GIF
        ? rules.maxGifBytes
        : rules.maxImageBytes;
  const at = media.findIndex(({ sizeBytes }, index) => (sizeBytes || 0) > limitOf(types[index]));
  return at < 0 ? null : `${label} takes files up to ${Math.round(limitOf(types[at]) / MB)} MB.`;
}

/** They don't keep anybody from saving. */
export function mediaSupportWarnings(
  platforms: readonly string[],
  media: readonly Media[],
): { platform: string; message: string }[] {
  if (media.length === 0) return [];
  return [...new Set(platforms)].flatMap((platform) => {
    const rules = RULES[platform];
    const message = rules && check(rules, media);
    return message ? [{ platform, message }] : [];
  });
}
