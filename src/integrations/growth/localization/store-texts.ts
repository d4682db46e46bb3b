/** Sends what the owner drafted for a language to the app's store. */

import { camelCased } from '#common/camel-cased.ts';
import { ServiceError } from '#common/service-error.ts';
import { parseStorePlatform, platformLabel, type StorePlatform } from '#common/store-platform.ts';
import {
  findLocalizationLimitViolations,
  formatViolationFeedback,
} from '#common/store-text-check.ts';
import { type AscTextField, PAGE_TEXT_LIMITS } from '#common/store-text-limits.ts';
import { publishAscLocalization } from '#integrations/app-store-connect/listing/changes.ts';
import { findByLocale } from '#integrations/app-store-connect/listing/localizations.ts';
import { publishPlayTexts } from '#integrations/google-play/listing-texts.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { getDraft } from './drafts.ts';
import { readStorePages } from './store-pages.ts';

/** What a page may be without. */
const DISPENSABLE: Readonly<Record<StorePlatform, readonly AscTextField[]>> = {
  apple: ['subtitle', 'promotional_text'],
  google: [],
};

/** Raises what the owner or the store has against it. A text that is sent stays a draft until the store shows it. */
export async function publishStoreTexts(
  ownerEmail: string,
  app: OwnerApp,
  locale: string,
): Promise<{ detail?: string }> {
  const platform = parseStorePlatform(app.platform);
  const store = platformLabel(platform);
  const refused = (code: string, message: string, status = 400) =>
    new ServiceError(store, status, code, message, { kind: 'rejected' });
  const draft = await getDraft(app.id, locale);
  if (!draft) throw refused('NOT_FOUND', `There is no draft for "${locale}".`);
  const limits = PAGE_TEXT_LIMITS[platform];
  const tooLong = findLocalizationLimitViolations(draft, platform);
  if (tooLong.length > 0) throw refused('TEXT_TOO_LONG', formatViolationFeedback(tooLong));

  const pages = await readStorePages(ownerEmail, app);
  const live = findByLocale(pages.live, locale, (one) => one.locale);
  const latest = findByLocale(pages.latest, locale, (one) => one.locale);
  const changed = Object.fromEntries(
    (Object.keys(limits) as AscTextField[]).flatMap((field) => {
      const text = draft[field] ?? latest?.[field] ?? '';
      return text === (latest?.[field] ?? '') ? [] : [[field, text]];
    }),
  ) as Partial<Record<AscTextField, string>>;
  const missing = (Object.keys(changed) as AscTextField[]).filter(
    (field) => !changed[field]?.trim() && !DISPENSABLE[platform].includes(field),
  );
  if (missing.length > 0) {
    const nameOf = (field: AscTextField) =>
      platform === 'google' && field === 'subtitle'
        ? 'short description'
        : field.replaceAll('_', ' ');
    const names = missing.map(nameOf).join(', ');
    throw refused('TEXT_MISSING', `${store} asks for more in each language: ${names}.`);
  }
  if (Object.keys(changed).length === 0) {
    const place = pages.nextVersion
      ? `Version ${pages.nextVersion} has`
      : `${platform === 'apple' ? 'The ' : ''}${store} shows`;
    throw refused('NOTHING_TO_SEND', `${place} these texts already.`);
  }
  const storeAppId = app.store_app_id ?? app.app_id;
  if (platform === 'google') {
    const language = live?.locale ?? locale;
    const isNew = !live;
    return { detail: await publishPlayTexts(ownerEmail, storeAppId, language, changed, { isNew }) };
  }
  return publishAscLocalization(ownerEmail, storeAppId, locale, camelCased(changed), {
    ensureEditableVersion: true,
  });
}
