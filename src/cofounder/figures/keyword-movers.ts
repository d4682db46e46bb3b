/** How an app's places in its store's search have changed, as the hosted service has recorded them. */

import { ownRankRoutes } from '#common/api/keywords.ts';
import type { KeywordMover, KeywordMovers } from '#common/keyword-movers.ts';
import { asArray, fieldsOf, type LooseRecord, parseNumber } from '#common/loose-values.ts';
import {
  buildGoogleVisibility,
  getGoogleKeywordMovers,
  loadGoogleKeywordRankWindow,
} from '#integrations/keywords/google-play-keywords.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { orvantaApiFetch } from '#server/web-api.ts';

export type AppInStore = { ownerEmail: string; appId: string; country: string };

const DEFAULT_DAYS = 7;

/** Null where nobody can tell. */
export async function getKeywordMovers(
  { ownerEmail, appId, country }: AppInStore,
  period = '7d',
): Promise<KeywordMovers | null> {
  const { platform, storeAppId } = await resolveAppListing(ownerEmail, appId);
  if (platform === 'google') return getGoogleKeywordMovers(storeAppId, country, period);
  const days = Number(/^(\d+)d$/.exec(period)?.[1]) || DEFAULT_DAYS;
  const reply = await orvantaApiFetch(
    ownRankRoutes.getMovers,
    { appId, country, days },
    ownerEmail,
  );
  if (!reply) return null;

  const found = fieldsOf(reply);
  const counts = fieldsOf(found.summary);
  const movers = (list: string) => asArray(found[list]).map((entry) => moverOf(fieldsOf(entry)));
  const lists = {
    topGainers: movers('topGainers'),
    topLosers: movers('topLosers'),
    newEntries: movers('newEntries'),
    droppedOut: movers('droppedOut'),
  };
  return {
    period: `${days}d`,
    summary: {
      gainers: parseNumber(counts.gainers) ?? lists.topGainers.length,
      losers: parseNumber(counts.losers) ?? lists.topLosers.length,
      newEntries: parseNumber(counts.newEntries) ?? lists.newEntries.length,
      droppedOut: parseNumber(counts.droppedOut) ?? lists.droppedOut.length,
    },
    ...lists,
  };
}

function moverOf(entry: LooseRecord): KeywordMover {
  const [before, after] = [parseNumber(entry.previousRank), parseNumber(entry.currentRank)];
  const gained = before !== null && after !== null ? before - after : 0;
  return {
    keyword: String(entry.keyword),
    rankBefore: before,
    rankAfter: after ?? 0,
    delta: parseNumber(entry.rankChange) ?? gained,
    volume: parseNumber(entry.volumeScore),
  };
}

const VISIBILITY_DAYS = 7;

/** How visible its places make the app, as the service or the newest readings tell it. */
export async function getVisibility({ ownerEmail, appId, country }: AppInStore): Promise<unknown> {
  const { platform, storeAppId } = await resolveAppListing(ownerEmail, appId);
  if (platform === 'google') {
    return buildGoogleVisibility(
      await loadGoogleKeywordRankWindow(storeAppId, country, VISIBILITY_DAYS),
    );
  }
  return orvantaApiFetch(ownRankRoutes.getVisibility, { appId, country }, ownerEmail);
}
