/** An app's texts in its store, language by language: taken over from there, and sent there. */

import { coreRoute } from './route.ts';

export type SentTexts = {
  locale: string;
  title: string | null;
  subtitle: string | null;
  description: string | null;
  keywords: string | null;
  promotionalText: string | null;
  whatsNew: string | null;
};

export type StoreTexts = {
  /** What the store shows. */
  localizations: SentTexts[];
  /** With what waits for the next version; left out where nothing does. */
  latest?: SentTexts[];
  nextVersion?: string | null;
  /** What keeps that version from the store: ends a sentence that names it. */
  nextStep?: string | null;
};

export const storeTextRoutes = {
  pullTexts: coreRoute<{ userAppId: string; locales?: readonly string[] }, StoreTexts>()(
    'POST',
    '/connect/localizations/pull',
  ),
  /** `detail` is what the owner should know of it. */
  publishTexts: coreRoute<{ userAppId: string; locale: string }, { detail?: string }>()(
    'POST',
    '/connect/localizations/publish',
  ),
};
