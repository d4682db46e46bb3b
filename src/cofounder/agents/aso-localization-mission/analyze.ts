/** Which languages of a mission the app's page doesn't have yet, and from which texts they are made. */

import { trimmedText } from '#common/loose-values.ts';
import type { Mission } from '#common/missions.ts';
import { findByLocale } from '#integrations/app-store-connect/listing/localizations.ts';
import {
  type LocalizationFields,
  resolveUserAppByAppleId,
} from '#integrations/growth/localization/drafts.ts';
import {
  type LocalizationMissionPlan,
  planLocalizationMission,
  sanitizeTargetLocales,
} from '#integrations/growth/localization/mission-planner.ts';
import { readStorePages } from '#integrations/growth/localization/store-pages.ts';
import { translationSource } from '#integrations/growth/localization/translation-source.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';

export type Plan = {
  pending: string[];
  /** In the App Store, or in the version that comes next. */
  alreadyLive: string[];
  sourceLocale: string;
  source: Partial<LocalizationFields>;
  /** Of a mission that named no languages itself. */
  found?: Pick<LocalizationMissionPlan, 'targetLocales' | 'rationale'>;
};

export async function analyze({ ownerEmail, appId, params }: Mission): Promise<Plan> {
  const { storeAppId } = await resolveAppListing(ownerEmail, appId);
  const { latest: pages, nextVersion } = await readStorePages(ownerEmail, {
    app_id: storeAppId,
    store_app_id: null,
    platform: 'apple',
  });
  // The languages go into the next version, and what the store says is new tells of the last one.
  const latest = nextVersion ? pages : pages.map((page) => ({ ...page, whats_new: null }));
  const given = sanitizeTargetLocales(params.targetLocales);
  const found = given.length === 0 ? await findTargets(ownerEmail, appId) : undefined;
  const targets = found?.targetLocales ?? given;
  const sourceLocale = trimmedText(params.sourceLocale) ?? 'en-US';
  const app = await resolveUserAppByAppleId(ownerEmail, appId);
  const source = await translationSource(app, sourceLocale, latest);
  if (!source) {
    throw new Error(
      `No source metadata found for ${sourceLocale} — add base copy (draft or ASC listing) first.`,
    );
  }
  // One that was cut off has only a part of its texts.
  const isThere = (locale: string) => {
    const page = findByLocale(latest, locale, (one) => one.locale);
    return Boolean(page?.title && page.description);
  };
  return {
    pending: targets.filter((locale) => !isThere(locale)),
    alreadyLive: targets.filter(isThere),
    sourceLocale,
    source,
    ...(found && { found }),
  };
}

async function findTargets(ownerEmail: string, appId: string): Promise<Plan['found']> {
  const plan = await planLocalizationMission(ownerEmail, appId);
  if (!plan) throw new Error('No target locales given and no localization opportunity found.');
  const { targetLocales, rationale } = plan;
  return { targetLocales, rationale };
}
