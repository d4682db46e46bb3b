/** Two months of weekly scans of the company's first app, as if its owner had set them up back then. */

import { createClient } from '@supabase/supabase-js';
import { type HostedService, sessionStorageKey } from '#bridge/hosted-service.ts';
import { scoreAnswers } from '#cofounder/ai-visibility/scores.ts';
import { AI_VISIBILITY_MODEL_SLUGS, type AiVisibilityModel } from '#common/ai-visibility.ts';
import { isoDaysAgo } from '#common/days.ts';
import { ASSISTANTS, assistantAnswer } from './ai-answers.ts';
import { listingsOf } from './app-store-listings.ts';
import type { Company } from './company.ts';
import { appsIn, trackedFor } from './models/visibility-talk.ts';
import { websitesOf } from './web-rankings.ts';

const SCANS = 9;
/** Older answers are known by their scores alone. */
const KEPT_SCANS = 2;
const LAST_SCAN_DAYS_AGO = 3;

const PATHS: Readonly<Record<AiVisibilityModel, string>> = {
  chatgpt: 'chat_gpt',
  claude: 'claude',
  gemini: 'gemini',
  perplexity: 'perplexity',
};

export async function fillAiVisibility(
  hostedService: HostedService,
  company: Company,
): Promise<void> {
  const [app] = company.apps;
  if (!app) return;
  const { createAuthStorage } = await import('#main/account/auth-storage.ts');
  const session = await createAuthStorage().authStorageGet(sessionStorageKey(hostedService));
  const database = createClient(hostedService.databaseUrl, hostedService.databaseKey, {
    global: { headers: { Authorization: `Bearer ${JSON.parse(session ?? '{}').access_token}` } },
  });
  const insert = async (table: string, rows: object[]) => {
    const saved = await database.from(table).insert(rows).select('id');
    if (saved.error) throw saved.error;
    return saved.data.map(({ id }) => id as string & number);
  };
  const owned = { owner_email: company.ownerEmail, app_id: app.appleId, country: 'us' };
  const scanTime = (ago: number) => `${isoDaysAgo(LAST_SCAN_DAYS_AGO + 7 * ago)}T07:30:00Z`;
  const listings = listingsOf(company);
  const trackIdOf = (name: string) =>
    listings.find((one) => one.name.split(':')[0] === name)?.id ?? null;

  const settings = await database.from('ai_visibility_app_settings').insert({
    ...owned,
    language: 'en',
    models: AI_VISIBILITY_MODEL_SLUGS,
    scan_cadence_days: 7,
    last_bootstrap_at: scanTime(SCANS - 1),
    last_scan_at: scanTime(0),
    next_scan_at: scanTime(-1),
  });
  if (settings.error) throw settings.error;
  const tracked = trackedFor(app.category);
  const intentIds = await insert(
    'ai_visibility_intents',
    tracked.map(({ label, description }) => ({
      ...owned,
      label,
      description,
      source: 'generated',
    })),
  );
  const written = tracked.flatMap(({ prompts }, place) =>
    prompts.map((prompt) => ({ ...prompt, intent_id: intentIds[place] })),
  );
  const promptIds = await insert(
    'ai_visibility_prompts',
    written.map((prompt) => ({ ...owned, ...prompt, source: 'generated' })),
  );
  await insert(
    'ai_visibility_app_resolutions',
    listings.slice(0, 15).map(({ id, name, iconUrl }) => ({
      app_name: (name.split(':')[0] ?? name).toLowerCase(),
      country: 'us',
      resolved_track_id: id,
      resolution_meta: { iconUrl },
    })),
  );

  const places = { company, websites: websitesOf(company) };
  for (let ago = SCANS - 1; ago >= 0; ago -= 1) {
    const time = scanTime(ago);
    const day = time.slice(0, 10);
    const answers = written.flatMap((prompt, place) =>
      AI_VISIBILITY_MODEL_SLUGS.map((model) => {
        const path = PATHS[model];
        const task = { user_prompt: prompt.text, model_name: ASSISTANTS[path]?.models.at(-1) };
        const { model_name, items } = assistantAnswer(places, path, task, day);
        const [section] = items.find(({ type }) => type === 'message')?.sections ?? [];
        const text = section?.text ?? '';
        const mentions = appsIn(text).apps.map(({ appName: name, ...mention }) => {
          return { ...mention, name, trackId: trackIdOf(name), isOwnerApp: name === app.name };
        });
        const ids = { prompt_id: promptIds[place], intent_id: prompt.intent_id };
        const row = { ...owned, ...ids, model_slug: model, fetched_at: time };
        const more = { model_id: model_name, citations: section?.annotations ?? [] };
        return { model, promptId: String(place), mentions, row, kept: { raw_text: text, ...more } };
      }),
    );
    const [runId] = await insert('ai_visibility_runs', [
      {
        ...owned,
        trigger_source: ago === SCANS - 1 ? 'bootstrap' : 'schedule',
        models: AI_VISIBILITY_MODEL_SLUGS,
        status: 'completed',
        prompts_total: answers.length,
        answers_ok: answers.length,
        started_at: time,
        completed_at: time.replace('07:30', '07:34'),
      },
    ]);
    await insert(
      'ai_visibility_scores_daily',
      AI_VISIBILITY_MODEL_SLUGS.flatMap((model) =>
        [null, ...intentIds].map((intentId) => {
          const own = answers.filter(
            (one) => one.model === model && (!intentId || one.row.intent_id === intentId),
          );
          const score = scoreAnswers(own);
          return {
            ...owned,
            model_slug: model,
            date: day,
            intent_id: intentId,
            ai_visibility_score: score.score,
            ai_visibility_grade: score.grade,
            visibility_pct: score.visibilityPct,
            sentiment_avg: score.sentimentAvg,
            position_avg: score.positionAvg,
            prompts_total: score.promptsTotal,
            prompts_with_owner: score.promptsWithOwner,
            top_competitors: score.topCompetitors,
          };
        }),
      ),
    );
    if (ago >= KEPT_SCANS) continue;
    const answerIds = await insert(
      'ai_visibility_answers',
      answers.map(({ row, kept }) => ({ ...row, ...kept, run_id: runId, status: 'ok' })),
    );
    await insert(
      'ai_visibility_app_mentions',
      answers.flatMap(({ row, mentions }, place) =>
        mentions.map((mention) => ({
          ...row,
          answer_id: answerIds[place],
          app_name_raw: mention.name,
          resolved_track_id: mention.trackId,
          is_owner_app: mention.isOwnerApp,
          position: mention.position,
          sentiment: mention.sentiment,
          citation_index: mention.citationIndex,
        })),
      ),
    );
  }
}
