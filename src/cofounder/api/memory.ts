/** What the co-founder remembers, as its owner sees and corrects it. */

import {
  FACT_KINDS,
  type memoryRoutes,
  type StoredEpisode,
  type StoredFact,
  type StoredReflection,
} from '#common/api/memory.ts';
import { unlessRefused } from '#common/database.ts';
import type { Handler } from '#server/api/area.ts';
import {
  appsOfSeat,
  isAppOfSeat,
  limitOf,
  ownerOf,
  profileText,
  refuseMissing,
  refuseSeat,
} from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal } from '#server/database/filter-text.ts';
import { error, ok, type Reply, type ServerContext } from '#server/http.ts';
import { activateFact, supersedeFact, upsertFact } from '../memory/facts-and-episodes/facts.ts';
import { listLinks } from '../memory/memory-links.ts';
import { runReflection } from '../memory/reflection.ts';

const LISTED = 200;
const MAX_LISTED = 1000;
const LISTED_REFLECTIONS = 25;
const MAX_LISTED_REFLECTIONS = 100;
const MAX_KEY_CHARS = 128;
const OWNERS_IMPORTANCE = 0.7;

/** All but the vector, which is far longer than the rest. */
export const FACT_COLUMNS =
  'id, owner_email, app_id, key, value, previous_value, source, status, kind, confidence, importance, import_batch_id, reflection_id, last_validated_at, expires_at, created_at, updated_at';
export const EPISODE_COLUMNS =
  'id, owner_email, app_id, action_id, summary, observed_outcome, metric_before, metric_after, outcome_observed_at, follow_up_run_id, import_batch_id, created_at';

export const listMemoryFacts: Handler<typeof memoryRoutes.listMemoryFacts> = async (c, given) => {
  const appId = profileText(given.appId);
  const [owner, wanted] = [ownerOf(c), profileText(given.search)];
  const listed = wanted
    ? supabase.rpc('find_memory_facts', { owner, wanted }).select(FACT_COLUMNS)
    : supabase
        .from('cofounder_memory_facts')
        .select(FACT_COLUMNS)
        .eq('owner_email', owner)
        .order('updated_at', { ascending: false });
  const facts = listed.overrideTypes<StoredFact>();
  const seat = appsOfSeat(c);
  if (seat) facts.or(ofAppOrGlobal(...seat));
  if (appId) facts.or(ofAppOrGlobal(appId));
  if (given.includeSuperseded !== 'true') facts.eq('status', 'active');
  const { data } = await facts.limit(limitOf(given.limit, LISTED, MAX_LISTED));
  return ok(c, { facts: data });
};

export const listMemoryEpisodes: Handler<typeof memoryRoutes.listMemoryEpisodes> = async (
  c,
  given,
) => {
  const appId = profileText(given.appId);
  const [owner, wanted] = [ownerOf(c), profileText(given.search)];
  const listed = wanted
    ? supabase.rpc('find_memory_episodes', { owner, wanted }).select(EPISODE_COLUMNS)
    : supabase
        .from('cofounder_memory_episodes')
        .select(EPISODE_COLUMNS)
        .eq('owner_email', owner)
        .order('created_at', { ascending: false });
  const episodes = listed.overrideTypes<StoredEpisode>();
  const seat = appsOfSeat(c);
  if (seat) episodes.in('app_id', seat);
  if (appId) episodes.eq('app_id', appId);
  if (given.onlyWithOutcome === 'true') episodes.not('observed_outcome', 'is', null);
  const { data } = await episodes.limit(limitOf(given.limit, LISTED, MAX_LISTED));
  return ok(c, { episodes: data });
};

export const createMemoryFact: Handler<typeof memoryRoutes.createMemoryFact> = async (c, given) => {
  const key = profileText(given.key, MAX_KEY_CHARS);
  const value = profileText(given.value);
  if (!key || !value) return refuseMissing(c, 'key and value are required');
  const appId = profileText(given.appId);
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  const { importance } = given;
  const fact = await upsertFact({
    ownerEmail: ownerOf(c),
    appId,
    key,
    value,
    source: 'user',
    kind: FACT_KINDS.find((kind) => kind === given.kind) ?? null,
    confidence: 1,
    importance:
      typeof importance === 'number' ? Math.min(Math.max(importance, 0), 1) : OWNERS_IMPORTANCE,
  });
  return ok(c, fact);
};

/** The fact's state when the caller may change it, else why not. */
async function findFact(
  c: ServerContext,
  id: string,
): Promise<{ status: string } | { refusal: Reply<never> }> {
  const read = supabase
    .from('cofounder_memory_facts')
    .select('owner_email, app_id, status')
    .eq('id', id)
    .maybeSingle();
  const fact = (await unlessRefused('no such value', read))?.data;
  if (!fact) return { refusal: error(c, 'NOT_FOUND', 'fact not found', 404) };
  if (fact.owner_email !== ownerOf(c)) {
    return { refusal: error(c, 'FORBIDDEN', 'not your fact', 403) };
  }
  return isAppOfSeat(c, fact.app_id) ? { status: fact.status } : { refusal: refuseSeat(c) };
}

export const approveMemoryFact: Handler<typeof memoryRoutes.approveMemoryFact> = async (
  c,
  given,
) => {
  const id = String(given.id);
  const found = await findFact(c, id);
  if ('refusal' in found) return found.refusal;
  if (found.status !== 'pending') {
    return error(c, 'INVALID_STATE', `fact is ${found.status}, not pending`, 400);
  }
  await activateFact(id);
  return ok(c, { id, status: 'active' });
};

export const supersedeMemoryFact: Handler<typeof memoryRoutes.supersedeMemoryFact> = async (
  c,
  given,
) => {
  const id = String(given.id);
  const found = await findFact(c, id);
  if ('refusal' in found) return found.refusal;
  await supersedeFact(id);
  return ok(c, { id, status: 'superseded' });
};

export const triggerReflection: Handler<typeof memoryRoutes.triggerReflection> = async (
  c,
  given,
) => {
  const appId = profileText(given.appId);
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  return ok(c, await runReflection({ ownerEmail: ownerOf(c), appId }));
};

export const listReflections: Handler<typeof memoryRoutes.listReflections> = async (c, given) => {
  const passes = supabase
    .from('cofounder_memory_reflections')
    .select('*')
    .eq('owner_email', ownerOf(c));
  const seat = appsOfSeat(c);
  const { data } = await (seat ? passes.or(ofAppOrGlobal(...seat)) : passes)
    .order('created_at', { ascending: false })
    .limit(limitOf(given.limit, LISTED_REFLECTIONS, MAX_LISTED_REFLECTIONS))
    .overrideTypes<StoredReflection>();
  return ok(c, { reflections: data });
};

export const listMemoryLinks: Handler<typeof memoryRoutes.listMemoryLinks> = async (c) =>
  ok(c, { links: await listLinks(ownerOf(c)) });
