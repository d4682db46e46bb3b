/** An app's pages in its store, and how the rows kept here follow them. */

import type { TableRow } from '#common/database.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import type { AscTextField } from '#common/store-text-limits.ts';
import {
  type AppPages,
  type PageTexts,
  pullAppPages,
} from '#integrations/app-store-connect/listing/pages.ts';
import { pullPlayTexts } from '#integrations/google-play/listing-texts.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { type LocalizationFields, NO_TEXTS } from './drafts.ts';

const TEXTS = Object.keys(NO_TEXTS) as AscTextField[];

/** In one language. */
export type StorePage = LocalizationFields & { locale: string };

type AppInStore = Pick<OwnerApp, 'app_id' | 'store_app_id' | 'platform'>;

export async function readStorePages(
  ownerEmail: string,
  app: AppInStore,
): Promise<AppPages<StorePage>> {
  const storeAppId = app.store_app_id ?? app.app_id;
  if (parseStorePlatform(app.platform) === 'google') {
    const texts = await pullPlayTexts(ownerEmail, storeAppId);
    const live = texts.map((one) => ({ ...NO_TEXTS, ...one }));
    return { live, latest: live, nextVersion: null, nextStep: null };
  }
  const { live, latest, ...next } = await pullAppPages(ownerEmail, storeAppId);
  return { live: live.map(pageOf), latest: latest.map(pageOf), ...next };
}

const pageOf = ({ promotionalText, whatsNew, ...others }: PageTexts): StorePage => ({
  ...others,
  promotional_text: promotionalText,
  whats_new: whatsNew,
});

/**
 * A draft stays as it is until the store has what it says, unless its language is among those to replace.
 * Then its row follows the store: first as "waiting" for the next version, and from its release on as
 * "published".
 */
export async function importStorePages(
  ownerEmail: string,
  app: AppInStore & Pick<OwnerApp, 'id' | 'user_id'>,
  { replaced = [] }: { replaced?: readonly string[] } = {},
): Promise<AppPages<StorePage>> {
  const pages = await readStorePages(ownerEmail, app);
  const { live, latest } = pages;
  if (latest.length === 0) return pages;
  const rowsOf = () => getWebSupabase().from('app_localizations');
  const published_at = new Date().toISOString();
  const pageIn = (all: readonly StorePage[], locale: string) =>
    all.find((page) => page.locale === locale);
  const added = [
    ...live.map((page) => ({ ...page, ...PUBLISHED, published_at })),
    ...latest
      .filter(({ locale }) => !pageIn(live, locale))
      .map((page) => ({ ...page, status: 'waiting', source: 'import', published_at: null })),
  ];
  await rowsOf().upsert(
    added.map((row) => ({ ...row, user_app_id: app.id, user_id: app.user_id })),
    { onConflict: 'user_app_id,locale', ignoreDuplicates: true },
  );
  const { data: stored } = await rowsOf().select().eq('user_app_id', app.id);
  for (const row of stored) {
    const shown = pageIn(live, row.locale);
    const coming = pages.nextVersion === null ? undefined : pageIn(latest, row.locale);
    const change = followingStore(row, {
      shown,
      coming,
      isReplaced: replaced.includes(row.locale),
    });
    const isNewlyShown = shown && row.published_at === null;
    if (!change && !isNewlyShown) continue;
    // Whatever somebody has saved since then is left alone.
    await rowsOf()
      .update({ ...(isNewlyShown && { published_at }), ...change })
      .match({ id: row.id, updated_at: row.updated_at });
  }
  return pages;
}

type InStore = {
  shown: StorePage | undefined;
  /** With the next version. */
  coming: StorePage | undefined;
  isReplaced: boolean;
};

const PUBLISHED = { status: 'published', source: 'import' };

/** Null for a row that stays as it is. */
function followingStore(
  row: TableRow<'app_localizations'>,
  { shown, coming, isReplaced }: InStore,
): Partial<StorePage & { status: string; source: string }> | null {
  const isSame = (page: StorePage) => TEXTS.every((field) => (row[field] || null) === page[field]);
  // What a draft doesn't have stays as it is in the store.
  const isIn = (page: StorePage) =>
    TEXTS.every((field) => row[field] === null || (row[field] || null) === page[field]);
  if (row.status === 'published') {
    return shown && !isSame(shown) ? { ...shown, ...PUBLISHED } : null;
  }
  const isWaiting = row.status === 'waiting';
  // It may bring back a live text that the next version replaces.
  if (coming && !isWaiting && !isReplaced && !isIn(coming)) return null;
  if (shown && (isReplaced || isIn(shown))) return { ...shown, ...PUBLISHED };
  if (coming) return isWaiting && isSame(coming) ? null : { ...coming, status: 'waiting' };
  if (!isWaiting) return null;
  // Its version was taken back.
  const lost = TEXTS.map((field) => [field, row[field] === shown?.[field] ? null : row[field]]);
  return { ...Object.fromEntries(lost), status: 'draft' };
}
