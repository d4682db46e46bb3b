/** Finds the terms under which an app is found in its store, and those under which it could be. */

import { createHash } from 'node:crypto';
import { errorMessage } from '#common/error-message.ts';
import { inTurn } from '#common/in-turn.ts';
import { normalizeKeyword } from '#common/keyword.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { normalizeStoreCountry, type StorePlatform, storeDevice } from '#common/store-platform.ts';
import { HOUR_MS, timeDaysAgo } from '#common/times.ts';
import * as appStore from '#integrations/store-data/app-store.ts';
import * as googlePlay from '#integrations/store-data/google-play.ts';
import { createLogger } from '#node/logger.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { cofounderJobs, type JobTriggerOptions } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { readKeywordRanks } from './app-store-keywords.ts';
import type { BrainstormedApp } from './keyword-brainstorm.ts';
import { competitorOf, listingTerms, withoutOthersBrands } from './keyword-candidates.ts';
import { checkKeyword, findWatchedApp, type WatchedApp } from './keyword-check.ts';
import { trackKeywordQueryBatched } from './keyword-interest.ts';

export type DiscoveryReason =
  'initial' | 'metadata_change' | 'retro_30d' | 'new_competitor' | 'manual';

export type DiscoveryPayload = {
  appId: string;
  country?: string;
  device?: string;
  triggerReason?: DiscoveryReason | undefined;
  themeHint?: string;
  skipLlmBrainstorm?: boolean;
  /** Fewer terms, and none by the model. */
  mode?: 'full' | 'lite';
};

type Progress = (checked: number, total: number) => void;

const LONGEST_RUN_MS = 15 * 60_000;
const MAX_NEW_TERMS = { full: 60, lite: 20, competitor: 15 };
const MAX_KNOWN_TERMS = 60;
const KNOWN_DAYS = 30;
const SEEDS = 12;
const SUGGESTIONS_A_SEED = 6;
/** One leaves most of a store's turns to whoever waits for them. */
const SEARCHES_AT_ONCE = { soon: 4, whenever: 1 };

/** A term that was checked since then is left alone. */
const FRESH_MS = 20 * HOUR_MS;

/** A competitor that stands so high for a term shows that it belongs to such apps. */
const TELLING_RANK = 50;

const log = createLogger('keyword-discovery');

/** More at once would only share the searches that the store allows, and all be late. */
const inPlace = { soon: inTurn(), whenever: inTurn() };

/** An owner has just added the app or asked for its keywords; all others are looked for in the background. */
export const hasteOf = ({ triggerReason }: DiscoveryPayload) =>
  triggerReason === 'initial' || triggerReason === 'manual' ? 'soon' : 'whenever';

function task(id: string, platform: StorePlatform) {
  return {
    id,
    trigger: (payload: DiscoveryPayload, options?: JobTriggerOptions) =>
      cofounderJobs().trigger(id, payload, options),
    run: (payload: DiscoveryPayload, onProgress: Progress = () => undefined) =>
      inPlace[hasteOf(payload)](() => discover(platform, payload, onProgress)),
  };
}

export const discoverAppKeywords = task('discover-app-keywords', 'apple');
export const discoverGoogleKeywords = task('discover-google-keywords', 'google');

async function discover(
  platform: StorePlatform,
  payload: DiscoveryPayload,
  onProgress: Progress,
): Promise<void> {
  const country = normalizeStoreCountry(payload.country, platform);
  const key = { app_id: payload.appId, country, device: storeDevice(platform) };
  const mark = (state: 'running' | 'completed' | 'failed') =>
    supabase.from('keyword_discovery_jobs').upsert(
      {
        ...key,
        status: state,
        ...(state === 'running'
          ? { triggered_at: new Date().toISOString() }
          : { completed_at: new Date().toISOString() }),
      },
      { onConflict: 'app_id,country,device' },
    );
  await mark('running');
  try {
    const app = await findWatchedApp(platform, payload.appId, country);
    await searchTerms(app, await candidatesFor(app, payload), hasteOf(payload), onProgress);
    await mark('completed');
  } catch (error) {
    await optional('the end of a keyword search', undefined, mark('failed'));
    throw error;
  }
}

type Candidates = { terms: string[]; worthwhile: ReadonlySet<string> };

async function candidatesFor(app: WatchedApp, payload: DiscoveryPayload): Promise<Candidates> {
  const { mode = 'full', skipLlmBrainstorm = false, themeHint: theme = null } = payload;
  const listing = await readListing(app, app.appId);
  if (!listing) throw new Error('The store shows no such app there.');
  const competitor = competitorOf(theme);
  const [known, theirs, similar] = await Promise.all([
    readKeywordRanks(app, KNOWN_DAYS),
    competitor && readListing(app, competitor.appId),
    similarApps(app),
  ]);
  const seeds = [
    ...(theirs ? listingTerms(theirs.title, theirs.subtitle) : []),
    ...(theme && !competitor ? [normalizeKeyword(theme), ...listingTerms(theme)] : []),
    ...listingTerms(listing.title, listing.subtitle),
  ];
  const thinks = mode === 'full' && !skipLlmBrainstorm && config.openai.apiKey !== '';
  const [suggested, thought] = await Promise.all([
    suggestionsFor(app, seeds.slice(0, SEEDS)),
    thinks ? brainstorm(app, listing, payload) : { terms: [], worthwhile: new Set<string>() },
  ]);
  const names = [...app.competitors, ...similar].flatMap(({ appId, name }) =>
    name === null || appId === competitor?.appId ? [] : name,
  );
  const fresh = withoutOthersBrands(
    [...new Set([...seeds, ...thought.terms, ...suggested])],
    names,
    `${listing.title} ${listing.subtitle}`,
  );
  const newest = new Map(known.map((reading) => [reading.keyword, reading]));
  const due = [...newest.values()]
    .filter(({ scrapedAt }) => Date.parse(scrapedAt) < Date.now() - FRESH_MS)
    .sort((one, other) => (one.rank ?? Infinity) - (other.rank ?? Infinity));
  const unknown = fresh.filter((term) => term && !newest.has(term));
  return {
    terms: [
      ...due.slice(0, competitor ? 0 : MAX_KNOWN_TERMS).map(({ keyword }) => keyword),
      ...unknown.slice(0, MAX_NEW_TERMS[competitor ? 'competitor' : mode]),
    ],
    // What has been kept once is followed on.
    worthwhile: new Set([...newest.keys(), ...thought.worthwhile]),
  };
}

async function readListing(
  { platform, country }: WatchedApp,
  appId: string,
): Promise<BrainstormedApp | null> {
  const app = await (platform === 'google'
    ? googlePlay.getOrFetchApp(appId, country)
    : appStore.getOrFetchApp(appId, country));
  if (!app) return null;
  const { subtitle, summary, description } = fieldsOf(app.metadata);
  return {
    title: app.title,
    subtitle: trimmedText(subtitle) ?? trimmedText(summary) ?? '',
    description: trimmedText(description) ?? '',
    country,
  };
}

async function similarApps({ platform, appId, country }: WatchedApp) {
  const { getSimilarApps } = platform === 'google' ? googlePlay : appStore;
  const apps = await getSimilarApps(appId, country);
  return apps.map(({ appId: id, title }) => ({ appId: id, name: title }));
}

/** The first ones of each, so that no seed takes all the room. */
async function suggestionsFor(
  { platform, country }: WatchedApp,
  seeds: readonly string[],
): Promise<string[]> {
  const { getKeywordSuggestions } = platform === 'google' ? googlePlay : appStore;
  const lists = await Promise.all(
    seeds.map((seed) => optional('search suggestions', [], getKeywordSuggestions(seed, country))),
  );
  return Array.from({ length: SUGGESTIONS_A_SEED }, (_, place) =>
    lists.flatMap((list) => normalizeKeyword(list[place]?.term ?? '')),
  ).flat();
}

/** Without its ideas there are still the listing's words and the store's suggestions. */
async function brainstorm(
  { appId, country }: WatchedApp,
  listing: BrainstormedApp,
  { triggerReason = 'initial', themeHint = undefined }: DiscoveryPayload,
): Promise<Candidates> {
  const { title, subtitle, description } = listing;
  const fingerprint = createHash('sha256').update([title, subtitle, description].join('\n'));
  await supabase.from('keyword_brainstorm_runs').insert({
    app_id: appId,
    country,
    trigger_reason: triggerReason,
    theme_hint: themeHint ?? null,
    metadata_fingerprint: fingerprint.digest('hex'),
  });
  // What talks to models is large, and most owners have no key for it.
  const thinking = import('./keyword-brainstorm.ts').then(async (model) =>
    model.judgeTerms(listing, await model.brainstormTerms(listing, themeHint ?? null)),
  );
  const nothing = { relevant: [], worthwhile: new Set<string>() };
  const { relevant, worthwhile } = await optional('the brainstormed keywords', nothing, thinking);
  return { terms: relevant, worthwhile };
}

/** Each term is written down as soon as its search is done. */
async function searchTerms(
  app: WatchedApp,
  { terms, worthwhile }: Candidates,
  haste: ReturnType<typeof hasteOf>,
  onProgress: Progress,
): Promise<void> {
  const endsAt = Date.now() + LONGEST_RUN_MS;
  const others = new Set(app.competitors.map(({ appId }) => appId));
  const failures: unknown[] = [];
  let checked = 0;
  onProgress(checked, terms.length);
  await pMap(terms, SEARCHES_AT_ONCE[haste], async (term) => {
    if (Date.now() > endsAt) return;
    try {
      const isKept = await checkKeyword(app, term, {
        haste,
        isWorthwhile: ({ apps }) =>
          worthwhile.has(term) ||
          apps.slice(0, TELLING_RANK).some(({ appId }) => others.has(appId)),
      });
      if (isKept) await trackKeywordQueryBatched(term, app.country, app.platform);
    } catch (error) {
      log.warn(`"${term}" could not be searched: ${errorMessage(error)}`);
      failures.push(error);
    }
    checked += 1;
    onProgress(checked, terms.length);
  });
  if (failures.length > 0 && failures.length === terms.length) throw failures[0];
}

type RecentBrainstorm = {
  startedAt: string;
  themeHint: string | null;
  metadataFingerprint: string | null;
};

export async function findRecentBrainstorm(of: {
  appId: string;
  country: string;
  reason: DiscoveryReason;
  themeHint: string | null;
  withinDays: number;
}): Promise<RecentBrainstorm | null> {
  const runs = supabase
    .from('keyword_brainstorm_runs')
    .select('started_at, theme_hint, metadata_fingerprint')
    .match({ app_id: of.appId, country: of.country, trigger_reason: of.reason })
    .gte('started_at', timeDaysAgo(of.withinDays))
    .order('started_at', { ascending: false })
    .limit(1);
  const { data: row } = await (of.themeHint === null
    ? runs.is('theme_hint', null)
    : runs.eq('theme_hint', of.themeHint)
  ).maybeSingle();
  return (
    row && {
      startedAt: row.started_at,
      themeHint: row.theme_hint,
      metadataFingerprint: row.metadata_fingerprint,
    }
  );
}
