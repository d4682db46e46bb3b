/** Brings facts and episodes in from a file, and takes a whole import back. */

import { allRows } from '#common/all-rows.ts';
import type { FactKind, ImportPreview, ImportResult, StoredFact } from '#common/api/memory.ts';
import { mapChunks } from '#common/chunks.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import {
  embeddingsOf,
  episodeEmbedInput,
  factEmbedInput,
} from '../facts-and-episodes/embeddings.ts';
import { changesBy, type FactChange, type ImportedRows } from './import-rows.ts';

const SHOWN_CHANGES = 50;
/** Below that of what the owner types in. */
const IMPORTED_CONFIDENCE = 0.5;
/** So many rows, or texts to embed, one request takes with ease. */
const PART = 200;

/** All that an import overwrites; an undo puts it back. */
const OVERWRITTEN =
  'id, app_id, key, value, previous_value, source, status, kind, confidence, importance, import_batch_id, reflection_id, expires_at, last_validated_at, before_import, is_suggestion';

type OverwrittenFact = Omit<StoredFact, 'owner_email' | 'created_at' | 'updated_at'> & {
  before_import: unknown;
  is_suggestion: boolean;
};

type MemoryImportPlan = {
  ownerEmail: string;
  mode: 'active' | 'pending';
  changes: FactChange<OverwrittenFact>[];
  episodes: ImportedRows['episodes'];
};

const facts = () => supabase.from('cofounder_memory_facts');
const episodes = () => supabase.from('cofounder_memory_episodes');

export async function planImport(
  ownerEmail: string,
  rows: ImportedRows,
  mode: 'active' | 'pending',
): Promise<MemoryImportPlan> {
  const stored = await allRows((from, to) =>
    facts()
      .select(OVERWRITTEN)
      .eq('owner_email', ownerEmail)
      .order('id')
      .range(from, to)
      .overrideTypes<OverwrittenFact>(),
  );
  const changes = changesBy(rows.facts, stored, mode);
  const known = await knownEpisodes(ownerEmail);
  const added = rows.episodes.filter((episode) => !known.has(storyOf(episode)));
  return { ownerEmail, mode, changes, episodes: added };
}

type Story = { appId: string; summary: string; observedOutcome: string | null };

const storyOf = ({ appId, summary, observedOutcome }: Story) =>
  JSON.stringify([appId, summary, observedOutcome]);

/** Told twice, one episode would count as two that bear each other out. */
async function knownEpisodes(ownerEmail: string): Promise<ReadonlySet<string>> {
  const stored = await allRows((from, to) =>
    episodes()
      .select('appId:app_id, summary, observedOutcome:observed_outcome')
      .eq('owner_email', ownerEmail)
      .order('id')
      .range(from, to)
      .overrideTypes<Story>(),
  );
  return new Set(stored.map(storyOf));
}

export function previewOf({ mode, changes, episodes: added }: MemoryImportPlan): ImportPreview {
  const count = (action: FactChange['action']) =>
    changes.filter((change) => change.action === action).length;
  return {
    dryRun: true,
    mode,
    summary: {
      factsToInsert: count('insert'),
      factsToUpdate: count('update'),
      factsUnchanged: count('noop'),
      episodesToInsert: added.length,
    },
    preview: changes
      .slice(0, SHOWN_CHANGES)
      .map(({ fact: { key, appId }, action }) => ({ key, appId, action })),
  };
}

/** Facts that say the same already are left alone. What fails in the middle leaves nothing behind. */
export async function carryOut(plan: MemoryImportPlan): Promise<ImportResult> {
  const batchId = crypto.randomUUID();
  try {
    return { ...(await write(plan, batchId)), batchId, mode: plan.mode };
  } catch (error) {
    await optional('taking back half an import', null, undoImport(plan.ownerEmail, batchId));
    throw error;
  }
}

async function write(
  { ownerEmail, mode, changes, episodes: added }: MemoryImportPlan,
  batchId: string,
): Promise<Pick<ImportResult, 'factsWritten' | 'episodesWritten'>> {
  const now = new Date().toISOString();
  const changed = changes.filter(({ action }) => action !== 'noop');
  const written = await mapChunks(changed, PART, async (part) => {
    const { data } = await facts()
      .upsert(
        part.map(({ fact, standing, known, isSuggestion }) => ({
          owner_email: ownerEmail,
          app_id: fact.appId,
          key: fact.key,
          value: fact.value,
          previous_value: standing?.value ?? null,
          source: 'user',
          status: mode,
          is_suggestion: isSuggestion,
          kind: fact.kind ?? ruleKind(standing) ?? 'observation',
          confidence: IMPORTED_CONFIDENCE,
          importance: fact.importance,
          import_batch_id: batchId,
          reflection_id: null,
          expires_at: null,
          last_validated_at: mode === 'active' ? now : null,
          before_import: known,
          embedding: null,
        })),
        { onConflict: 'owner_email,app_id,key,is_suggestion' },
      )
      .select(EMBEDDED);
    return data;
  });
  await mapChunks(added, PART, async (part) => {
    const vectors = await embeddingsOf(
      ownerEmail,
      part.map((one) => episodeEmbedInput(one.summary, one.observedOutcome)),
    );
    await episodes().insert(
      part.map((episode, place) => ({
        owner_email: ownerEmail,
        app_id: episode.appId,
        action_id: null,
        summary: episode.summary,
        observed_outcome: episode.observedOutcome,
        metric_before: episode.metricBefore,
        metric_after: episode.metricAfter,
        import_batch_id: batchId,
        embedding: vectors[place] ?? null,
      })),
    );
    return [];
  });
  await embedFacts(ownerEmail, written);
  return { factsWritten: written.length, episodesWritten: added.length };
}

/** A file that doesn't say what a text is leaves the owner's rule a rule. */
const ruleKind = (known: OverwrittenFact | null): FactKind | null =>
  known && ['constraint', 'anti_pattern'].includes(known.kind) ? known.kind : null;

const EMBEDDED = 'id, owner_email, key, value';
type FactText = { id: string; owner_email: string; key: string; value: string };

/** After the facts count already: texts are found by their words until then. */
async function embedFacts(ownerEmail: string, written: readonly FactText[]): Promise<void> {
  await mapChunks(written, PART, async (part) => {
    const vectors = await embeddingsOf(
      ownerEmail,
      part.map(({ key, value }) => factEmbedInput(key, value)),
    );
    const embedded = part.flatMap((fact, place) =>
      vectors[place] ? { ...fact, embedding: vectors[place] } : [],
    );
    if (embedded.length > 0) await facts().upsert(embedded, { onConflict: 'id' });
    return [];
  });
}

type ImportUndo = { factsRestored: number; factsDeleted: number; episodesDeleted: number };

/** Null for an import that nothing is left of. */
export async function undoImport(ownerEmail: string, batchId: string): Promise<ImportUndo | null> {
  const batch = { owner_email: ownerEmail, import_batch_id: batchId };
  const overwritten = await allRows((from, to) =>
    facts()
      .select('id, before_import')
      .match(batch)
      .not('before_import', 'is', null)
      .order('id')
      .range(from, to)
      .overrideTypes<{ before_import: OverwrittenFact }>(),
  );
  const restored = await mapChunks(overwritten, PART, async (part) => {
    const { data } = await facts()
      .upsert(
        part.map(({ before_import: before }) => ({
          ...before,
          owner_email: ownerEmail,
          embedding: null,
        })),
        { onConflict: 'id' },
      )
      .select(EMBEDDED);
    return data;
  });
  await embedFacts(ownerEmail, restored);
  const created = await facts().delete({ count: 'exact' }).match(batch);
  const added = await episodes().delete({ count: 'exact' }).match(batch);
  const undone = {
    factsRestored: overwritten.length,
    factsDeleted: created.count ?? 0,
    episodesDeleted: added.count ?? 0,
  };
  return Object.values(undone).some(Boolean) ? undone : null;
}
