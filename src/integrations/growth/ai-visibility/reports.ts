/** What the scans have found, for one app in one storefront and mostly for one assistant. */

import {
  type AiVisibilityApp,
  type AiVisibilityCompetitor,
  type AiVisibilityGrade,
  type AiVisibilityIntent,
  type AiVisibilityModel,
  type AiVisibilityOverview,
  type AiVisibilityRun,
  type AiVisibilityRunDetail,
  type AiVisibilityTrendPoint,
  type AnswerStatus,
  gradeForScore,
  visibilityOf,
} from '#common/ai-visibility.ts';
import { allRows } from '#common/all-rows.ts';
import { unlessRefused } from '#common/database.ts';
import { addDays } from '#common/days.ts';
import { meanOf } from '#common/figures.ts';
import { asArray, asRecord, asText, parseNumber } from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';
import { clipText } from '#common/short-text.ts';
import { supabase } from '#server/database/client.ts';
import { getIconUrlsForTrackIds } from './app-icons.ts';
import {
  type AppInCountry,
  FAILED_ANSWER_STATUSES,
  listIntents,
  mapRunRow,
  type OfAssistant,
  RUN_SELECT,
  scopeOf,
} from './data-model.ts';
import { appsInAnswers, lastAnswersOf } from './given-answers.ts';

const TOP_APPS = 3;
const EXCERPT_CHARS = 181;

/** From -1…1 to 0…100. */
const sentimentToPct = (sentiment: number | null): number | null =>
  sentiment === null ? null : rounded(50 * (sentiment + 1), 1);

const ofAssistant = (app: AppInCountry, model: AiVisibilityModel) => ({
  ...scopeOf(app),
  model_slug: model,
});

export async function getOverview(
  app: AppInCountry,
  model: AiVisibilityModel,
): Promise<AiVisibilityOverview> {
  const { data: scores } = await supabase
    .from('ai_visibility_scores_daily')
    .select('date, sentiment_avg, ai_visibility_score, ai_visibility_grade')
    .match(ofAssistant(app, model))
    .is('intent_id', null)
    .order('date', { ascending: false })
    .limit(2);
  const { data: active } = await supabase
    .from('ai_visibility_intents')
    .select('id')
    .match({ ...scopeOf(app), status: 'active' });
  const [today, before] = scores;
  const score = today?.ai_visibility_score ?? 0;
  const sentimentOf = (row = today) => sentimentToPct(parseNumber(row?.sentiment_avg));
  return {
    appId: app.appId,
    country: app.country,
    modelSlug: model,
    scoredAt: today?.date ?? null,
    visibilityScore: {
      score,
      label: (today?.ai_visibility_grade as AiVisibilityGrade | null) ?? gradeForScore(score),
    },
    sentimentPct: today ? sentimentOf() : null,
    ...(await countIntents(ofAssistant(app, model), today?.date ?? null, active)),
    trend: {
      visibilityScorePrev: before?.ai_visibility_score ?? null,
      sentimentPctPrev: before ? sentimentOf(before) : null,
    },
  };
}

/** An intent that is newer than the scan isn't one in which the app is missing. */
async function countIntents(
  scope: ReturnType<typeof ofAssistant>,
  date: string | null,
  intents: readonly { id: string }[],
): Promise<Pick<AiVisibilityOverview, 'intentsTotal' | 'intentsCovered'>> {
  if (!date) return { intentsTotal: 0, intentsCovered: 0 };
  const { data: asked } = await supabase
    .from('ai_visibility_scores_daily')
    .select('prompts_with_owner')
    .match({ ...scope, date })
    .in(
      'intent_id',
      intents.map(({ id }) => id),
    )
    .gt('prompts_total', 0);
  return {
    intentsTotal: asked.length,
    intentsCovered: asked.filter((row) => (row.prompts_with_owner ?? 0) > 0).length,
  };
}

/** All but the archived ones, newest first, each with its latest scores. */
export async function listIntentsWithMetrics(
  app: AppInCountry,
  model: AiVisibilityModel,
): Promise<AiVisibilityIntent[]> {
  const intents = await listIntents(app);
  if (intents.length === 0) return [];
  const latest = await latestScores(
    app,
    model,
    intents.map(({ id }) => id),
  );
  const icons = await getIconUrlsForTrackIds(
    [...latest.values()].flatMap(({ topApps }) => topApps.map(({ trackId }) => trackId)),
  );
  return intents.map(({ id, label, description, status, source }) => {
    const score = latest.get(id);
    return {
      intentId: id,
      label,
      description,
      status,
      source,
      visibilityPct: score?.visibilityPct ?? null,
      sentimentPct: score?.sentimentPct ?? null,
      positionAvg: score?.positionAvg ?? null,
      promptsTotal: score?.promptsTotal ?? 0,
      topApps: (score?.topApps ?? []).map((top) => ({
        ...top,
        iconUrl: top.trackId ? (icons.get(top.trackId) ?? null) : null,
      })),
    };
  });
}

async function latestScores(
  app: AppInCountry,
  model: AiVisibilityModel,
  intentIds: readonly string[],
) {
  const rows = await allRows((from, to) =>
    supabase
      .from('ai_visibility_scores_daily')
      .select(
        'intent_id, visibility_pct, sentiment_avg, position_avg, prompts_total, top_competitors',
      )
      .match(ofAssistant(app, model))
      .in('intent_id', intentIds)
      .order('date', { ascending: false })
      .order('id')
      .range(from, to),
  );
  const newest = new Map(rows.toReversed().map((row) => [row.intent_id, row]));
  return new Map(
    [...newest].map(([id, row]) => [
      id,
      {
        visibilityPct: row.prompts_total ? parseNumber(row.visibility_pct) : null,
        sentimentPct: sentimentToPct(parseNumber(row.sentiment_avg)),
        positionAvg: parseNumber(row.position_avg),
        promptsTotal: row.prompts_total ?? 0,
        topApps: asArray(row.top_competitors).slice(0, TOP_APPS).flatMap(namedApp),
      },
    ]),
  );
}

function namedApp(value: unknown): Omit<AiVisibilityApp, 'iconUrl'>[] {
  const record = asRecord(value);
  const name = asText(record?.name);
  return name ? [{ name, trackId: asText(record?.trackId), isOwnerApp: false }] : [];
}

/** The apps that the assistant has named at its last scan, the most often first: the owner's has its rank among them. */
export async function listCompetitorBenchmark(
  app: AppInCountry,
  model: AiVisibilityModel,
): Promise<AiVisibilityCompetitor[]> {
  const answers = await lastAnswersOf(app, model);
  const apps = appsInAnswers(answers);
  const icons = await getIconUrlsForTrackIds(apps.map(({ trackId }) => trackId));
  return apps.map(({ trackId, name, isOwnerApp, places, intents }) => ({
    trackId: trackId ?? (isOwnerApp ? app.appId : null),
    name,
    iconUrl: trackId ? (icons.get(trackId) ?? null) : null,
    appearancesTotal: places.length,
    intentsCovered: intents.size,
    positionAvg: rounded(meanOf(places) ?? 0, 2),
    visibilityPct: rounded(visibilityOf(places, answers.length), 1),
    ...(isOwnerApp && { isOwnerApp: true as const }),
  }));
}

/** Back from the last scan, the oldest first; of the whole app unless an intent is named. */
export async function listVisibilityTrend(
  app: AppInCountry,
  model: AiVisibilityModel,
  windowDays = 30,
  intentId: string | null = null,
): Promise<AiVisibilityTrendPoint[]> {
  const days = Math.min(Math.max(Math.floor(windowDays), 1), 365);
  const { data: newest } = await supabase
    .from('ai_visibility_scores_daily')
    .select('date')
    .match(ofAssistant(app, model))
    .order('date', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (!newest) return [];
  const scores = supabase
    .from('ai_visibility_scores_daily')
    .select(
      'date, ai_visibility_score, visibility_pct, sentiment_avg, position_avg, prompts_total, prompts_with_owner',
    )
    .match(ofAssistant(app, model))
    .gt('date', addDays(newest.date, -days))
    .order('date');
  const answer = await unlessRefused(
    'no such value',
    intentId ? scores.eq('intent_id', intentId) : scores.is('intent_id', null),
  );
  return (answer?.data ?? []).map((row) => ({
    date: row.date,
    visibilityScore: row.ai_visibility_score ?? 0,
    visibilityPct: parseNumber(row.visibility_pct) ?? 0,
    sentimentPct: sentimentToPct(parseNumber(row.sentiment_avg)),
    positionAvg: parseNumber(row.position_avg),
    promptsTotal: row.prompts_total ?? 0,
    promptsWithOwner: row.prompts_with_owner ?? 0,
  }));
}

/** Newest first. */
export async function listAiVisibilityRuns(
  app: AppInCountry,
  limit = 30,
): Promise<AiVisibilityRun[]> {
  const { data } = await supabase
    .from('ai_visibility_runs')
    .select(RUN_SELECT)
    .match(scopeOf(app))
    .order('started_at', { ascending: false })
    .limit(Math.min(Math.max(Math.floor(limit), 1), 100));
  const runs = data.map(mapRunRow);
  const failing = runs.filter(
    ({ answersFailed, status }) => answersFailed > 0 || status === 'running',
  );
  const failures = await failuresByModel(failing.map(({ id }) => id));
  return runs.map((run) => ({ ...run, failuresByModel: failures.get(run.id) ?? {} }));
}

async function failuresByModel(runIds: readonly string[]) {
  const failures = new Map<string, Partial<Record<AiVisibilityModel, number>>>();
  if (runIds.length === 0) return failures;
  const answers = await allRows((from, to) =>
    supabase
      .from('ai_visibility_answers')
      .select('run_id, model_slug')
      .in('run_id', runIds)
      .in('status', FAILED_ANSWER_STATUSES)
      .order('id')
      .range(from, to)
      .overrideTypes<OfAssistant>(),
  );
  for (const { run_id: run, model_slug: model } of answers) {
    const counts = failures.getOrInsertComputed(run, () => ({}));
    counts[model] = (counts[model] ?? 0) + 1;
  }
  return failures;
}

/** Null for a run that the app hasn't in that country. */
export async function getAiVisibilityRunDetail(
  app: AppInCountry,
  runId: string,
): Promise<AiVisibilityRunDetail | null> {
  const found = await unlessRefused(
    'no such value',
    supabase
      .from('ai_visibility_runs')
      .select(RUN_SELECT)
      .match({ ...scopeOf(app), id: runId })
      .maybeSingle(),
  );
  if (!found?.data) return null;
  const answers = await allRows((from, to) =>
    supabase
      .from('ai_visibility_answers')
      .select('id, prompt_id, intent_id, model_slug, status, fetched_at, raw_text')
      .eq('run_id', runId)
      .order('fetched_at')
      .order('id')
      .range(from, to)
      .overrideTypes<OfAssistant & { status: AnswerStatus }>(),
  );
  const [prompts, intents, mentions] = await Promise.all([
    textsOfPrompts(answers.map(({ prompt_id: id }) => id)),
    labelsOfIntents(answers.map(({ intent_id: id }) => id)),
    allRows((from, to) =>
      supabase
        .from('ai_visibility_app_mentions')
        .select('answer_id, is_owner_app')
        .in(
          'answer_id',
          answers.map(({ id }) => id),
        )
        .order('id')
        .range(from, to),
    ),
  ]);
  const mentionsOf = Map.groupBy(mentions, ({ answer_id: id }) => id);
  return {
    run: mapRunRow(found.data),
    answers: answers.map((answer) => {
      const named = mentionsOf.get(answer.id) ?? [];
      return {
        answerId: String(answer.id),
        promptId: answer.prompt_id ?? '',
        promptText: prompts.get(answer.prompt_id) ?? '',
        intentId: answer.intent_id ?? '',
        intentLabel: intents.get(answer.intent_id) ?? '',
        modelSlug: answer.model_slug,
        status: answer.status,
        fetchedAt: answer.fetched_at,
        excerpt: clipText(answer.raw_text ?? '', EXCERPT_CHARS),
        mentionsCount: named.length,
        ownerMentioned: named.some((mention) => mention.is_owner_app),
      };
    }),
  };
}

const known = (ids: readonly (string | null)[]): string[] =>
  [...new Set(ids)].filter((id) => id !== null);

export async function textsOfPrompts(ids: readonly (string | null)[]) {
  const { data } = await supabase
    .from('ai_visibility_prompts')
    .select('id, text')
    .in('id', known(ids));
  return new Map<string | null, string>(data.map(({ id, text }) => [id, text]));
}

export async function labelsOfIntents(ids: readonly (string | null)[]) {
  const { data } = await supabase
    .from('ai_visibility_intents')
    .select('id, label')
    .in('id', known(ids));
  return new Map<string | null, string>(data.map(({ id, label }) => [id, label]));
}
