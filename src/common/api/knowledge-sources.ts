/** What the owner gave the co-founder to read, and what it took from it. */

import type { FactKind, FactStatus } from './memory.ts';
import { coreRoute } from './route.ts';

export const SOURCE_KINDS = ['url', 'text', 'note', 'file'] as const;
export const SYNC_KINDS = ['notion', 'url', 'slack_channel'] as const;

export type SourceKind = (typeof SOURCE_KINDS)[number];
export type SyncKind = (typeof SYNC_KINDS)[number];

/** Of a longer text only the beginning is read. */
export const MAX_SOURCE_CHARS = 24_000;

export type SourceAudit = {
  verdict: 'holds' | 'needs_changes';
  summary: string;
  changes: {
    /** Null for what no fact says yet. */
    existingFactId: string | null;
    existingFactKey: string | null;
    type: 'contradicts' | 'update' | 'supports' | 'gap';
    detail: string;
    suggestedValue: string | null;
  }[];
};

export type KnowledgeSource = {
  id: string;
  ownerEmail: string;
  /** Null for all of the owner's apps. */
  appId: string | null;
  kind: SourceKind;
  title: string | null;
  url: string | null;
  /** Empty in lists. */
  rawContent: string;
  contentHash: string;
  summary: string | null;
  status: 'pending' | 'ingested' | 'failed';
  factsExtracted: number;
  audit: SourceAudit | null;
  auditedAt: string | null;
  reviewDueAt: string | null;
  reviewDueReason: string | null;
  /** Why it could not be read. */
  error: string | null;
  createdAt: string;
  updatedAt: string;
};

export type IngestResult = {
  source: KnowledgeSource;
  /** The same text was read before: nothing is added. */
  alreadyIngested: boolean;
  facts: {
    factId: string;
    key: string;
    value: string;
    kind: FactKind;
    appId: string | null;
    status: FactStatus;
  }[];
  summary: string | null;
};

export type NotionPageSummary = {
  id: string;
  title: string;
  url: string | null;
  lastEditedAt: string | null;
};

/** A page or channel that is read again once a day. */
export type KnowledgeSyncSource = {
  id: string;
  ownerEmail: string;
  appId: string | null;
  kind: SyncKind;
  /** An address, or what the service calls it. */
  externalId: string;
  title: string | null;
  enabled: boolean;
  lastContentHash: string | null;
  lastSourceId: string | null;
  lastSyncedAt: string | null;
  lastError: string | null;
};

/** `sync` is there for one that was to be read again every day. */
export type ListedSource = KnowledgeSource & {
  sync: Pick<KnowledgeSyncSource, 'id' | 'enabled' | 'lastSyncedAt' | 'lastError'> | null;
};

type Placed = { appId?: string | null; title?: string | null };

export const knowledgeSourceRoutes = {
  /** Waits until the text is read. */
  ingestKnowledge: coreRoute<
    Placed & { kind?: SourceKind; url?: string; text?: string },
    IngestResult
  >()('POST', '/cofounder/memory/ingest'),
  /** A multipart form with one text file. */
  ingestKnowledgeFile: coreRoute<object, IngestResult>()('POST', '/cofounder/memory/ingest/file'),
  listKnowledgeSources: coreRoute<
    { appId?: string; limit?: number },
    { sources: ListedSource[] }
  >()('GET', '/cofounder/memory/sources'),
  getKnowledgeSource: coreRoute<{ id: string }, { source: KnowledgeSource }>()(
    'GET',
    '/cofounder/memory/sources/:id',
  ),
  /** The facts that were taken from it go too, unless the owner has changed or approved them. */
  deleteKnowledgeSource: coreRoute<
    { id: string },
    { deleted: true; pendingFactsSuperseded: number; factsSuperseded: number }
  >()('DELETE', '/cofounder/memory/sources/:id'),
  auditKnowledgeSource: coreRoute<
    { id: string },
    { source: KnowledgeSource; audit: SourceAudit }
  >()('POST', '/cofounder/memory/sources/:id/audit'),
  listNotionPagesController: coreRoute<
    { query?: string; limit?: number },
    { pages: NotionPageSummary[] }
  >()('GET', '/cofounder/memory/notion/pages'),
  ingestNotionPageController: coreRoute<Placed & { pageId: string }, IngestResult>()(
    'POST',
    '/cofounder/memory/notion/ingest',
  ),
  /** `sourceId` is what was just read there. */
  subscribeKnowledgeSync: coreRoute<
    Placed & { kind: SyncKind; externalId: string; sourceId?: string },
    KnowledgeSyncSource | null
  >()('POST', '/cofounder/knowledge-sync'),
  toggleKnowledgeSync: coreRoute<
    { id: string; enabled?: boolean },
    { id: string; enabled: boolean }
  >()('PATCH', '/cofounder/knowledge-sync/:id'),
};
