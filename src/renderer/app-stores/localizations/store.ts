/** An app's store texts, a row for each language, as pages read and write them. */

import type { TableRow } from '#common/database.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { type AscTextField, PAGE_TEXT_LIMITS } from '#common/store-text-limits.ts';
import { supabase } from '#renderer/data/session.ts';

export type AppLocalization = TableRow<'app_localizations'>;
export type LocalizationTexts = Partial<Record<AscTextField, string | null>>;

/** Where the owner's texts of a store are kept. */
export const STORE_ACCOUNTS: Readonly<Record<StorePlatform, string>> = {
  apple: 'App Store Connect',
  google: 'Google Play',
};

export type LocalizationFieldDef = {
  name: AscTextField;
  label: string;
  limit: number;
  rows: number;
  /** No store page shows it. */
  privateOnStore: boolean;
};

const FIELDS: readonly (readonly [name: AscTextField, label: string, rows: number])[] = [
  ['title', 'App name', 1],
  ['subtitle', 'Subtitle', 1],
  ['keywords', 'Keywords', 1],
  ['promotional_text', 'Promotional text', 3],
  ['description', 'Description', 10],
  ['whats_new', "What's new", 4],
];

/** Those that the store has. */
export const localizationFields = (platform: StorePlatform): LocalizationFieldDef[] =>
  FIELDS.flatMap(([name, label, rows]) => {
    const limit = PAGE_TEXT_LIMITS[platform][name];
    const isPlaySubtitle = platform === 'google' && name === 'subtitle';
    const shown = isPlaySubtitle ? 'Short description' : label;
    return limit ? { name, label: shown, limit, rows, privateOnStore: name === 'keywords' } : [];
  });

/** Of one language, as a change replaces them. */
export type StorePage = LocalizationTexts & {
  locale: string;
  /** The App Store shows them from its next version on. */
  isWaiting: boolean;
};

type State = Pick<AppLocalization, 'status' | 'published_at'>;

export const isLive = ({ status, published_at }: State): boolean =>
  status === 'published' || published_at !== null;

export const hasDraft = ({ status }: State): boolean => status === 'draft';

/** What the store has, under what a draft changes. */
export const withDraft = (
  page: LocalizationTexts | null,
  row: AppLocalization | undefined,
): LocalizationTexts => {
  if (!row || !hasDraft(row)) return page ?? row ?? {};
  return Object.fromEntries(FIELDS.map(([name]) => [name, row[name] ?? page?.[name] ?? null]));
};

/** Only what no store has got yet. */
export const canDelete = (row: State): boolean => hasDraft(row) && !isLive(row);

export async function listLocalizations(userAppId: string): Promise<AppLocalization[]> {
  const { data } = await supabase
    .from('app_localizations')
    .select()
    .eq('user_app_id', userAppId)
    .order('locale');
  return data;
}

/** What isn't given stays as it is stored. */
export async function upsertLocalization(
  userAppId: string,
  userId: string,
  locale: string,
  texts: LocalizationTexts,
): Promise<AppLocalization> {
  const draft = {
    user_app_id: userAppId,
    user_id: userId,
    locale,
    status: 'draft',
    source: 'user',
  };
  const { data } = await supabase
    .from('app_localizations')
    .upsert({ ...texts, ...draft }, { onConflict: 'user_app_id,locale' })
    .select()
    .single();
  return data;
}

/** Leaves one that the store has got in the meantime. */
export async function deleteLocalization(id: string): Promise<void> {
  await supabase
    .from('app_localizations')
    .delete()
    .match({ id, status: 'draft' })
    .is('published_at', null);
}
