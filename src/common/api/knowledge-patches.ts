/** What agents suggest to change in what the owner has written, until the owner decides. */

import { coreRoute } from './route.ts';

export const PATCH_STATUSES = ['pending', 'applied', 'rejected', 'superseded', 'stale'] as const;

export type PatchStatus = (typeof PATCH_STATUSES)[number];
export type PatchOrigin = 'run' | 'chat' | 'drift_audit' | 'fact_promotion';

export type KnowledgePatch = {
  id: string;
  ownerEmail: string;
  /** Null for what belongs to the whole company. */
  appId: string | null;
  targetType: 'company_profile' | 'app_profile' | 'document';
  /** Of a profile. */
  targetField: string | null;
  /** Of a document, and of the heading under which the text stands; null for the whole document. */
  targetPath: string | null;
  targetSection: string | null;
  /** What stood there when it was suggested. */
  currentValue: string | null;
  proposedValue: string;
  operation: 'replace' | 'append';
  rationale: string;
  origin: PatchOrigin;
  runId: string | null;
  status: PatchStatus;
  /** From 0 to 1. */
  confidence: number;
  evidence: unknown[];
  /** When a briefing first told of it. */
  surfacedAt: string | null;
  reviewedAt: string | null;
  createdAt: string;
  updatedAt: string;
};

type PatchFilter = {
  /** "open" waits for the owner, also where the text has changed since. */
  status?: PatchStatus | 'open';
  appId?: string | null;
  limit?: number;
};

export const knowledgePatchRoutes = {
  listKnowledgePatches: coreRoute<
    PatchFilter,
    { count: number; pendingCount: number; patches: KnowledgePatch[] }
  >()('GET', '/cofounder/knowledge-patches'),
  /** `value` takes the place of what is suggested; `force` replaces what was written since. */
  applyKnowledgePatch: coreRoute<
    { id: string; value?: string; force?: boolean },
    { applied: true; patch: KnowledgePatch }
  >()('POST', '/cofounder/knowledge-patches/:id/apply'),
  rejectKnowledgePatch: coreRoute<{ id: string }, { rejected: true }>()(
    'POST',
    '/cofounder/knowledge-patches/:id/reject',
  ),
};
