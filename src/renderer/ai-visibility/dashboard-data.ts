/** What all assistants say of the app and its competitors, in one ranking. */

import {
  AI_VISIBILITY_MODEL_SLUGS,
  type AiVisibilityCompetitor,
  type AiVisibilityIntent,
  type AiVisibilityModel,
  type AiVisibilityOverview,
} from '#common/ai-visibility.ts';
import { meanOf, sumOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';

export type DashboardCompetitor = {
  key: string;
  trackId: string | null;
  name: string;
  iconUrl: string | null;
  /** The mean of all assistants, as the owner's score is. */
  visibilityPct: number;
  /** From 1. */
  rank: number;
  isOwner: boolean;
  appearancesByModel: Record<AiVisibilityModel, number>;
  totalAppearances: number;
};

/** How much of all that is said about competitors comes from one assistant. */
export type PlatformShare = { model: AiVisibilityModel; total: number; pct: number };

export type DashboardKpis = {
  totalCompetitors: number;
  yourVisibilityScore: number;
  visibilityScoreDelta: number | null;
  yourRank: number | null;
  /** The owner's app included. */
  rankTotal: number;
  sharedPrompts: number;
};

export type DashboardData = {
  /** By rank. */
  competitors: DashboardCompetitor[];
  /** By appearances. */
  leaderboard: DashboardCompetitor[];
  platforms: PlatformShare[];
  kpis: DashboardKpis;
};

type ByModel<Value> = Readonly<Partial<Record<AiVisibilityModel, Value>>>;

const LEADERBOARD_LENGTH = 12;

/** One for an app, whichever assistant names it; the store's id tells it from others of its name. */
const competitorKey = ({ trackId, name }: AiVisibilityCompetitor): string =>
  trackId ?? `name:${name.trim().toLowerCase()}`;

export function buildDashboardData(
  competitorsByModel: ByModel<readonly AiVisibilityCompetitor[]>,
  overviewsByModel: ByModel<AiVisibilityOverview>,
  intents: readonly AiVisibilityIntent[] | undefined,
  ownerTrackId: string | null,
): DashboardData {
  const scored = AI_VISIBILITY_MODEL_SLUGS.flatMap((model) => overviewsByModel[model] ?? []).filter(
    ({ scoredAt }) => scoredAt !== null,
  );
  const score = Math.round(meanOf(scored.map((one) => one.visibilityScore.score)) ?? 0);
  const competitors = mergeCompetitors(competitorsByModel, ownerTrackId, {
    assistants: scored.length,
    ownerScore: score,
  });
  const before = meanOf(scored.flatMap(({ trend }) => trend.visibilityScorePrev ?? []));
  return {
    competitors,
    leaderboard: competitors
      .toSorted((one, other) => other.totalAppearances - one.totalAppearances)
      .slice(0, LEADERBOARD_LENGTH),
    platforms: sharesOf(competitorsByModel),
    kpis: {
      totalCompetitors: competitors.filter(({ isOwner }) => !isOwner).length,
      yourVisibilityScore: score,
      visibilityScoreDelta: before === null ? null : rounded(score - before, 1),
      yourRank: competitors.find(({ isOwner }) => isOwner)?.rank ?? null,
      rankTotal: competitors.length,
      sharedPrompts: intents
        ? sumOf(intents.map(({ promptsTotal }) => promptsTotal))
        : sumOf(scored.map(({ intentsCovered }) => intentsCovered)),
    },
  };
}

function mergeCompetitors(
  byModel: ByModel<readonly AiVisibilityCompetitor[]>,
  ownerTrackId: string | null,
  { assistants, ownerScore }: { assistants: number; ownerScore: number },
): DashboardCompetitor[] {
  const merged = new Map<string, Omit<DashboardCompetitor, 'rank' | 'totalAppearances'>>();
  for (const model of AI_VISIBILITY_MODEL_SLUGS) {
    for (const row of byModel[model] ?? []) {
      const key = competitorKey(row);
      const app = merged.getOrInsertComputed(key, () => ({
        key,
        trackId: row.trackId,
        name: row.name,
        iconUrl: null,
        visibilityPct: 0,
        isOwner: ownerTrackId !== null && row.trackId === ownerTrackId,
        appearancesByModel: { chatgpt: 0, claude: 0, gemini: 0, perplexity: 0 },
      }));
      app.appearancesByModel[model] = row.appearancesTotal;
      app.visibilityPct += row.visibilityPct / Math.max(assistants, 1);
      app.iconUrl ??= row.iconUrl;
      app.isOwner ||= row.isOwnerApp === true;
    }
  }
  return (
    [...merged.values()]
      // It is rounded where it is stored.
      .map((app) => (app.isOwner ? { ...app, visibilityPct: ownerScore } : app))
      .sort((one, other) => other.visibilityPct - one.visibilityPct)
      .map((app, place) => ({
        ...app,
        rank: place + 1,
        totalAppearances: sumOf(Object.values(app.appearancesByModel)),
      }))
  );
}

function sharesOf(byModel: ByModel<readonly AiVisibilityCompetitor[]>): PlatformShare[] {
  const totals = AI_VISIBILITY_MODEL_SLUGS.map((model) => {
    const others = (byModel[model] ?? []).filter(({ isOwnerApp }) => !isOwnerApp);
    return { model, total: sumOf(others.map(({ appearancesTotal }) => appearancesTotal)) };
  });
  const all = sumOf(totals.map(({ total }) => total)) || 1;
  return totals
    .map((share) => ({ ...share, pct: Math.round((100 * share.total) / all) }))
    .sort((one, other) => other.total - one.total);
}
