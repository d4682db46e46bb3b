/** Grades an app's page in its store, and says what would help most. */

import type { AsoAudit, AsoScores } from '#common/aso-audit.ts';
import { errorMessage } from '#common/error-message.ts';
import { meanOf } from '#common/figures.ts';
import { asArray, parseNumber, trimmedText } from '#common/loose-values.ts';
import { normalizeStoreCountry, type StorePlatform, storeDevice } from '#common/store-platform.ts';
import { DAY_MS, HOUR_MS } from '#common/times.ts';
import { type RankedKeyword, rankedKeywords } from '#integrations/keywords/app-store-keywords.ts';
import {
  discoverAppKeywords,
  discoverGoogleKeywords,
} from '#integrations/keywords/keyword-discovery.ts';
import * as appStore from '#integrations/store-data/app-store.ts';
import {
  type AppStoreLookupRecord,
  languageCodesFromApp,
} from '#integrations/store-data/app-store-lookup.ts';
import { getAppScreenshots } from '#integrations/store-data/app-store-screenshots.ts';
import * as googlePlay from '#integrations/store-data/google-play.ts';
import { createLogger } from '#node/logger.ts';
import { cache } from '#server/cache.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import {
  APPLE_LIMITS,
  GOOGLE_LIMITS,
  generateRecommendations,
  getGradeLabel,
  scoreDescription,
  scoreGoogleShortDescription,
  scoreGoogleTitleQuality,
  scoreKeywordCoverage,
  scoreLocalization,
  scoreRating,
  scoreReviews,
  scoreSubtitle,
  scoreTitleQuality,
  scoreUpdateFrequency,
  scoreVisualAssets,
  weightedScore,
  wordsIn,
} from './aso-scores.ts';

const ASO_CACHE_TTL_MS = 15 * 60_000;
const ASO_PENDING_CACHE_TTL_MS = 60_000;
const SEARCH_AGAIN_MS = 7 * DAY_MS;
const SHOWN_DESCRIPTION = 300;

const log = createLogger('aso');

/** Null for an app that the store doesn't have. */
export async function getAsoAudit(
  appId: string,
  country = 'us',
  fresh = false,
  platform: StorePlatform = 'apple',
  lang = 'en',
): Promise<AsoAudit | null> {
  const key = `aso-audit-v2:${platform}:${appId}:${country}:${lang}`;
  if (fresh) cache.invalidate(key);
  return keptUntilKeywordsCome(key, () =>
    platform === 'google'
      ? computeGoogleAsoAudit(appId, country, lang)
      : computeAsoAudit(appId, country),
  );
}

/** What was found without any keyword is soon out of date. */
export async function keptUntilKeywordsCome<
  Result extends { keywordDiscoveryPending?: true } | null,
>(key: string, compute: () => Promise<Result>): Promise<Result> {
  let isNew = false;
  const read = () => {
    isNew = true;
    return compute();
  };
  const result = await cache.get(key, ASO_CACHE_TTL_MS, read, { singleflight: {} });
  if (isNew && result?.keywordDiscoveryPending) cache.set(key, result, ASO_PENDING_CACHE_TTL_MS);
  return result;
}

/** What both stores tell of an app, each in its own way. */
type Listing = Omit<AsoAudit['app'], 'languageCount'> & {
  /** Null where the store doesn't tell. */
  languages: number | null;
  titleMaxChars: number;
  scores: Pick<AsoScores, 'titleScore' | 'subtitleScore' | 'localizationScore'>;
};

async function computeAsoAudit(appId: string, country: string): Promise<AsoAudit | null> {
  const record = await appStore.getOrFetchApp(appId, country);
  if (!record) return null;
  const app = record.metadata as AppStoreLookupRecord;
  const title = trimmedText(app.trackName) ?? record.title;
  const languages = languageCodesFromApp(app).length;
  const pictures = await optional('the screenshots', null, getAppScreenshots(appId, country));
  return audited('apple', appId, country, {
    title,
    developer: record.developer,
    icon: record.iconUrl ?? '',
    rating: app.averageUserRating ?? 0,
    reviews: app.userRatingCount ?? 0,
    category: app.primaryGenreName ?? 'Unknown',
    price: app.price ?? 0,
    version: trimmedText(app.version),
    lastUpdated: app.currentVersionReleaseDate ?? app.releaseDate ?? '',
    description: trimmedText(app.description) ?? '',
    screenshotCount: pictures?.totalCount ?? 0,
    languages,
    titleMaxChars: APPLE_LIMITS.title,
    scores: {
      titleScore: scoreTitleQuality(title),
      subtitleScore: scoreSubtitle(title),
      localizationScore: scoreLocalization(languages),
    },
  });
}

/** Google Play doesn't say in how many languages an app is listed. */
const UNKNOWN_LOCALIZATION_SCORE = 40;

async function computeGoogleAsoAudit(
  appId: string,
  country: string,
  lang: string,
): Promise<AsoAudit | null> {
  const record = await googlePlay.getOrFetchApp(appId, country, lang);
  if (!record) return null;
  const { title, developer, iconUrl, metadata: app } = record;
  const summary = trimmedText(app.summary);
  const updated = parseNumber(app.updated);
  return audited('google', appId, country, {
    title,
    developer,
    icon: iconUrl ?? '',
    rating: parseNumber(app.rating) ?? 0,
    reviews: parseNumber(app.reviews) ?? parseNumber(app.ratings) ?? 0,
    category: trimmedText(app.genre) ?? 'Unknown',
    price: parseNumber(app.price) ?? 0,
    version: trimmedText(app.version),
    lastUpdated: updated === null ? '' : new Date(updated).toISOString(),
    description: trimmedText(app.description) ?? '',
    screenshotCount: asArray(app.screenshots).length,
    languages: null,
    titleMaxChars: GOOGLE_LIMITS.title,
    scores: {
      titleScore: scoreGoogleTitleQuality(title),
      subtitleScore: summary ? scoreGoogleShortDescription(summary) : 20,
      localizationScore: UNKNOWN_LOCALIZATION_SCORE,
    },
  });
}

async function audited(
  platform: StorePlatform,
  appId: string,
  country: string,
  { languages, titleMaxChars, scores, ...listing }: Listing,
): Promise<AsoAudit> {
  const keywords = await rankedKeywords({ platform, appId, country }, { includeWeak: true });
  const isPending = keywords.length === 0 && (await awaitsKeywords(platform, appId, country));
  const { title, description, screenshotCount: screenshots } = listing;
  const upTo = (place: number) => keywords.filter(({ rank }) => rank <= place).length;
  const [top10Count, top30Count] = [upTo(10), upTo(30)];
  const scoreBreakdown: AsoScores = {
    titleScore: scores.titleScore,
    subtitleScore: scores.subtitleScore,
    descriptionScore: scoreDescription(description),
    ratingScore: scoreRating(listing.rating),
    reviewsScore: scoreReviews(listing.reviews),
    keywordCoverageScore: scoreKeywordCoverage(keywords.length, top10Count, top30Count),
    visualAssetsScore: scoreVisualAssets(screenshots),
    localizationScore: scores.localizationScore,
    updateFrequencyScore: scoreUpdateFrequency(listing.lastUpdated),
  };
  const asoScore = weightedScore(scoreBreakdown);
  const avgRank = meanOf(keywords.map(({ rank }) => rank));
  const [best] = keywords;
  const known = isPending ? null : keywords.length;
  const facts = { ...listing, keywords: known, screenshots, languages };
  return {
    appId,
    country,
    app: {
      ...listing,
      description:
        description.length > SHOWN_DESCRIPTION
          ? `${description.slice(0, SHOWN_DESCRIPTION)}...`
          : description,
      languageCount: languages ?? 0,
    },
    asoScore,
    scoreBreakdown,
    gradeLabel: getGradeLabel(asoScore),
    recommendations: generateRecommendations(platform, scoreBreakdown, facts),
    keywords: {
      tracked: keywords.length,
      top10Count,
      top30Count,
      avgRank: avgRank === null ? null : Math.round(avgRank),
      bestKeyword: best ? { keyword: best.keyword, rank: best.rank } : null,
    },
    metadata: {
      titleLength: title.length,
      titleMaxChars,
      titleHasKeyword: hasKeyword(title, keywords),
      descriptionLength: description.length,
      descriptionWordCount: wordsIn(description).length,
    },
    ...(isPending && { keywordDiscoveryPending: true }),
  };
}

function hasKeyword(title: string, keywords: readonly Pick<RankedKeyword, 'keyword'>[]): boolean {
  const words = new Set(wordsIn(title.toLowerCase()));
  return keywords.some(({ keyword }) => wordsIn(keyword).some((word) => words.has(word)));
}

/** Has the keywords of an app looked for. False when that was done lately, whatever it has found. */
export async function awaitsKeywords(
  platform: StorePlatform,
  appId: string,
  country: string,
): Promise<boolean> {
  const device = storeDevice(platform);
  const job = { app_id: appId, country: normalizeStoreCountry(country, platform), device };
  try {
    const { data } = await supabase
      .from('keyword_discovery_jobs')
      .select('status, triggered_at')
      .match(job)
      .maybeSingle();
    const age = Date.now() - Date.parse(data?.triggered_at ?? '');
    if (data?.status === 'completed' && age < SEARCH_AGAIN_MS) return false;
    const isUnderWay = data?.status === 'pending' || data?.status === 'running';
    // One that died stays as it was.
    if (isUnderWay && age < HOUR_MS) return true;
    const { id } = await (platform === 'google'
      ? discoverGoogleKeywords.trigger({ appId, country })
      : discoverAppKeywords.trigger({ appId, country, device, mode: 'lite' }));
    const row = {
      ...job,
      status: 'pending',
      task_run_id: id,
      triggered_at: new Date().toISOString(),
    };
    const written = supabase
      .from('keyword_discovery_jobs')
      .upsert(row, { onConflict: 'app_id,country,device' });
    await optional('the search for keywords that was asked for', null, written);
  } catch (error) {
    // The next audit asks again.
    log.warn(`failed to queue keyword discovery: ${errorMessage(error)}`);
  }
  return true;
}
