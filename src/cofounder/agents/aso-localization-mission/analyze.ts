/** Which languages of a mission the App Store doesn't show yet, and from which texts they are made. */

import { trimmedText } from '#common/loose-values.ts';
import type { Mission } from '#common/missions.ts';
import {
  type LiveTexts,
  pullAscLocalizations,
} from '#integrations/app-store-connect/listing/live-texts.ts';
import { findByLocale } from '#integrations/app-store-connect/listing/localizations.ts';
import {
  getDraftSource,
  getListedTexts,
  type LocalizationFields,
  resolveUserAppByAppleId,
} from '#integrations/growth/localization/drafts.ts';
import { hasSourceContent } from '#integrations/growth/localization/metadata-translation.ts';
import {
  type LocalizationMissionPlan,
  planLocalizationMission,
  sanitizeTargetLocales,
} from '#integrations/growth/localization/mission-planner.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';

export type Plan = {
  pending: string[];
  alreadyLive: string[];
  sourceLocale: string;
  source: Partial<LocalizationFields>;
  /** Of a mission that named no languages itself. */
  found?: Pick<LocalizationMissionPlan, 'targetLocales' | 'rationale'>;
};

export async function analyze({ ownerEmail, appId, params }: Mission): Promise<Plan> {
  const { storeAppId } = await resolveAppListing(ownerEmail, appId);
  const live = await pullAscLocalizations(ownerEmail, storeAppId);
  const given = sanitizeTargetLocales(params.targetLocales);
  const found = given.length === 0 ? await findTargets(ownerEmail, appId) : undefined;
  const targets = found?.targetLocales ?? given;
  const sourceLocale = trimmedText(params.sourceLocale) ?? 'en-US';
  const source = await sourceOf(ownerEmail, appId, sourceLocale, live);
  if (!source) {
    throw new Error(
      `No source metadata found for ${sourceLocale} — add base copy (draft or ASC listing) first.`,
    );
  }
  const isLive = (locale: string) => textsIn(live, locale) !== undefined;
  return {
    pending: targets.filter((locale) => !isLive(locale)),
    alreadyLive: targets.filter(isLive),
    sourceLocale,
    source,
    ...(found && { found }),
  };
}

export const textsIn = (live: readonly LiveTexts[], locale: string) =>
  findByLocale(live, locale, (texts) => texts.locale);

async function findTargets(ownerEmail: string, appId: string): Promise<Plan['found']> {
  const plan = await planLocalizationMission(ownerEmail, appId);
  if (!plan) throw new Error('No target locales given and no localization opportunity found.');
  const { targetLocales, rationale } = plan;
  return { targetLocales, rationale };
}

/** The owner's own words first, then what customers read, then what is known of the app here. */
async function sourceOf(
  ownerEmail: string,
  appId: string,
  locale: string,
  live: readonly LiveTexts[],
): Promise<Partial<LocalizationFields> | null> {
  const app = await resolveUserAppByAppleId(ownerEmail, appId);
  const draft = app && (await getDraftSource(app.id, locale));
  if (draft && hasSourceContent(draft)) return draft;
  const listed = textsIn(live, locale);
  if (listed) {
    const { promotionalText, whatsNew, locale: _, ...texts } = listed;
    const source = { ...texts, promotional_text: promotionalText, whats_new: whatsNew };
    if (hasSourceContent(source)) return source;
  }
  const own = app && (await getListedTexts(app));
  return own && hasSourceContent(own) ? own : null;
}
