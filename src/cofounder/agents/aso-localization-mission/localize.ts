/** Translates an app's store texts language by language, saves them as drafts and publishes them. */

import { camelCased } from '#common/camel-cased.ts';
import { errorMessage } from '#common/error-message.ts';
import type { Mission } from '#common/missions.ts';
import { publishAscLocalization } from '#integrations/app-store-connect/listing/changes.ts';
import {
  type LocalizationFields,
  resolveUserAppByAppleId,
  saveLocalizationDraft,
} from '#integrations/growth/localization/drafts.ts';
import { translateMetadata } from '#integrations/growth/localization/metadata-translation.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { optional } from '#server/optional.ts';
import { askForRecord } from '../../prompts/structured-call.ts';
import type { Plan } from './analyze.ts';
import { chooseKeywords, type KeywordChoice } from './keyword-choice.ts';

export type LocaleResult = {
  locale: string;
  /** `translated` is a draft that stays here, or that App Store Connect has refused. */
  status: 'published' | 'translated' | 'failed';
  error?: string;
  texts?: Pick<LocalizationFields, 'title' | 'subtitle' | 'keywords'>;
  /** Absent where the translated terms stand. */
  keywords?: Pick<KeywordChoice, 'country' | 'baseline'>;
};

const isPublishing = ({ params }: Mission): boolean => params.publish !== false;

/** What an earlier run has brought to its end isn't done again. */
export async function localize(
  mission: Mission,
  plan: Plan,
  earlier: readonly LocaleResult[],
  onResult: (results: LocaleResult[]) => Promise<void>,
): Promise<LocaleResult[]> {
  const isDone = ({ status }: LocaleResult) =>
    isPublishing(mission) ? status === 'published' : status !== 'failed';
  const results = earlier.filter(isDone);
  const done = new Set(results.map(({ locale }) => locale));
  for (const locale of plan.pending.filter((one) => !done.has(one))) {
    results.push(await localizeInto(locale, mission, plan));
    await onResult(results);
  }
  return results;
}

async function localizeInto(
  locale: string,
  mission: Mission,
  { source, sourceLocale }: Plan,
): Promise<LocaleResult> {
  const { ownerEmail, appId } = mission;
  try {
    const app = await resolveUserAppByAppleId(ownerEmail, appId);
    const { storeAppId } = await resolveAppListing(ownerEmail, appId);
    const translated = await translateMetadata({
      source,
      sourceLocale,
      targetLocale: locale,
      appName: app?.app_name,
      category: app?.category,
      ask: (question) => askForRecord({ ownerEmail, ...question }),
    });
    const choosing = chooseKeywords(storeAppId, locale, translated);
    const choice = await optional('keywords for a new language', null, choosing);
    const fields = choice ? { ...translated, keywords: choice.field } : translated;
    if (app) await saveLocalizationDraft({ userApp: app, locale, sourceLocale, fields });

    const { title, subtitle, keywords } = fields;
    const result = {
      locale,
      texts: { title, subtitle, keywords },
      ...(choice && { keywords: { country: choice.country, baseline: choice.baseline } }),
    };
    if (!isPublishing(mission)) return { ...result, status: 'translated' };
    try {
      await publishAscLocalization(ownerEmail, storeAppId, locale, camelCased(fields), {
        ensureEditableVersion: true,
      });
      return { ...result, status: 'published' };
    } catch (error) {
      return { ...result, status: 'translated', error: errorMessage(error) };
    }
  } catch (error) {
    return { locale, status: 'failed', error: errorMessage(error) };
  }
}
