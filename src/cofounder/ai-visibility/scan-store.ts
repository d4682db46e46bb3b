/** What a scan reads and writes. */

import type { AiVisibilityModel, AnswerStatus } from '#common/ai-visibility.ts';
import { allRows } from '#common/all-rows.ts';
import { type NewRow, type RowChanges, type TableRow, unlessRefused } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { parseNumber } from '#common/loose-values.ts';
import type { AssistantAnswer } from '#integrations/growth/ai-visibility/assistants.ts';
import {
  type AppInCountry,
  FAILED_ANSWER_STATUSES,
  scopeOf,
} from '#integrations/growth/ai-visibility/data-model.ts';
import { mentionsOf } from '#integrations/growth/ai-visibility/given-answers.ts';
import { supabase } from '#server/database/client.ts';
import type { ScoredMention, VisibilityScore } from './scores.ts';

export type ScannedPrompt = { id: string; text: string; intentId: string };

export type Scan = AppInCountry & { runId: string };

export async function changeRun(
  id: string,
  changes: RowChanges<'ai_visibility_runs'>,
): Promise<void> {
  await supabase.from('ai_visibility_runs').update(changes).eq('id', id);
}

/** The active prompts of active intents. */
export async function loadPrompts(app: AppInCountry): Promise<ScannedPrompt[]> {
  const active = { ...scopeOf(app), status: 'active' };
  const { data: intents } = await supabase.from('ai_visibility_intents').select('id').match(active);
  const { data } = await supabase
    .from('ai_visibility_prompts')
    .select('id, text, intent_id')
    .match(active)
    .in(
      'intent_id',
      intents.map(({ id }) => id),
    )
    .order('created_at')
    .order('id');
  return data.flatMap(({ id, text, intent_id: intentId }) =>
    intentId ? [{ id, text, intentId }] : [],
  );
}

type KeptAnswer = {
  prompt: ScannedPrompt;
  model: AiVisibilityModel;
  status: AnswerStatus;
  answer: AssistantAnswer | null;
};

export async function keepAnswer(
  { runId, ...app }: Scan,
  { prompt, model, status, answer }: KeptAnswer,
): Promise<number> {
  const { data } = await supabase
    .from('ai_visibility_answers')
    .insert({
      ...scopeOf(app),
      run_id: runId,
      prompt_id: prompt.id,
      intent_id: prompt.intentId,
      model_slug: model,
      status,
      ...(answer && {
        raw_text: answer.text,
        model_id: answer.modelId,
        citations: answer.citations,
      }),
    })
    .select('id')
    .single();
  return data.id;
}

export type FoundMention = ScoredMention & { citationIndex: number | null };

export async function keepMentions(
  app: AppInCountry,
  of: { answerId: number; prompt: ScannedPrompt; model: AiVisibilityModel },
  mentions: readonly FoundMention[],
): Promise<void> {
  if (mentions.length === 0) return;
  await supabase.from('ai_visibility_app_mentions').insert(
    mentions.map(
      (mention): NewRow<'ai_visibility_app_mentions'> => ({
        ...scopeOf(app),
        answer_id: of.answerId,
        prompt_id: of.prompt.id,
        intent_id: of.prompt.intentId,
        model_slug: of.model,
        app_name_raw: mention.name,
        resolved_track_id: mention.trackId,
        is_owner_app: mention.isOwnerApp,
        position: mention.position,
        sentiment: mention.sentiment,
        citation_index: mention.citationIndex,
      }),
    ),
  );
}

export const answerKey = (promptId: string | null, model: string): string => `${promptId} ${model}`;

/** What a scan had brought before it was interrupted, by `answerKey`; what had failed is asked again. */
export async function takeUpAnswers(
  runId: string,
): Promise<ReadonlyMap<string, readonly FoundMention[]>> {
  await supabase
    .from('ai_visibility_answers')
    .delete()
    .eq('run_id', runId)
    .in('status', FAILED_ANSWER_STATUSES);
  const answers = await allRows((from, to) =>
    supabase
      .from('ai_visibility_answers')
      .select('id, prompt_id, model_slug')
      .eq('run_id', runId)
      .order('id')
      .range(from, to),
  );
  const mentions = await mentionsOf(answers.map(({ id }) => id));
  const named = Map.groupBy(mentions, ({ answer_id: id }) => id);
  return new Map(
    answers.map(({ id, prompt_id: promptId, model_slug: model }) => [
      answerKey(promptId, model),
      (named.get(id) ?? []).map(foundMention),
    ]),
  );
}

const foundMention = (row: TableRow<'ai_visibility_app_mentions'>): FoundMention => ({
  name: row.app_name_raw,
  trackId: row.resolved_track_id,
  isOwnerApp: row.is_owner_app,
  position: row.position,
  sentiment: parseNumber(row.sentiment),
  citationIndex: row.citation_index,
});

/** A second scan on the same day takes the place of the first. */
export async function keepScores(
  app: AppInCountry,
  scores: readonly {
    model: AiVisibilityModel;
    /** Null for the whole app. */
    intentId: string | null;
    score: VisibilityScore;
  }[],
): Promise<void> {
  const date = isoDaysAgo(0);
  await supabase.from('ai_visibility_scores_daily').upsert(
    scores.map(({ model, intentId, score }) => ({
      ...scopeOf(app),
      model_slug: model,
      date,
      intent_id: intentId,
      ai_visibility_score: score.score,
      ai_visibility_grade: score.grade,
      visibility_pct: score.visibilityPct,
      sentiment_avg: score.sentimentAvg,
      position_avg: score.positionAvg,
      prompts_total: score.promptsTotal,
      prompts_with_owner: score.promptsWithOwner,
      top_competitors: score.topCompetitors,
    })),
    { onConflict: 'owner_email,app_id,country,model_slug,date,intent_id' },
  );
}

/** Null for a run that the owner doesn't have. */
export async function findRun(ownerEmail: string, id: string) {
  const found = await unlessRefused(
    'no such value',
    supabase
      .from('ai_visibility_runs')
      .select('id, app_id, country, trigger_source, models, status')
      .match({ owner_email: ownerEmail, id })
      .maybeSingle(),
  );
  return found?.data ?? null;
}

/** Earlier mentions of the same names get the id too. */
export async function keepTrackIds(
  app: AppInCountry,
  names: readonly string[],
  trackId: string,
): Promise<void> {
  await supabase
    .from('ai_visibility_app_mentions')
    .update({ resolved_track_id: trackId })
    .match(scopeOf(app))
    .in('app_name_raw', names)
    .is('resolved_track_id', null);
}
