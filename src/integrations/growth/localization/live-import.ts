/** Keeps what a store shows of an app beside the owner's drafts. */

import { parseStorePlatform } from '#common/store-platform.ts';
import type { AscTextField } from '#common/store-text-limits.ts';
import { pullAscLocalizations } from '#integrations/app-store-connect/listing/live-texts.ts';
import { pullPlayTexts } from '#integrations/google-play/listing-texts.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';
import type { LocalizationFields } from './drafts.ts';

const NOTHING: LocalizationFields = {
  title: null,
  subtitle: null,
  keywords: null,
  promotional_text: null,
  description: null,
  whats_new: null,
};
const TEXTS = Object.keys(NOTHING) as AscTextField[];

/** What the store shows in a language. */
export type LivePage = LocalizationFields & { locale: string };

type AppInStore = Pick<OwnerApp, 'id' | 'user_id' | 'app_id' | 'store_app_id' | 'platform'>;

export async function readLiveTexts(ownerEmail: string, app: AppInStore): Promise<LivePage[]> {
  const storeAppId = app.store_app_id ?? app.app_id;
  if (parseStorePlatform(app.platform) === 'google') {
    const texts = await pullPlayTexts(ownerEmail, storeAppId);
    return texts.map((one) => ({ ...NOTHING, ...one }));
  }
  const texts = await pullAscLocalizations(ownerEmail, storeAppId);
  return texts.map(({ promotionalText, whatsNew, ...others }) => ({
    ...others,
    promotional_text: promotionalText,
    whats_new: whatsNew,
  }));
}

/**
 * Answers all live texts. A draft stays in their place until the store shows what it says, unless its
 * language is among those to replace.
 */
export async function importLiveTexts(
  ownerEmail: string,
  app: AppInStore,
  { replaced = [] }: { replaced?: readonly string[] } = {},
): Promise<LivePage[]> {
  const rows = await readLiveTexts(ownerEmail, app);
  if (rows.length === 0) return rows;
  const rowsOf = () => getWebSupabase().from('app_localizations');
  const published_at = new Date().toISOString();
  const state = { status: 'published', source: 'import', published_at };
  await rowsOf().upsert(
    rows.map((row) => ({ ...row, ...state, user_app_id: app.id, user_id: app.user_id })),
    { onConflict: 'user_app_id,locale', ignoreDuplicates: true },
  );
  const { data: stored } = await rowsOf().select().eq('user_app_id', app.id);
  for (const row of rows) {
    const known = stored.find(({ locale }) => locale === row.locale);
    if (!known) continue;
    const isDraft = known.status !== 'published';
    // What a draft leaves blank stays as it is in the store.
    const isSame = TEXTS.every((field) =>
      known[field] ? known[field] === row[field] : isDraft || !row[field],
    );
    // Whatever somebody has saved since then is left alone.
    const { id, updated_at } = known;
    const isReplaced = isDraft && replaced.includes(row.locale);
    if (isDraft !== isSame && !isReplaced) continue;
    await rowsOf()
      .update({ ...row, ...state })
      .match({ id, updated_at });
  }
  const started = { user_app_id: app.id, status: 'draft' };
  await rowsOf()
    .update({ published_at })
    .match(started)
    .is('published_at', null)
    .in(
      'locale',
      rows.map(({ locale }) => locale),
    );
  return rows;
}
