/** Where an app stands in its store's search for one keyword. */

import { keywordRoutes } from '#common/api/keywords.ts';
import type { KeywordMoverLists } from '#common/keyword-movers.ts';
import { asArray, asRecord, fieldsOf } from '#common/loose-values.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { orvantaApiFetch } from '#server/web-api.ts';
import { type AppInStore, getKeywordMovers } from './keyword-movers.ts';

const MOVEMENTS = [
  ['topGainers', 'gained'],
  ['topLosers', 'lost'],
  ['newEntries', 'newly ranked'],
  ['droppedOut', 'dropped out'],
] as const;

/** As a tool answers it. */
export function keywordRankFromMovers(
  movers: KeywordMoverLists,
  keyword: string,
  period: string,
  country: string,
) {
  const wanted = keyword.toLowerCase().trim();
  for (const [list, movement] of MOVEMENTS) {
    const found = movers[list].find((mover) => mover.keyword.toLowerCase() === wanted);
    if (!found) continue;
    const { rankBefore, rankAfter, delta, volume } = found;
    const isNew = rankBefore === null;
    return {
      keyword: found.keyword,
      country,
      rank: rankAfter,
      rankBefore,
      delta: isNew ? null : delta,
      movement,
      volume,
      period,
      ...(isNew && {
        note: `No rank ${period} ago (newly ranked or newly tracked), so there is no ${period} change to report.`,
      }),
    };
  }
  const note = `not in ${period} movers — keyword may be stable or untracked`;
  return { keyword, country, period, note };
}

/**
 * A term that hasn't moved isn't among the movers: its place is then that of the last measurement, as on
 * the app's page. Answers an error where nobody knows it.
 */
export async function lookUpKeywordRank(app: AppInStore, keyword: string, period: string) {
  const movers = await getKeywordMovers(app, period);
  const moved = movers && keywordRankFromMovers(movers, keyword, period, app.country);
  if (moved && 'rank' in moved) return moved;
  return (
    (await lastMeasurement(app, keyword)) ??
    moved ?? { error: "The keyword's rank can't be read just now." }
  );
}

async function lastMeasurement({ ownerEmail, appId, country }: AppInStore, keyword: string) {
  const { platform, storeAppId } = await resolveAppListing(ownerEmail, appId);
  const asked = { appId: storeAppId, keyword, country, platform, days: 30 };
  const trend = await orvantaApiFetch(keywordRoutes.getTrend, asked, ownerEmail);
  const { history, rankChange7d } = fieldsOf(trend);
  const newest = asRecord(asArray(history).at(-1));
  if (!newest) return null;
  const { rank, date: measuredAt } = newest;
  return {
    keyword,
    country,
    rank: rank ?? null,
    measuredAt,
    placesGained7d: rankChange7d ?? null,
    ...(typeof rank !== 'number' && { note: "The store's search doesn't show the app for it." }),
  };
}
