/**
 * Apple's public record of the App Store ads that ran in the European Union. It wants no key, and takes
 * about four requests at once, then one every three seconds.
 */

import {
  APPLE_AD_PERIODS,
  type AppleAdIntelligence,
  type AppleAdPeriod,
  type AppleAdVariationDetail,
  type AppleRepositoryAd,
} from '#common/ad-libraries.ts';
import { inChunks } from '#common/chunks.ts';
import { parseDay } from '#common/days.ts';
import { asArray, asRecord, fieldsOf, parseNumber, trimmedText } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { HOUR_MS } from '#common/times.ts';
import {
  asksForTooMuch,
  type RequestFailure,
  type RequestQuery,
  requestJson,
  usualPatience,
} from '#node/request.ts';
import { cache } from '#server/cache.ts';

const AD_REPOSITORY_COUNTRIES: readonly string[] =
  'AT BE BG HR CY CZ DK EE FI FR DE GR HU IE IT LV LU NL PL PT RO SK SI ES SE'.split(' ');

class AppleAdRepositoryError extends ServiceError {}

const ENTITY_CACHE_TTL_MS = 6 * HOUR_MS;
const ADS_CACHE_TTL_MS = 12 * HOUR_MS;

const MAX_ADS_PER_PAGE = 100;
const MAX_COUNTRIES_PER_REQUEST = 5;
/** Of one app: the newest. */
const MAX_ADS = 1500;

const TURN_MS = 3000;
const MAX_TURNS_WAITED = 6;

type AdvertiserType = 'APP' | 'DEVELOPER';

/** Apps and developers that have advertised; the entities are Apple's own records. */
export async function searchAdvertisers(
  name: string,
  options: { limit?: number; offset?: number; types?: readonly AdvertiserType[] } = {},
): Promise<{ entities: unknown[]; totalResults: number }> {
  const { offset = 0, types = [] } = options;
  const wanted = name.trim();
  if (wanted.length < 2) throw refusal('INVALID_QUERY', 'name must be at least 2 characters');
  const limit = Math.min(options.limit ?? 20, 50);
  const key = `apple-ad-repo:entities:${wanted.toLowerCase()}:${types.join() || 'all'}:${offset}:${limit}`;
  return cache.get(key, ENTITY_CACHE_TTL_MS, async () => {
    const query = { name: wanted, types: types.join(), offset, limit };
    const { data, pagination } = await ask('/ad-repository-entities', query);
    const entities = asArray(data);
    const { totalResults } = fieldsOf(pagination);
    return { entities, totalResults: parseNumber(totalResults) ?? entities.length };
  });
}

type AdsQuery = {
  /** Storefronts in any case; all when there are none. */
  countries?: readonly string[] | undefined;
  datePreset?: string | undefined;
};

/** Whether, where and with what an app advertises. */
export async function getAppleAdIntelligence(
  appId: string,
  { countries = [], datePreset }: AdsQuery = {},
): Promise<AppleAdIntelligence> {
  // Both become part of a filter expression.
  if (!/^\d+$/.test(appId)) throw refusal('INVALID_APP', 'appId must be an App Store id');
  const period = periodOf(datePreset);
  const covered = coveredCountries(countries);
  const key = `apple-ad-repo:ads:APP:${appId}:${covered.join()}:${period}`;
  const found = await cache.get(key, ADS_CACHE_TTL_MS, () => readAds(appId, covered, period));
  return {
    appId: Number(appId),
    datePreset: period,
    coverage: 'EU_ONLY',
    dataStartDate: found.dataStartDate,
    dataEndDate: found.dataEndDate,
    summary: summaryOf(found),
    ads: found.ads,
  };
}

/** An ad's texts and pictures in each language and on each device. */
export async function getAppleAdVariations(
  adId: string,
  datePreset?: string,
): Promise<AppleAdVariationDetail> {
  const period = periodOf(datePreset);
  return cache.get(`apple-ad-repo:ad:${adId}:${period}`, ADS_CACHE_TTL_MS, async () => {
    const path = `/ad-repository-ads/${encodeURIComponent(adId)}`;
    const answer = await ask(path, { datePreset: period });
    const ad = asRecord([answer.data].flat()[0]) ?? answer;
    return {
      defaultLanguageTag: trimmedText(ad.defaultLanguageTag),
      adLocaleVariations: asArray(ad.adLocaleVariations).map((one) => variationOf(fieldsOf(one))),
      appIconVariations: asArray(ad.appIconVariations).flatMap((url) => trimmedText(url) ?? []),
      adAssets: asArray(ad.adAssets).map(fieldsOf),
    };
  });
}

const refusal = (code: string, message: string) =>
  new AppleAdRepositoryError('Apple’s ad repository', 400, code, message);

function periodOf(datePreset: string = APPLE_AD_PERIODS[0]): AppleAdPeriod {
  const period = APPLE_AD_PERIODS.find((one) => one === datePreset);
  if (period) return period;
  throw refusal('INVALID_PERIOD', `datePreset must be one of ${APPLE_AD_PERIODS.join(', ')}`);
}

function coveredCountries(countries: readonly string[]): string[] {
  const asked = new Set(countries.map((code) => code.trim().toUpperCase()));
  const covered = [...asked].filter((code) => AD_REPOSITORY_COUNTRIES.includes(code));
  if (countries.length === 0 || covered.length > 0) return covered;
  throw refusal(
    'INVALID_COUNTRY',
    `countries must be EU storefront codes covered by the Ad Repository (${AD_REPOSITORY_COUNTRIES.join(', ')})`,
  );
}

type FoundAds = {
  ads: AppleRepositoryAd[];
  totalResults: number;
  dataStartDate: string | null;
  dataEndDate: string | null;
};

/** Everything or nothing: an app whose ads couldn't all be read would seem to have stopped some. */
async function readAds(
  appId: string,
  countries: readonly string[],
  period: AppleAdPeriod,
): Promise<FoundAds> {
  const groups = inChunks(countries, MAX_COUNTRIES_PER_REQUEST).map(
    (codes) => `;countryOrRegion=in=(${codes.join()})`,
  );
  const found: FoundAds = { ads: [], totalResults: 0, dataStartDate: null, dataEndDate: null };
  for (const group of groups.length > 0 ? groups : ['']) {
    await readGroup(`type==APP;id==${appId}${group};datePreset==${period}`, found);
  }
  return found;
}

async function readGroup(ql: string, found: FoundAds): Promise<void> {
  const before = found.ads.length;
  let total = 0;
  // Apple's offset counts pages.
  for (let offset = 0; found.ads.length < MAX_ADS; offset += 1) {
    const page = await ask('/ad-repository-ads', { ql, offset, limit: MAX_ADS_PER_PAGE });
    const ads = asArray(page.data).map(normalizeAd);
    found.ads.push(...ads);
    const read = found.ads.length - before;
    total = Math.max(parseNumber(fieldsOf(page.pagination).totalResults) ?? 0, read);
    found.dataStartDate = earliest([found.dataStartDate, dayOf(page.dataStartDate)]);
    found.dataEndDate = latest([found.dataEndDate, dayOf(page.dataEndDate)]);
    if (read >= total || ads.length === 0) break;
  }
  found.totalResults += total;
}

async function ask(path: string, query: RequestQuery) {
  return requestJson('apple-ad-repository', `/api/v1${path}`, {
    query,
    // It refuses clients that it doesn't take for a browser.
    headers: {
      'User-Agent': 'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/537.36',
    },
    timeoutMs: 30_000,
    patience,
    toError: ({ service, status, kind, message, cause }) =>
      new AppleAdRepositoryError(service, status, 'APPLE_AD_REPOSITORY_ERROR', message, {
        kind,
        cause,
      }),
  });
}

/** It says 503, too, to whoever asks too quickly. */
function patience(failure: RequestFailure, attempt: number): number | null {
  const isTooQuick = failure.status === 429 || failure.status === 503;
  if (!isTooQuick) return usualPatience(failure, attempt);
  if (attempt > MAX_TURNS_WAITED || asksForTooMuch(failure)) return null;
  return failure.retryAfterMs ?? TURN_MS;
}

const textOf = (value: unknown) => String(value ?? '').trim();
const isTrue = (value: unknown) => value === true || value === 'true';

/** Ads older than a year have a sentence in the place of their first day. */
const dayOf = (value: unknown) => parseDay(textOf(value).slice(0, 10));

function normalizeAd(row: unknown): AppleRepositoryAd {
  const ad = fieldsOf(row);
  const target = asRecord(ad.audienceRefinement);
  const customers = target?.customerTypeTarget;
  const isNamed = typeof customers === 'string' && !['true', 'false'].includes(customers);
  return {
    adId: textOf(ad.adId),
    appId: parseNumber(ad.appId) ?? 0,
    appName: textOf(ad.appName),
    developerName: textOf(ad.developerName),
    legalName: textOf(ad.legalName),
    placement: textOf(ad.placement),
    format: textOf(ad.format),
    countryOrRegion: textOf(ad.countryOrRegion),
    audienceRefinement: target && {
      ageTarget: isTrue(target.ageTarget),
      genderTarget: isTrue(target.genderTarget),
      locationTarget: isTrue(target.locationTarget),
      customerTypeTarget: isNamed ? customers : isTrue(customers),
    },
    firstImpressionDate: dayOf(ad.firstImpressionDate),
    lastImpressionDate: dayOf(ad.lastImpressionDate),
    adBanner: asRecord(ad.adBanner),
    adAssets: asArray(ad.adAssets).map(fieldsOf),
  };
}

const variationOf = (one: Record<string, unknown>) => ({
  languageTag: textOf(one.languageTag),
  languageDisplayName: textOf(one.languageDisplayName),
  appName: trimmedText(one.appName),
  // Apple spells it both ways.
  subtitle: trimmedText(one.subtitle) ?? trimmedText(one.subTitle),
  promotionalText: trimmedText(one.promotionalText),
  deviceAssets: asArray(one.deviceAssets)
    .map(fieldsOf)
    .map(({ previewDevice, adAssets }) => ({
      previewDevice: textOf(previewDevice),
      adAssets: asArray(adAssets).map(fieldsOf),
    })),
});

function summaryOf({ ads, totalResults }: FoundAds): AppleAdIntelligence['summary'] {
  const countries = Object.entries(countsOf(ads.map((ad) => ad.countryOrRegion)));
  return {
    isAdvertising: totalResults > 0,
    totalAds: totalResults,
    countries: countries
      .map(([code, adCount]) => ({ code, adCount }))
      .sort((a, b) => b.adCount - a.adCount),
    placements: countsOf(ads.map((ad) => ad.placement)),
    formats: countsOf(ads.map((ad) => ad.format)),
    firstImpressionDate: earliest(ads.map((ad) => ad.firstImpressionDate)),
    lastImpressionDate: latest(ads.map((ad) => ad.lastImpressionDate)),
    usesAudienceRefinement: ads.some(({ audienceRefinement: target }) =>
      Object.values(target ?? {}).includes(true),
    ),
  };
}

function countsOf(values: readonly string[]): Record<string, number> {
  const groups = Map.groupBy(values.filter(Boolean), (value) => value);
  return Object.fromEntries([...groups].map(([value, all]) => [value, all.length]));
}

type Days = readonly (string | null)[];

const inOrder = (days: Days) => days.filter((day) => day !== null).sort();
const earliest = (days: Days): string | null => inOrder(days)[0] ?? null;
const latest = (days: Days): string | null => inOrder(days).at(-1) ?? null;
