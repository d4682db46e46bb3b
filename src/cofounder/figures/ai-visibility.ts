/** How AI assistants see an app: how often they name it when somebody asks for one of its kind. */

import type {
  AiVisibilityCompetitor,
  AiVisibilityIntent,
  AiVisibilityModel,
  AiVisibilityOverview,
} from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { asArray, asRecord } from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';
import { orvantaApiFetch } from '#server/web-api.ts';
import type { AppInStore } from './keyword-movers.ts';

type Competitor = Pick<
  AiVisibilityCompetitor,
  'name' | 'trackId' | 'appearancesTotal' | 'intentsCovered' | 'visibilityPct'
>;

type Intent = Pick<AiVisibilityIntent, 'intentId' | 'label' | 'sentimentPct' | 'positionAvg'> & {
  visibilityPct: number;
};

export type AiVisibilitySnapshot = {
  modelSlug: string;
  /** 0 to 100. */
  overallScore: number;
  overallGrade: string;
  intentsTotal: number;
  intentsCovered: number;
  intentCoveragePct: number;
  sentimentPct: number | null;
  sentimentPctPrior: number | null;
  scorePrior: number | null;
  lastScanAt: string | null;
  topCompetitors: Competitor[];
  topIntents: Intent[];
  bottomIntents: Intent[];
};

const TOP_COMPETITORS = 5;
const TOP_INTENTS = 3;

/** One an assistant that the app was scanned with, in their order. */
export async function getAiVisibility(
  app: AppInStore,
  { models, lastScanAt }: { models: readonly AiVisibilityModel[]; lastScanAt: string | null },
): Promise<AiVisibilitySnapshot[]> {
  const snapshots = await Promise.all(models.map((model) => snapshotOf(app, model, lastScanAt)));
  return snapshots.filter((snapshot) => snapshot !== null);
}

async function snapshotOf(
  { ownerEmail, appId, country }: AppInStore,
  model: AiVisibilityModel,
  lastScanAt: string | null,
): Promise<AiVisibilitySnapshot | null> {
  const asked = { appId, country, model };
  const [reply, allIntents, competitors] = await Promise.all([
    orvantaApiFetch(aiVisibilityRoutes.getOverview, asked, ownerEmail),
    orvantaApiFetch(aiVisibilityRoutes.listIntents, asked, ownerEmail),
    orvantaApiFetch(aiVisibilityRoutes.listCompetitors, asked, ownerEmail),
  ]);
  const overview = asRecord(reply) as Partial<AiVisibilityOverview> | null;
  // "0, poor" of an app that was never scored would pass for a finding.
  if (!overview?.scoredAt || !overview.visibilityScore || !overview.trend) return null;
  const { intentsTotal = 0, intentsCovered = 0, visibilityScore, trend } = overview;
  const intents = (asArray(allIntents) as AiVisibilityIntent[])
    .filter(({ status }) => status === 'active')
    .flatMap(({ intentId, label, visibilityPct, sentimentPct, positionAvg }) =>
      // Of one that is new nobody knows whether it is weak.
      visibilityPct === null ? [] : { intentId, label, visibilityPct, sentimentPct, positionAvg },
    );
  const byVisibility = (sign: 1 | -1) =>
    intents
      .toSorted((one, other) => sign * (one.visibilityPct - other.visibilityPct))
      .slice(0, TOP_INTENTS);
  return {
    modelSlug: model,
    overallScore: visibilityScore.score,
    overallGrade: visibilityScore.label,
    intentsTotal,
    intentsCovered,
    intentCoveragePct: intentsTotal > 0 ? rounded((100 * intentsCovered) / intentsTotal, 1) : 0,
    sentimentPct: overview.sentimentPct ?? null,
    sentimentPctPrior: trend.sentimentPctPrev,
    scorePrior: trend.visibilityScorePrev,
    lastScanAt: lastScanAt ?? overview.scoredAt,
    topCompetitors: (asArray(competitors) as AiVisibilityCompetitor[])
      .slice(0, TOP_COMPETITORS)
      .map(({ name, trackId, appearancesTotal, intentsCovered: covered, visibilityPct }) => ({
        name,
        trackId,
        appearancesTotal,
        intentsCovered: covered,
        visibilityPct,
      })),
    topIntents: byVisibility(-1),
    bottomIntents: byVisibility(1),
  };
}
