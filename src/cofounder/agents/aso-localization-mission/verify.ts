/** What has become of each language, in words, and as an experiment whose effect is measured later. */

import type { Mission } from '#common/missions.ts';
import { pullAscLocalizations } from '#integrations/app-store-connect/listing/live-texts.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { optional } from '#server/optional.ts';
import { recordExperimentFromLocalizationMission } from '../../actions/experiments.ts';
import { textsIn } from './analyze.ts';
import type { LocaleResult } from './localize.ts';

const MAX_ERROR_CHARS = 120;
const NAMED_TERMS = 5;

const localesOf = (results: readonly LocaleResult[]) => results.map(({ locale }) => locale);

export async function verify(
  mission: Mission,
  results: readonly LocaleResult[],
): Promise<{ summary: string }> {
  const published = results.filter(({ status }) => status === 'published');
  if (published.length === 0) return { summary: summaryOf(results, false) };
  const { storeAppId } = await resolveAppListing(mission.ownerEmail, mission.appId);
  const pulling = pullAscLocalizations(mission.ownerEmail, storeAppId);
  const live = await optional('a look at what is live', [], pulling);
  const recording = recordExperiment(mission, published);
  await optional('the experiment of a localization', undefined, recording);
  const areLive = published.every(({ locale }) => textsIn(live, locale));
  return { summary: summaryOf(results, areLive) };
}

function summaryOf(results: readonly LocaleResult[], areLive: boolean): string {
  const of = (status: LocaleResult['status']) => results.filter((one) => one.status === status);
  const [published, drafts, failed] = [of('published'), of('translated'), of('failed')];
  const parts: string[] = [];
  if (published.length > 0) {
    const locales = localesOf(published).join(', ');
    const note = areLive ? ' (all verified live)' : '';
    parts.push(`Published ${published.length} locale(s) to App Store Connect: ${locales}${note}`);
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
