/** What was done for an app, with its figures before and, once measured, what came of it. */

import type { StoredEpisode } from '#common/api/memory.ts';
import { camelCased } from '#common/camel-cased.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { embeddingOf, episodeEmbedInput } from './embeddings.ts';
import { findTexts } from './find-texts.ts';

export type MemoryEpisode = {
  id: string;
  ownerEmail: string;
  appId: string;
  /** The applied action; null for an imported episode. */
  actionId: string | null;
  summary: string;
  /** Null until it is measured. */
  observedOutcome: string | null;
  metricBefore: LooseRecord | null;
  metricAfter: LooseRecord | null;
  outcomeObservedAt: string | null;
  followUpRunId: string | null;
  createdAt: string;
};

type EpisodeRow = Omit<StoredEpisode, 'import_batch_id'>;

const COLUMNS =
  'id, owner_email, app_id, action_id, summary, observed_outcome, metric_before, metric_after, outcome_observed_at, follow_up_run_id, created_at';

/** What a search by meaning doesn't tell. */
const WITHOUT_DETAILS = { action_id: null, follow_up_run_id: null, created_at: '' };

const toEpisode = (row: EpisodeRow): MemoryEpisode => camelCased(row);

export async function insertEpisode(episode: {
  ownerEmail: string;
  appId: string;
  actionId: string | null;
  summary: string;
  metricBefore?: LooseRecord | null;
}): Promise<MemoryEpisode> {
  const { data } = await supabase
    .from('cofounder_memory_episodes')
    .insert({
      owner_email: episode.ownerEmail,
      app_id: episode.appId,
      action_id: episode.actionId,
      summary: episode.summary,
      metric_before: episode.metricBefore ?? null,
      embedding: await embeddingOf(episode.ownerEmail, episodeEmbedInput(episode.summary)),
    })
    .select(COLUMNS)
    .overrideTypes<EpisodeRow>()
    .single();
  return toEpisode(data);
}

/** What the action brought, where an episode tells of it. */
export async function recordEpisodeOutcome(measured: {
  ownerEmail: string;
  actionId: string;
  outcome: string;
  before: LooseRecord;
  after: LooseRecord;
}): Promise<void> {
  const { data: episode } = await supabase
    .from('cofounder_memory_episodes')
    .select('id, summary, metric_before')
    .eq('owner_email', measured.ownerEmail)
    .eq('action_id', measured.actionId)
    .order('created_at', { ascending: false })
    .limit(1)
    .maybeSingle();
  if (!episode) return;
  const told = episodeEmbedInput(episode.summary, measured.outcome);
  await supabase
    .from('cofounder_memory_episodes')
    .update({
      observed_outcome: measured.outcome,
      outcome_observed_at: new Date().toISOString(),
      metric_before: { ...fieldsOf(episode.metric_before), ...measured.before },
      metric_after: measured.after,
      embedding: await embeddingOf(measured.ownerEmail, told),
    })
    .eq('id', episode.id);
}

const episodesOf = (ownerEmail: string, appId: string) =>
  supabase
    .from('cofounder_memory_episodes')
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .overrideTypes<EpisodeRow>();

/** The latest measured first. */
export async function getEpisodesWithOutcomes(
  ownerEmail: string,
  appId: string,
  limit = 5,
): Promise<MemoryEpisode[]> {
  const { data } = await episodesOf(ownerEmail, appId)
    .not('observed_outcome', 'is', null)
    .order('outcome_observed_at', { ascending: false })
    .limit(limit);
  return data.map(toEpisode);
}

async function getRecentEpisodes(
  ownerEmail: string,
  appId: string,
  limit: number,
): Promise<MemoryEpisode[]> {
  const { data } = await episodesOf(ownerEmail, appId)
    .order('created_at', { ascending: false })
    .limit(limit);
  return data.map(toEpisode);
}

/** The app's episodes on a subject, or else its latest ones. */
export async function searchEpisodes(
  ownerEmail: string,
  appId: string,
  query: string,
  limit = 4,
): Promise<MemoryEpisode[]> {
  if (!query.trim()) return [];
  const found = await findTexts(
    { ownerEmail, appId, text: query, limit },
    {
      byMeaning: (meaning) =>
        supabase
          .rpc('match_memory_episodes', meaning)
          .overrideTypes<Omit<EpisodeRow, keyof typeof WITHOUT_DETAILS | 'owner_email'>>(),
      byWords: (words) =>
        supabase
          .rpc('find_memory_episodes', words)
          .select(COLUMNS)
          .eq('app_id', appId)
          .limit(limit)
          .overrideTypes<EpisodeRow>(),
    },
  );
  if (found.length === 0) return getRecentEpisodes(ownerEmail, appId, limit);
  return found.map((row) => toEpisode({ ...WITHOUT_DETAILS, ...row, owner_email: ownerEmail }));
}

/** The prompt's block about what earlier actions brought; empty without a measured one. */
export function formatEpisodesForContext(episodes: readonly MemoryEpisode[]): string {
  const lines = episodes
    .filter((episode) => episode.observedOutcome)
    .map((episode) => `- ${episode.summary} → Outcome: ${episode.observedOutcome}`);
  if (lines.length === 0) return '';
  return `\n\n## Past action outcomes (use to calibrate recommendations)\n${lines.join('\n')}`;
}
