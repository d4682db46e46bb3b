/** The platforms on which posts appear, in the order in which they are shown. */

const SOCIAL_PLATFORM_NAMES = {
  twitter: 'X',
  linkedin: 'LinkedIn',
  instagram: 'Instagram',
  tiktok: 'TikTok',
  pinterest: 'Pinterest',
  reddit: 'Reddit',
} as const;

export type SocialPlatformId = keyof typeof SOCIAL_PLATFORM_NAMES;

export const SOCIAL_PLATFORM_IDS = Object.keys(SOCIAL_PLATFORM_NAMES) as SocialPlatformId[];

export const socialPlatformName = (platform: string): string =>
  Object.hasOwn(SOCIAL_PLATFORM_NAMES, platform)
    ? SOCIAL_PLATFORM_NAMES[platform as SocialPlatformId]
    : platform;
