/** The memory out as a file, in from one, and an import taken back. */

import { allRows } from '#common/all-rows.ts';
import type { memoryTransferRoutes, StoredEpisode, StoredFact } from '#common/api/memory.ts';
import { asArray } from '#common/loose-values.ts';
import type { Handler } from '#server/api/area.ts';
import {
  isAppOfSeat,
  isReadableBySeat,
  ownerOf,
  profileText,
  refuseSeat,
} from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal } from '#server/database/filter-text.ts';
import { error, ok } from '#server/http.ts';
import { memoryFile } from '../memory/transfer/export.ts';
import { carryOut, planImport, previewOf, undoImport } from '../memory/transfer/import.ts';
import { validateImport } from '../memory/transfer/import-rows.ts';
import { EPISODE_COLUMNS, FACT_COLUMNS } from './memory.ts';

export const exportMemory: Handler<typeof memoryTransferRoutes.exportMemory> = async (c, given) => {
  const ownerEmail = ownerOf(c);
  const appId = profileText(given.appId);
  const readFacts = (from: number, to: number) => {
    const facts = supabase
      .from('cofounder_memory_facts')
      .select(FACT_COLUMNS)
      .eq('owner_email', ownerEmail)
      .eq('status', 'active');
    if (appId) facts.or(ofAppOrGlobal(appId));
    return facts.order('id').range(from, to).overrideTypes<StoredFact>();
  };
  const readEpisodes = (from: number, to: number) => {
    const episodes = supabase
      .from('cofounder_memory_episodes')
      .select(EPISODE_COLUMNS)
      .eq('owner_email', ownerEmail);
    if (appId) episodes.eq('app_id', appId);
    return episodes.order('id').range(from, to).overrideTypes<StoredEpisode>();
  };
  const [facts, episodes] = await Promise.all([allRows(readFacts), allRows(readEpisodes)]);
  const memory = {
    ownerEmail,
    appId,
    facts: facts.filter(({ app_id }) => isReadableBySeat(c, app_id)),
    episodes: episodes.filter(({ app_id }) => isAppOfSeat(c, app_id)),
  };
  return ok(c, memoryFile(memory, given.format === 'markdown' ? 'markdown' : 'json'));
};

export const importMemory: Handler<typeof memoryTransferRoutes.importMemory> = async (c, given) => {
  if (!Array.isArray(given.facts) && !Array.isArray(given.episodes)) {
    return error(c, 'EMPTY_PAYLOAD', 'facts or episodes must be provided', 400);
  }
  const rows = validateImport(asArray(given.facts), asArray(given.episodes));
  if ('error' in rows) return error(c, 'INVALID_PAYLOAD', rows.error, 400);
  if (rows.facts.length + rows.episodes.length === 0) {
    return error(c, 'EMPTY_PAYLOAD', 'no valid rows after validation', 400);
  }
  const target = profileText(given.targetAppId);
  const placed = {
    facts: rows.facts.map((fact) => ({ ...fact, appId: target ?? fact.appId })),
    episodes: rows.episodes.map((episode) => ({ ...episode, appId: target ?? episode.appId })),
  };
  if (![...placed.facts, ...placed.episodes].every(({ appId }) => isAppOfSeat(c, appId))) {
    return refuseSeat(c);
  }
  const mode = given.mode === 'active' ? 'active' : 'pending';
  const plan = await planImport(ownerOf(c), placed, mode);
  return ok(c, given.dryRun === true ? previewOf(plan) : await carryOut(plan));
};

export const undoMemoryImport: Handler<typeof memoryTransferRoutes.undoMemoryImport> = async (
  c,
  given,
) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const batchId = String(given.batchId);
  const undone = await undoImport(ownerOf(c), batchId);
  return undone ? ok(c, { batchId, ...undone }) : error(c, 'NOT_FOUND', 'batch not found', 404);
};
