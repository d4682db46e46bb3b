/** Store texts that the owner keeps under "My Apps", a row for each language: drafts, and published ones. */

import type { Database } from '#common/database.ts';
import type { AscTextField } from '#common/store-text-limits.ts';
import { findOwnerApp, loadOwnerApps, type OwnerApp } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';

export type LocalizationFields = Record<AscTextField, string | null>;

export const NO_TEXTS: LocalizationFields = {
  title: null,
  subtitle: null,
  keywords: null,
  promotional_text: null,
  description: null,
  whats_new: null,
};

const FIELDS = 'title, subtitle, keywords, promotional_text, description, whats_new';

/** Null for an app that isn't in the owner's list. */
export const resolveUserAppByAppleId = async (
  ownerEmail: string,
  appAppleId: string,
): Promise<OwnerApp | null> => findOwnerApp(await loadOwnerApps(ownerEmail), appAppleId);

const rowOf = (web: Database, userAppId: string, locale: string) =>
  web
    .from('app_localizations')
    .select(`status, source, ${FIELDS}`)
    .eq('user_app_id', userAppId)
    .eq('locale', locale)
    .maybeSingle();

/** What the language has so far, whatever its state; null for one that has nothing. */
export async function getDraftSource(
  userAppId: string,
  locale: string,
): Promise<LocalizationFields | null> {
  const { data } = await rowOf(getWebSupabase(), userAppId, locale);
  if (!data) return null;
  const { status: _, source: __, ...fields } = data;
  return fields;
}

/** Only what it changes: an empty text is taken away. Null where nobody is writing anything new. */
export async function getDraft(
  userAppId: string,
  locale: string,
): Promise<Partial<LocalizationFields> | null> {
  const { data } = await rowOf(getWebSupabase(), userAppId, locale);
  if (data?.status !== 'draft') return null;
  const { status: _, source: __, ...fields } = data;
  return Object.fromEntries(Object.entries(fields).filter(([, text]) => text !== null));
}

/** Under which the owner has the app here. */
export async function getListedTexts({
  id,
  app_name: title,
}: Pick<OwnerApp, 'id' | 'app_name'>): Promise<Partial<LocalizationFields>> {
  const { data } = await getWebSupabase()
    .from('user_apps')
    .select('subtitle, description')
    .eq('id', id)
    .single();
  return { title, ...data };
}

type LocalizationDraft = {
  userApp: Pick<OwnerApp, 'id' | 'user_id'>;
  locale: string;
  sourceLocale: string;
  /** A text that is null stays as the draft has it. */
  fields: Partial<LocalizationFields>;
};

/** Raises for a draft that the owner is writing: theirs is never overwritten. */
export async function saveLocalizationDraft({
  userApp,
  locale,
  sourceLocale,
  fields,
}: LocalizationDraft): Promise<void> {
  const web = getWebSupabase();
  const { data: stored } = await rowOf(web, userApp.id, locale);
  const given = Object.fromEntries(Object.entries(fields).filter(([, text]) => text));
  const draft = {
    // What the store has would grow old in it, and take the place of newer texts.
    ...(stored?.status !== 'draft' && NO_TEXTS),
    ...given,
    status: 'draft',
    source: 'cofounder',
    source_locale: sourceLocale,
    user_app_id: userApp.id,
    user_id: userApp.user_id,
    locale,
  };
  if (stored?.status === 'draft' && stored.source === 'user') {
    throw new Error(`You have a draft of your own for ${locale}. Publish or delete it first.`);
  }
  await web.from('app_localizations').upsert(draft, { onConflict: 'user_app_id,locale' });
}
