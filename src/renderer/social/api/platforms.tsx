/** What each platform is called, looks like and is good for. */

import type { ComponentType } from 'react';
import {
  SOCIAL_PLATFORM_IDS,
  type SocialPlatformId,
  socialPlatformName,
} from '#common/social-platforms.ts';
import {
  Instagram,
  LinkedIn,
  Pinterest,
  Reddit,
  TikTok,
  XMark,
} from '#renderer/ui/brand-marks.tsx';

export type SocialPlatform = {
  id: SocialPlatformId;
  name: string;
  /** One line for the hub. */
  blurb: string;
  features: readonly string[];
};

const ABOUT: Readonly<Record<SocialPlatformId, Pick<SocialPlatform, 'blurb' | 'features'>>> = {
  twitter: {
    blurb: 'Short posts with pictures or a video.',
    features: [
      'Publish posts of up to 280 characters',
      'Attach up to four pictures, a GIF or a video',
      'Plan posts for a day and time',
    ],
  },
  linkedin: {
    blurb: 'News for colleagues, partners and press.',
    features: [
      'Publish in your own name',
      'Attach up to 20 pictures or a video',
      'Plan posts for a day and time',
    ],
  },
  instagram: {
    blurb: 'Pictures, carousels and reels.',
    features: ['Publish pictures and carousels', 'Publish videos as reels'],
  },
  tiktok: {
    blurb: 'Videos and photo slideshows.',
    features: ['Publish videos', 'Turn pictures into slideshows with texts'],
  },
  pinterest: {
    blurb: 'Pins that lead to your store page.',
    features: ['Pin pictures and videos to your boards', 'Lead from each pin to a link'],
  },
  reddit: {
    blurb: 'Posts in the communities of your users.',
    features: ['Publish to a subreddit', 'Give each post a title of its own'],
  },
};

export const SOCIAL_PLATFORMS: readonly SocialPlatform[] = SOCIAL_PLATFORM_IDS.map((id) => ({
  id,
  name: socialPlatformName(id),
  ...ABOUT[id],
}));

const MARKS: Readonly<Record<string, ComponentType<{ className?: string }>>> = {
  twitter: XMark,
  linkedin: LinkedIn,
  instagram: Instagram,
  tiktok: TikTok,
  pinterest: Pinterest,
  reddit: Reddit,
};

/** Nothing for a platform that nobody here knows. */
export function SocialPlatformIcon({
  platform,
  className = 'size-4',
}: {
  platform: string;
  className?: string;
}) {
  const Mark = MARKS[platform];
  return Mark ? <Mark className={`shrink-0 ${className}`} /> : null;
}
