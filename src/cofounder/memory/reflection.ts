/** Looks back on what was done, and keeps the lessons. */

import type { ReflectionResult } from '#common/api/memory.ts';
import { errorMessage } from '#common/error-message.ts';
import { DAY_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';
import { supabase } from '#server/database/client.ts';
import type { DistilledFact, ReflectedEpisode } from './distillation.ts';
import { upsertFact } from './facts-and-episodes/facts.ts';
import { createLinks } from './memory-links.ts';

const EPISODES_PER_PASS = 50;
const FACT_CONFIDENCE = 0.7;
const EPISODE_WEIGHT = 0.7;
const WEEK_MS = 7 * DAY_MS;

const IMPORTANCE: Readonly<Record<DistilledFact['kind'], number>> = {
  anti_pattern: 0.85,
  constraint: 0.8,
  preference: 0.7,
  observation: 0.6,
};

const log = createLogger('cofounder:reflection');

const passes = () => supabase.from('cofounder_memory_reflections');

type Findings = Omit<ReflectionResult, 'reflectionId' | 'status' | 'error'>;

/** A pass that fails is a result, too: it tells why. */
export async function runReflection({
  ownerEmail,
  appId,
}: {
  ownerEmail: string;
  /** Null looks at all of the owner's apps. */
  appId: string | null;
}): Promise<ReflectionResult> {
  const { data: pass } = await passes()
    .insert({ owner_email: ownerEmail, app_id: appId, status: 'completed' })
    .select('id')
    .single();
  const reflectionId = pass.id;
  try {
    const found = await reflect(ownerEmail, appId, reflectionId);
    await passes()
      .update({
        episodes_read: found.episodesRead,
        facts_created: found.factsCreated,
        facts_promoted: found.factsPromoted,
        notes: found.notes,
      })
      .eq('id', reflectionId);
    return { reflectionId, status: 'completed', ...found };
  } catch (failure) {
    const error = errorMessage(failure);
    log.warn('a reflection failed', failure);
    await passes().update({ status: 'failed', error }).eq('id', reflectionId);
    const nothing = { episodesRead: 0, factsCreated: 0, factsPromoted: 0, notes: null };
    return { reflectionId, status: 'failed', ...nothing, error };
  }
}

async function reflect(
  ownerEmail: string,
  appId: string | null,
  reflectionId: string,
): Promise<Findings> {
  const read = supabase
    .from('cofounder_memory_episodes')
    .select('id, app_id, summary, observed_outcome, metric_before, metric_after, created_at')
    .eq('owner_email', ownerEmail);
  if (appId) read.eq('app_id', appId);
  const { data: episodes } = await read
    // An outcome is known weeks later: of many changes the newest have none.
    .order('outcome_observed_at', { ascending: false, nullsFirst: false })
    .order('created_at', { ascending: false })
    .limit(EPISODES_PER_PASS)
    .overrideTypes<ReflectedEpisode>();
  const counts = { episodesRead: episodes.length, factsCreated: 0, factsPromoted: 0 };
  if (episodes.length === 0) return { ...counts, notes: 'no episodes to reflect on' };

  const { distillReflection } = await import('./distillation.ts');
  const { facts, notes } = await distillReflection({ ownerEmail, appId, episodes });
  const { data: ownWords } = await supabase
    .from('cofounder_memory_facts')
    .select('key, app_id')
    .eq('owner_email', ownerEmail)
    .eq('source', 'user')
    .in(
      'key',
      facts.map(({ key }) => key),
    );
  for (const fact of facts) {
    // What the owner said stands, whatever the figures say.
    if (ownWords.some((own) => own.key === fact.key && own.app_id === fact.appId)) continue;
    const isRefined = await keepFact(ownerEmail, fact, reflectionId);
    counts[isRefined ? 'factsPromoted' : 'factsCreated'] += 1;
  }
  return { ...counts, notes };
}

/** True for a fact that was there before. */
async function keepFact(
  ownerEmail: string,
  { key, value, kind, appId, derivedFromEpisodeIds }: DistilledFact,
  reflectionId: string,
): Promise<boolean> {
  const stored = await upsertFact({
    ownerEmail,
    appId,
    key,
    value,
    kind,
    source: 'agent',
    status: 'active',
    confidence: FACT_CONFIDENCE,
    importance: IMPORTANCE[kind],
    reflectionId,
  });
  const link = {
    ownerEmail,
    sourceType: 'fact',
    sourceId: stored.id,
    relation: 'derived_from',
  } as const;
  await createLinks([
    { ...link, targetType: 'reflection', targetId: reflectionId },
    ...derivedFromEpisodeIds.map((targetId) => ({
      ...link,
      targetType: 'episode' as const,
      targetId,
      weight: EPISODE_WEIGHT,
    })),
  ]);
  return stored.previousValue !== null;
}

/** Over all apps, once the latest such pass is a week old. */
export async function reflectWeekly(ownerEmail: string): Promise<void> {
  const { count } = await passes()
    .select('id', { count: 'exact', head: true })
    .eq('owner_email', ownerEmail)
    .is('app_id', null)
    .gte('created_at', new Date(Date.now() - WEEK_MS).toISOString());
  if (count === 0) await runReflection({ ownerEmail, appId: null });
}
