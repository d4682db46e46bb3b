/** How long the texts of a store page may be. */

import type { StorePlatform } from './store-platform.ts';

export const ASC_METADATA_LIMITS = {
  title: 30,
  subtitle: 30,
  keywords: 100,
  description: 4000,
  promotional_text: 170,
  whats_new: 4000,
} as const;

export type AscTextField = keyof typeof ASC_METADATA_LIMITS;

/** Stored rows and actions have the names above, what is read from the store and sent there these. */
export const TEXT_MEMBERS = {
  title: 'title',
  subtitle: 'subtitle',
  keywords: 'keywords',
  description: 'description',
  promotional_text: 'promotionalText',
  whats_new: 'whatsNew',
} as const satisfies Record<AscTextField, string>;

/** Those that the co-founder may change; the app's name it may not. */
export const CHANGEABLE_TEXTS = [
  'keywords',
  'description',
  'subtitle',
  'promotional_text',
  'whats_new',
] as const satisfies readonly AscTextField[];

export const PLAY_LISTING_LIMITS = {
  title: 30,
  short_description: 80,
  full_description: 4000,
} as const;

/** App Store Connect counts UTF-16 units, Google Play characters, however many units one takes. */
export const storeTextLength = (platform: StorePlatform, text: string): number =>
  platform === 'google' ? [...text].length : text.length;

/** The texts that an app's page has in each store, under the names that the App Store has for them. */
export const PAGE_TEXT_LIMITS: Readonly<
  Record<StorePlatform, Readonly<Partial<Record<AscTextField, number>>>>
> = {
  apple: ASC_METADATA_LIMITS,
  google: {
    title: PLAY_LISTING_LIMITS.title,
    subtitle: PLAY_LISTING_LIMITS.short_description,
    description: PLAY_LISTING_LIMITS.full_description,
  },
};
