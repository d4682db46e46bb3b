/** What the co-founder remembers: short statements about one app, or about all of the owner's. */

import type { FactKind, FactStatus, MemoryFact, StoredFact } from '#common/api/memory.ts';
import { camelCased } from '#common/camel-cased.ts';
import type { RowChanges } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal, quotedValue } from '#server/database/filter-text.ts';
import {
  checkAgentFact,
  expiryForFact,
  type FactText,
  findSameDayDuplicate,
} from './agent-notes.ts';
import { embeddingOf, factEmbedInput } from './embeddings.ts';
import { rankFactsForContext } from './fact-ranking.ts';
import { findTexts } from './find-texts.ts';

export type FactInput = {
  ownerEmail: string;
  appId?: string | null;
  key: string;
  value: string;
  source?: string;
  kind?: FactKind | null;
  status?: FactStatus;
  confidence?: number | null;
  importance?: number | null;
  importBatchId?: string | null;
  reflectionId?: string | null;
};

type FactRow = Omit<StoredFact, 'last_validated_at'>;

/** All but the vector, which is long and of no use outside the database. */
const COLUMNS =
  'id, owner_email, app_id, key, value, previous_value, source, status, kind, confidence, importance, import_batch_id, reflection_id, expires_at, created_at, updated_at';

/** What a search by meaning doesn't tell. */
const WITHOUT_DETAILS = {
  previous_value: null,
  import_batch_id: null,
  reflection_id: null,
  expires_at: null,
  created_at: '',
  updated_at: '',
};

const SAME_DAY_CANDIDATES = 50;
const CONFIDENCE_BY_SOURCE: Readonly<Record<string, number>> = { user: 1, agent: 0.4 };

function toFact(row: FactRow): MemoryFact {
  return {
    ...camelCased(row),
    confidence: Number(row.confidence),
    importance: Number(row.importance),
  };
}

/**
 * Stores a fact under its key, or rewrites the one that is there. A note of the agent may land on the
 * key of another one from the same day that says the same: the answer's key tells.
 */
export function upsertFact(input: FactInput): Promise<MemoryFact>;
export function upsertFact(
  ownerEmail: string,
  appId: string | null | undefined,
  key: string,
  value: string,
  source?: string,
): Promise<MemoryFact>;
export async function upsertFact(
  first: FactInput | string,
  appId?: string | null,
  key = '',
  value = '',
  source?: string,
): Promise<MemoryFact> {
  const given =
    typeof first === 'string' ? { ownerEmail: first, appId, key, value, source } : first;
  const duplicate = await findSameDayAgentDuplicate(given);
  return toFact(await write(duplicate ? { ...given, key: duplicate.key } : given));
}

/** What waits for the owner stands beside the fact that holds until then. */
async function write(input: FactInput): Promise<FactRow> {
  const { ownerEmail, key, value, source = 'agent' } = input;
  const appId = input.appId ?? null;
  const { data: known } = await supabase
    .from('cofounder_memory_facts')
    .select('id, value, kind, status, is_suggestion')
    .eq('owner_email', ownerEmail)
    .eq('key', key)
    .filter(...isApp(appId));
  const standing = known.find((fact) => !fact.is_suggestion);
  const isInUse = standing?.status === 'active';
  const isSuggestion = input.status === 'pending' && isInUse && standing.value !== value;
  const status = isInUse && !isSuggestion ? 'active' : (input.status ?? 'active');
  const existing = isSuggestion ? known.find((fact) => fact.is_suggestion) : standing;
  const kind = input.kind ?? ruleKind(standing?.kind) ?? 'observation';
  const isNewText = existing?.value !== value;
  const row = {
    owner_email: ownerEmail,
    app_id: appId,
    key,
    value,
    source,
    status,
    is_suggestion: isSuggestion,
    kind,
    confidence: input.confidence ?? CONFIDENCE_BY_SOURCE[source] ?? 0.5,
    importance: input.importance ?? 0.5,
    expires_at: expiryForFact({ ...input, source, kind }),
    // What somebody rewrites no longer goes with the import that it came from.
    ...(existing &&
      isNewText && { previous_value: existing.value, import_batch_id: null, before_import: null }),
    ...(isSuggestion && { previous_value: standing.value }),
    ...(isNewText && { embedding: await embeddingOf(ownerEmail, factEmbedInput(key, value)) }),
    ...(input.importBatchId !== undefined && { import_batch_id: input.importBatchId }),
    ...(input.reflectionId !== undefined && { reflection_id: input.reflectionId }),
  };
  const facts = supabase.from('cofounder_memory_facts');
  const stored = existing
    ? facts.update(row).eq('id', existing.id)
    : facts.upsert(row, { onConflict: 'owner_email,app_id,key,is_suggestion' });
  const { data } = await stored.select(COLUMNS).overrideTypes<FactRow>().single();
  return data;
}

/** Whether a fact of that name came from the owner, or is a rule. */
export async function isOwnersWord(ownerEmail: string, key: string): Promise<boolean> {
  const { count } = await supabase
    .from('cofounder_memory_facts')
    .select('id', { count: 'exact', head: true })
    .eq('owner_email', ownerEmail)
    .eq('key', key)
    .or('source.eq.user,kind.in.(constraint,anti_pattern)');
  return count !== 0;
}

/** Rewriting what the owner forbade or demanded leaves it a rule. */
function ruleKind(kind: string | undefined): FactKind | null {
  return kind === 'constraint' || kind === 'anti_pattern' ? kind : null;
}

/** Equality with an app id, or with none. */
const isApp = (appId: string | null) => ['app_id', appId === null ? 'is' : 'eq', appId] as const;

async function findSameDayAgentDuplicate(input: FactInput): Promise<FactText | null> {
  const { ownerEmail, appId = null, key, value, source = 'agent', kind } = input;
  if (source !== 'agent' || (kind ?? 'observation') !== 'observation') return null;
  const today = `${isoDaysAgo(0)}T00:00:00Z`;
  // Only notes: a note must never take the place of a rule that the agent wrote down for the owner.
  const { data } = await supabase
    .from('cofounder_memory_facts')
    .select('key, value')
    .eq('owner_email', ownerEmail)
    .eq('source', 'agent')
    .eq('status', 'active')
    .eq('kind', 'observation')
    .neq('key', key)
    .gte('created_at', today)
    .filter(...isApp(appId))
    .limit(SAME_DAY_CANDIDATES);
  return findSameDayDuplicate(data, key, value);
}

/** The facts for a prompt about the app, the most telling first. */
export async function getActiveFactsForContext(
  ownerEmail: string,
  appId: string | null,
  limit = 15,
): Promise<MemoryFact[]> {
  const active = () => {
    const facts = supabase
      .from('cofounder_memory_facts')
      .select(COLUMNS)
      .eq('owner_email', ownerEmail)
      .eq('status', 'active')
      .overrideTypes<FactRow>();
    return appId ? facts.or(ofAppOrGlobal(appId)) : facts.is('app_id', null);
  };
  const newestFirst = { ascending: false };
  const now = quotedValue(new Date().toISOString());
  const reads = await Promise.all([
    active()
      .or(`expires_at.is.null,expires_at.gt.${now}`)
      .order('updated_at', newestFirst)
      .limit(4 * limit),
    active()
      .eq('source', 'user')
      .order('updated_at', newestFirst)
      .limit(2 * limit),
    // Notes of the last days would crowd out what has proved true for long.
    active()
      .eq('source', 'agent')
      .is('expires_at', null)
      .order('importance', newestFirst)
      .order('updated_at', newestFirst)
      .limit(2 * limit),
    // A rule holds however much has been learned since.
    active()
      .or(`expires_at.is.null,expires_at.gt.${now}`)
      .in('kind', ['constraint', 'anti_pattern'])
      .order('importance', newestFirst)
      .order('updated_at', newestFirst)
      .limit(2 * limit),
  ]);
  const facts = reads.flatMap(({ data }) => data).map(toFact);
  return rankFactsForContext(facts.filter(isStillAdmitted), { limit, appId });
}

/** Notes from before a check of today's kind are left out. */
function isStillAdmitted({ source, kind, reflectionId, key, value }: MemoryFact): boolean {
  const isNote = source === 'agent' && kind === 'observation' && !reflectionId;
  return !isNote || checkAgentFact(key, value).ok;
}

/** The active facts on a subject, best first. */
export async function searchFacts(
  ownerEmail: string,
  appId: string | null,
  query: string,
  limit = 5,
): Promise<MemoryFact[]> {
  const found = await findTexts(
    { ownerEmail, appId, text: query, limit },
    {
      byMeaning: (meaning) =>
        supabase
          .rpc('match_memory_facts', meaning)
          .overrideTypes<Pick<FactRow, 'id' | 'key' | 'value' | 'source' | 'status' | 'kind'>>(),
      byWords: (words) => {
        const facts = supabase
          .rpc('find_memory_facts', words)
          .select(COLUMNS)
          .eq('status', 'active')
          .limit(limit)
          .overrideTypes<FactRow>();
        return appId ? facts.or(ofAppOrGlobal(appId)) : facts;
      },
    },
  );
  return found.map((row) => toFact({ ...WITHOUT_DETAILS, ...row, owner_email: ownerEmail }));
}

/** The owner approved it. A suggestion takes the place of the fact that held until now. */
export async function activateFact(factId: string): Promise<void> {
  const facts = supabase.from('cofounder_memory_facts');
  const { data: suggestion } = await facts
    .select(COLUMNS)
    .eq('id', factId)
    .is('is_suggestion', true)
    .overrideTypes<FactRow>()
    .maybeSingle();
  const { id } = suggestion
    ? await write({ ...toFact(suggestion), status: 'active', importBatchId: null })
    : { id: factId };
  await change(id, { status: 'active', last_validated_at: new Date().toISOString() });
  if (suggestion) await facts.delete().eq('id', factId);
}

/** It holds no longer. */
export async function supersedeFact(factId: string): Promise<void> {
  await change(factId, { status: 'superseded' });
}

async function change(
  factId: string,
  columns: RowChanges<'cofounder_memory_facts'>,
): Promise<void> {
  await supabase.from('cofounder_memory_facts').update(columns).eq('id', factId);
}
