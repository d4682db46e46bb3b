/** What an assistant answered at the last scan: the scores and everything beside them rest on the same answers. */

import type { AiVisibilityModel, Citation } from '#common/ai-visibility.ts';
import { allRows } from '#common/all-rows.ts';
import type { TableRow } from '#common/database.ts';
import { asArray, asText, fieldsOf } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { type AppInCountry, GIVEN_ANSWER_STATUSES, scopeOf } from './data-model.ts';

export type NamedApp = {
  trackId: string | null;
  name: string;
  isOwnerApp: boolean;
  /** From 1. */
  place: number;
};

export type GivenAnswer = {
  intentId: string | null;
  promptId: string | null;
  model: AiVisibilityModel;
  citations: Citation[];
  apps: NamedApp[];
};

/** An assistant that was down at an app's last scan has answered at an earlier one. */
const LOOKED_AT_SCANS = 30;

export async function lastAnswersOf(
  app: AppInCountry,
  model: AiVisibilityModel,
): Promise<GivenAnswer[]> {
  const { data: scored } = await supabase
    .from('ai_visibility_runs')
    .select('id')
    .match(scopeOf(app))
    .neq('status', 'failed')
    .not('completed_at', 'is', null)
    .order('started_at', { ascending: false })
    .limit(LOOKED_AT_SCANS);
  const { data: newest } = await supabase
    .from('ai_visibility_answers')
    .select('run_id')
    .eq('model_slug', model)
    .in('status', GIVEN_ANSWER_STATUSES)
    .in(
      'run_id',
      scored.map(({ id }) => id),
    )
    .order('fetched_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (!newest) return [];
  const answers = await allRows((from, to) =>
    supabase
      .from('ai_visibility_answers')
      .select('id, intent_id, prompt_id, citations')
      .match({ run_id: newest.run_id, model_slug: model })
      .in('status', GIVEN_ANSWER_STATUSES)
      .order('id')
      .range(from, to),
  );
  const mentions = await mentionsOf(answers.map(({ id }) => id));
  const named = Map.groupBy(mentions, ({ answer_id: id }) => id);
  return answers.map((answer) => ({
    intentId: answer.intent_id,
    promptId: answer.prompt_id,
    model,
    citations: citationsOf(answer.citations),
    apps: (named.get(answer.id) ?? []).map((mention, order) => ({
      trackId: mention.resolved_track_id,
      name: mention.app_name_raw,
      isOwnerApp: mention.is_owner_app,
      place: mention.position ?? order + 1,
    })),
  }));
}

export const citationsOf = (value: unknown): Citation[] =>
  asArray(value)
    .map(fieldsOf)
    .map(({ url, title }) => ({ url: asText(url) ?? '', title: asText(title) }));

/** In the order in which the answers name the apps. */
export async function mentionsOf(
  answerIds: readonly number[],
): Promise<TableRow<'ai_visibility_app_mentions'>[]> {
  if (answerIds.length === 0) return [];
  return allRows((from, to) =>
    supabase
      .from('ai_visibility_app_mentions')
      .select()
      .in('answer_id', answerIds)
      .order('id')
      .range(from, to),
  );
}

type AppInAnswers = Omit<NamedApp, 'place'> & {
  /** One for each answer that names it. */
  places: number[];
  intents: Set<string | null>;
};

/** However its name is written, the store's id tells an app from others. */
export function appsInAnswers(answers: readonly GivenAnswer[]): AppInAnswers[] {
  const found = new Map<string, AppInAnswers>();
  for (const { apps, intentId } of answers) {
    const inAnswer = new Set<string>();
    for (const { place, ...app } of apps) {
      const key = app.isOwnerApp ? 'owner' : (app.trackId ?? `name:${app.name.toLowerCase()}`);
      if (inAnswer.has(key)) continue;
      inAnswer.add(key);
      const known = found.getOrInsertComputed(key, () => ({
        ...app,
        places: [],
        intents: new Set(),
      }));
      known.trackId ??= app.trackId;
      known.places.push(place);
      known.intents.add(intentId);
    }
  }
  return [...found.values()].sort((one, other) => other.places.length - one.places.length);
}
