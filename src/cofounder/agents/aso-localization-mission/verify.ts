/** What has become of each language, in words, and as an experiment whose effect is measured later. */

import type { Mission } from '#common/missions.ts';
import { findByLocale } from '#integrations/app-store-connect/listing/localizations.ts';
import type { AppPages } from '#integrations/app-store-connect/listing/pages.ts';
import { resolveUserAppByAppleId } from '#integrations/growth/localization/drafts.ts';
import {
  importStorePages,
  readStorePages,
  type StorePage,
} from '#integrations/growth/localization/store-pages.ts';
import { optional } from '#server/optional.ts';
import { recordExperimentFromLocalizationMission } from '../../actions/experiments.ts';
import type { LocaleResult } from './localize.ts';

const MAX_ERROR_CHARS = 120;
const NAMED_TERMS = 5;

const localesOf = (results: readonly LocaleResult[]) => results.map(({ locale }) => locale);

export async function verify(
  mission: Mission,
  results: readonly LocaleResult[],
): Promise<{ summary: string }> {
  const { ownerEmail, appId } = mission;
  const published = results.filter(({ status }) => status === 'published');
  if (published.length === 0) return { summary: summaryOf(results, null) };
  const pages = await optional('a look at what the store has', null, lookUp(ownerEmail, appId));
  const recording = recordExperiment(mission, published);
  await optional('the experiment of a localization', undefined, recording);
  return { summary: summaryOf(results, pages) };
}

/** The owner's list of languages follows. */
async function lookUp(ownerEmail: string, appId: string): Promise<AppPages<StorePage>> {
  const app = await resolveUserAppByAppleId(ownerEmail, appId);
  if (app) return importStorePages(ownerEmail, app);
  return readStorePages(ownerEmail, { app_id: appId, store_app_id: null, platform: 'apple' });
}

function summaryOf(results: readonly LocaleResult[], pages: AppPages<StorePage> | null): string {
  const of = (status: LocaleResult['status']) => results.filter((one) => one.status === status);
  const [published, drafts, failed] = [of('published'), of('translated'), of('failed')];
  const parts: string[] = [];
  if (published.length > 0) {
    const locales = localesOf(published);
    const areThere = locales.every((locale) =>
      findByLocale(pages?.latest ?? [], locale, (page) => page.locale),
    );
    const note = areThere ? ' (all verified there)' : '';
    parts.push(
      `Sent ${locales.length} locale(s) to App Store Connect: ${locales.join(', ')}${note}`,
    );
    if (pages?.nextVersion) {
      parts.push(`They go live with version ${pages.nextVersion}: ${pages.nextStep}`);
    }
  }
  if (drafts.length > 0) {
    parts.push(`Saved as drafts (not published): ${drafts.map(withReason).join(', ')}`);
  }
  if (failed.length > 0) parts.push(`Failed: ${failed.map(withReason).join('; ')}`);
  return `${parts.join('. ')}.`;
}

const withReason = ({ locale, error }: LocaleResult) =>
  error ? `${locale} (${error.slice(0, MAX_ERROR_CHARS)})` : locale;

async function recordExperiment(mission: Mission, published: readonly LocaleResult[]) {
  const { ownerEmail, appId, id: missionId, title } = mission;
  const locales = localesOf(published);
  const picked = published.flatMap(({ locale, keywords }) =>
    keywords ? [{ locale, ...keywords }] : [],
  );
  const terms = picked.map(
    ({ locale, baseline }) =>
      `${locale}: ${Object.keys(baseline).slice(0, NAMED_TERMS).join(', ')}`,
  );
  const withTerms = terms.length > 0 ? ` with data-picked keywords (${terms.join(' · ')})` : '';
  await recordExperimentFromLocalizationMission({
    ownerEmail,
    appId,
    missionId,
    title,
    locales,
    countries: [...new Set(picked.map(({ country }) => country))],
    changedAt: new Date().toISOString(),
    changeSummary: `Localized App Store page for ${locales.join(', ')}${withTerms}`,
    ...(picked.length > 0 && {
      keywordBaseline: Object.fromEntries(
        picked.map(({ locale, country, baseline }) => [locale, { country, ranks: baseline }]),
      ),
    }),
  });
}
