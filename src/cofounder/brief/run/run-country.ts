/** Which storefront a briefing is about: the app's own market, as far as the owner's data tells. */

import { sumOf } from '#common/figures.ts';
import { newestDays } from '#common/periods.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { HOUR_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { getTrackedKeywordsForApp } from '#server/app-lookup.ts';
import { cache } from '#server/cache.ts';
import { supabase } from '#server/database/client.ts';
import { knownDaysIn } from '#server/known-days.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { getCompanyProfile } from '../../knowledge/profiles.ts';

type RunCountrySource =
  'tracked_keywords' | 'revenue' | 'ai_visibility' | 'company_profile' | 'default';

type RunCountry = { country: string; source: RunCountrySource };

export type RunCountrySignals = {
  trackedKeywordCountries?: readonly unknown[];
  sales?: readonly { country: unknown; revenue: number | null; downloads: number | null }[];
  aiVisibility?: readonly { country: unknown; enabled?: boolean; bootstrapped?: boolean }[];
  /** The most important first. */
  primaryMarkets?: readonly unknown[];
};

const DEFAULT_RUN_COUNTRY = 'us';
const MAX_RANK_COUNTRIES = 3;
const SALES_WINDOW_DAYS = 30;
const CACHE_MS = HOUR_MS;

const log = createLogger('run-country');

/** In lower case; null for what is no code. */
function normalizeCountryCode(raw: unknown): string | null {
  const code = typeof raw === 'string' ? raw.trim().toLowerCase() : '';
  return /^[a-z]{2}$/.test(code) ? code : null;
}

/** The default comes first, the others by the alphabet. */
function compareTie(one: string, other: string): number {
  if (one === other) return 0;
  if (one === DEFAULT_RUN_COUNTRY || other === DEFAULT_RUN_COUNTRY) {
    return one === DEFAULT_RUN_COUNTRY ? -1 : 1;
  }
  return one < other ? -1 : 1;
}

export function countByCountry(countries: readonly unknown[]): Map<string, number> {
  const codes = countries.flatMap((raw) => normalizeCountryCode(raw) ?? []);
  return new Map([...Map.groupBy(codes, (code) => code)].map(([code, all]) => [code, all.length]));
}

/** The run's own country, then those with the most keywords. */
export function pickRankCountries(
  primary: string,
  counts: ReadonlyMap<string, number>,
  max = MAX_RANK_COUNTRIES,
): string[] {
  const head = normalizeCountryCode(primary) ?? DEFAULT_RUN_COUNTRY;
  const others = mostCounted(counts).filter((country) => country !== head);
  return [head, ...others].slice(0, Math.max(max, 1));
}

const mostCounted = (counts: ReadonlyMap<string, number>): string[] =>
  [...counts]
    .filter(([, count]) => count > 0)
    .sort(([one, many], [other, more]) => more - many || compareTie(one, other))
    .map(([country]) => country);

/** The first source that names a country decides. */
export function pickRunCountry(signals: RunCountrySignals): RunCountry {
  const { trackedKeywordCountries = [], sales = [], aiVisibility = [] } = signals;
  const candidates: readonly [RunCountrySource, string | null | undefined][] = [
    ['tracked_keywords', mostCounted(countByCountry(trackedKeywordCountries))[0]],
    ['revenue', bestSelling(sales)],
    ['ai_visibility', bestObserved(aiVisibility)],
    [
      'company_profile',
      signals.primaryMarkets?.map(normalizeCountryCode).find((code) => code !== null),
    ],
  ];
  for (const [source, country] of candidates) if (country) return { country, source };
  return { country: DEFAULT_RUN_COUNTRY, source: 'default' };
}

function bestSelling(sales: NonNullable<RunCountrySignals['sales']>): string | undefined {
  const sold = [...Map.groupBy(sales, ({ country }) => normalizeCountryCode(country))].flatMap(
    ([country, rows]) => {
      const [revenue, downloads] = [
        sumOf(rows.map((row) => row.revenue ?? 0)),
        sumOf(rows.map((row) => row.downloads ?? 0)),
      ];
      return country && (revenue > 0 || downloads > 0) ? [{ country, revenue, downloads }] : [];
    },
  );
  const [best] = sold.sort(
    (one, other) =>
      other.revenue - one.revenue ||
      other.downloads - one.downloads ||
      compareTie(one.country, other.country),
  );
  return best?.country;
}

function bestObserved(
  settings: NonNullable<RunCountrySignals['aiVisibility']>,
): string | undefined {
  const [best] = settings
    .filter(({ enabled }) => enabled !== false)
    .flatMap(({ country, bootstrapped = false }) => {
      const code = normalizeCountryCode(country);
      return code ? [{ code, bootstrapped }] : [];
    })
    .sort(
      (one, other) =>
        Number(other.bootstrapped) - Number(one.bootstrapped) || compareTie(one.code, other.code),
    );
  return best?.code;
}

type App = { ownerEmail: string; appId: string; platform: StorePlatform };

/** Never raises: what can't be read is passed over, and then nothing is remembered. */
export async function resolveRunCountry(app: App): Promise<RunCountry> {
  const key = `cofounder-run-country:v2:${app.ownerEmail.toLowerCase().trim()}:${app.appId}`;
  const known = await cache.getIfPresent<RunCountry>(key, CACHE_MS);
  if (known) return known;
  const { hadError, ...found } = await loadAndPick(app);
  if (!hadError && found.source !== 'default') cache.set(key, found, CACHE_MS);
  return found;
}

async function loadAndPick(app: App): Promise<RunCountry & { hadError: boolean }> {
  const { ownerEmail, appId, platform } = app;
  let hadError = false;
  const read = async <Value>(what: string, reading: Promise<Value>): Promise<Value | null> => {
    try {
      return await reading;
    } catch (error) {
      log.warn(`${what} lookup failed`, error);
      hadError = true;
      return null;
    }
  };
  const userId = await read('web user', resolveWebUserIdByEmail(ownerEmail));
  const sources: (() => Promise<RunCountrySignals>)[] = [
    async () => {
      const keywords = userId
        ? await read('tracked keywords', getTrackedKeywordsForApp(userId, appId))
        : null;
      return { trackedKeywordCountries: keywords?.map(({ country }) => country) ?? [] };
    },
    async () => ({
      sales:
        (platform === 'apple' && userId && (await read('sales', readSales(userId, appId)))) || [],
    }),
    async () => ({
      aiVisibility: (await read('ai visibility', readAiVisibility(ownerEmail, appId))) ?? [],
    }),
    async () => {
      const profile = await read('company profile', getCompanyProfile(ownerEmail));
      const isSure = !profile?.draftedFields.includes('primaryMarkets');
      return { primaryMarkets: isSure ? (profile?.primaryMarkets ?? []) : [] };
    },
  ];
  for (const load of sources) {
    const picked = pickRunCountry(await load());
    if (picked.source !== 'default') return { ...picked, hadError };
  }
  return { ...pickRunCountry({}), hadError };
}

async function readSales(userId: string, appId: string) {
  const of = { user_id: userId, app_apple_id: appId };
  const known = await knownDaysIn('asc_country_metrics', of);
  if (!known) return [];
  const { data } = await supabase.rpc('asc_country_summary', {
    p_user_id: userId,
    p_app_apple_id: appId,
    p_from: newestDays(known, SALES_WINDOW_DAYS).from,
    p_to: known.to,
  });
  return data;
}

async function readAiVisibility(ownerEmail: string, appId: string) {
  const { data } = await supabase
    .from('ai_visibility_app_settings')
    .select('country, enabled, last_bootstrap_at')
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .limit(50);
  return data.map(({ country, enabled, last_bootstrap_at: at }) => ({
    country,
    enabled,
    bootstrapped: at !== null,
  }));
}
