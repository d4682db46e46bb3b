/** What the co-founder remembers, and how its owner looks after it. */

import type { LooseRecord } from '../loose-values.ts';
import { coreRoute } from './route.ts';

export const FACT_KINDS = ['preference', 'constraint', 'observation', 'anti_pattern'] as const;

export type FactKind = (typeof FACT_KINDS)[number];
export type FactStatus = 'active' | 'pending' | 'superseded';

/** A short statement, as it is stored. */
export type StoredFact = {
  id: string;
  owner_email: string;
  /** Null holds for all of the owner's apps. */
  app_id: string | null;
  key: string;
  value: string;
  /** What it said before the last change. */
  previous_value: string | null;
  source: string;
  /** "pending" waits for the owner's approval, and no prompt has it until then. */
  status: FactStatus;
  kind: FactKind;
  /** 0 to 1. */
  confidence: number | null;
  importance: number | null;
  import_batch_id: string | null;
  reflection_id: string | null;
  last_validated_at: string | null;
  expires_at: string | null;
  created_at: string;
  updated_at: string;
};

/** The same as a record, without what only its keeper needs. */
export type MemoryFact = {
  id: string;
  ownerEmail: string;
  /** Null holds for all of the owner's apps. */
  appId: string | null;
  key: string;
  value: string;
  /** What it said before the last change. */
  previousValue: string | null;
  /** "user" for what the owner said or brought, "agent" for the agent's own notes. */
  source: string;
  status: FactStatus;
  kind: FactKind;
  /** 0 to 1. */
  confidence: number;
  /** 0 to 1. */
  importance: number;
  importBatchId: string | null;
  reflectionId: string | null;
  /** Set for short-lived notes only. */
  expiresAt: string | null;
  createdAt: string;
  updatedAt: string;
};

/** What was done for an app, and what came of it, as it is stored. */
export type StoredEpisode = {
  id: string;
  owner_email: string;
  app_id: string;
  action_id: string | null;
  summary: string;
  observed_outcome: string | null;
  metric_before: LooseRecord | null;
  metric_after: LooseRecord | null;
  outcome_observed_at: string | null;
  follow_up_run_id: string | null;
  import_batch_id: string | null;
  created_at: string;
};

/** One pass over what was done, in search of lessons. */
export type StoredReflection = {
  id: string;
  owner_email: string;
  app_id: string | null;
  status: 'completed' | 'failed';
  episodes_read: number | null;
  facts_created: number | null;
  facts_promoted: number | null;
  notes: string | null;
  error: string | null;
  created_at: string;
};

export type ReflectionResult = {
  reflectionId: string;
  episodesRead: number;
  factsCreated: number;
  /** Facts that were there before and say something else now. */
  factsPromoted: number;
  notes: string | null;
  status: 'completed' | 'failed';
  error?: string;
};

export type MemoryItemType = 'fact' | 'episode' | 'reflection' | 'source';

export type MemoryLink = {
  id: string;
  ownerEmail: string;
  sourceType: MemoryItemType;
  sourceId: string;
  targetType: MemoryItemType;
  targetId: string;
  relation: 'derived_from' | 'supports' | 'contradicts';
  weight: number;
  notes: string | null;
  createdAt: string;
};

/** The newest first, or those with the most words of `search`. */
type ListFilter = { appId?: string; limit?: number; search?: string };

export const memoryRoutes = {
  /** Active ones alone, unless all are asked for. */
  listMemoryFacts: coreRoute<
    ListFilter & { includeSuperseded?: boolean },
    { facts: StoredFact[] }
  >()('GET', '/cofounder/memory/facts'),
  createMemoryFact: coreRoute<
    { key: string; value: string; appId?: string | null; kind?: FactKind; importance?: number },
    MemoryFact
  >()('POST', '/cofounder/memory/facts'),
  approveMemoryFact: coreRoute<{ id: string }, { id: string; status: 'active' }>()(
    'POST',
    '/cofounder/memory/facts/:id/approve',
  ),
  supersedeMemoryFact: coreRoute<{ id: string }, { id: string; status: 'superseded' }>()(
    'POST',
    '/cofounder/memory/facts/:id/supersede',
  ),
  listMemoryEpisodes: coreRoute<
    ListFilter & { onlyWithOutcome?: boolean },
    { episodes: StoredEpisode[] }
  >()('GET', '/cofounder/memory/episodes'),
  listReflections: coreRoute<{ limit?: number }, { reflections: StoredReflection[] }>()(
    'GET',
    '/cofounder/memory/reflections',
  ),
  /** Waits for the whole pass; a failed one is a result, too. */
  triggerReflection: coreRoute<{ appId?: string | null }, ReflectionResult>()(
    'POST',
    '/cofounder/memory/reflections',
  ),
  listMemoryLinks: coreRoute<object, { links: MemoryLink[] }>()('GET', '/cofounder/memory/links'),
};

export type MemoryFile = { filename: string; contentType: string; content: string };

export type MemoryImport = {
  facts?: readonly unknown[];
  episodes?: readonly unknown[];
  /** Takes the place of each row's own app. */
  targetAppId?: string | null;
  /** "active" facts count at once; the others wait for the owner's approval. */
  mode?: 'active' | 'pending';
};

export type ImportPreview = {
  dryRun: true;
  mode: 'active' | 'pending';
  summary: {
    factsToInsert: number;
    factsToUpdate: number;
    factsUnchanged: number;
    episodesToInsert: number;
  };
  preview: { key: string; appId: string | null; action: 'insert' | 'update' | 'noop' }[];
};

export type ImportResult = {
  factsWritten: number;
  episodesWritten: number;
  /** Takes the import back. */
  batchId: string;
  mode: 'active' | 'pending';
};

export const memoryTransferRoutes = {
  exportMemory: coreRoute<{ appId?: string; format?: 'json' | 'markdown' }, MemoryFile>()(
    'GET',
    '/cofounder/memory/export',
  ),
  importMemory: coreRoute<MemoryImport & { dryRun?: boolean }, ImportResult | ImportPreview>()(
    'POST',
    '/cofounder/memory/import',
  ),
  undoMemoryImport: coreRoute<
    { batchId: string },
    { batchId: string; factsRestored: number; factsDeleted: number; episodesDeleted: number }
  >()('DELETE', '/cofounder/memory/imports/:batchId'),
};
