/** From which texts an app's page is translated into further languages. */

import { findByLocale } from '#integrations/app-store-connect/listing/localizations.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { getDraft, getListedTexts, type LocalizationFields } from './drafts.ts';
import { hasSourceContent } from './metadata-translation.ts';
import type { StorePage } from './store-pages.ts';

/** What the owner is writing, over what the store gets or has; else what is known of the app here. */
export async function translationSource(
  app: OwnerApp | null,
  locale: string,
  latest: readonly StorePage[],
): Promise<Partial<LocalizationFields> | null> {
  const { locale: _, ...page } = findByLocale(latest, locale, (one) => one.locale) ?? {};
  const draft = app && (await getDraft(app.id, locale));
  const source = { ...page, ...draft };
  if (hasSourceContent(source)) return source;
  const listed = app && (await getListedTexts(app));
  return listed && hasSourceContent(listed) ? listed : null;
}
