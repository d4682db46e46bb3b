/** How visible an app was in one assistant's answers: over one intent, or over all. */

import { type AiVisibilityGrade, gradeForScore, visibilityOf } from '#common/ai-visibility.ts';
import { meanOfKnown, sumOf } from '#common/figures.ts';
import { rounded } from '#common/rounded.ts';

export type ScoredMention = {
  name: string;
  trackId: string | null;
  isOwnerApp: boolean;
  position: number | null;
  sentiment: number | null;
};

export type ScoredAnswer = { promptId: string; mentions: readonly ScoredMention[] };

export type VisibilityScore = {
  score: number;
  grade: AiVisibilityGrade;
  visibilityPct: number;
  sentimentAvg: number | null;
  positionAvg: number | null;
  promptsTotal: number;
  promptsWithOwner: number;
  /** Other apps, the most named first. */
  topCompetitors: { trackId: string | null; name: string }[];
};

const TOP_COMPETITORS = 5;

/** Where an answer was no list, its order stands for the places. */
function ownPlace({ mentions }: ScoredAnswer): number | null {
  const order = mentions.findIndex(({ isOwnerApp }) => isOwnerApp);
  return order < 0 ? null : (mentions[order]?.position ?? order + 1);
}

export function scoreAnswers(answers: readonly ScoredAnswer[]): VisibilityScore {
  const places = answers.map(ownPlace);
  const visibility = visibilityOf(
    places.filter((place) => place !== null),
    answers.length,
  );
  const visibilityPct = rounded(visibility, 1);
  // From the share that pages show beside it: 62.5 % isn't a score of 62.
  const score = Math.round(visibilityPct);
  const own = answers.flatMap(
    ({ mentions }) => mentions.find(({ isOwnerApp }) => isOwnerApp) ?? [],
  );
  return {
    score,
    grade: gradeForScore(score),
    visibilityPct,
    sentimentAvg: roundedOrNull(meanOfKnown(own.map(({ sentiment }) => sentiment))),
    positionAvg: roundedOrNull(meanOfKnown(places)),
    promptsTotal: new Set(answers.map(({ promptId }) => promptId)).size,
    promptsWithOwner: sumOf(places.map((place) => (place ? 1 : 0))),
    topCompetitors: mostNamed(answers),
  };
}

const roundedOrNull = (value: number | null) => (value === null ? null : rounded(value, 3));

function mostNamed(answers: readonly ScoredAnswer[]): VisibilityScore['topCompetitors'] {
  const others = answers.flatMap(({ mentions }) =>
    mentions.filter(({ isOwnerApp }) => !isOwnerApp),
  );
  const byApp = Map.groupBy(others, ({ trackId, name }) => trackId ?? name.toLowerCase());
  return [...byApp.values()]
    .sort((one, other) => other.length - one.length)
    .slice(0, TOP_COMPETITORS)
    .flatMap(([first]) => (first ? [{ trackId: first.trackId, name: first.name }] : []));
}
