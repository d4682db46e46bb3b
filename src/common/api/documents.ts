/** The library: markdown documents that the owner and the agents write. */

import type { LooseRecord } from '../loose-values.ts';
import { coreRoute } from './route.ts';

/** "private" documents are the owner's alone. */
export const DOCUMENT_VISIBILITIES = ['agents', 'private'] as const;

export type DocumentVisibility = (typeof DOCUMENT_VISIBILITIES)[number];

/** What the owner says about the business; enters every prompt. */
export const BUSINESS_CONTEXT_PATH = 'business_context.md';

/** The rules that the founder sets for all agents. */
export const AGENTS_MD_PATH = 'AGENTS.md';

export const fileOf = (path: string): string => path.split('/').at(-1) ?? path;

/** What the founder alone writes, in whatever folder it lies. */
export const isProtectedPath = (path: string): boolean =>
  [BUSINESS_CONTEXT_PATH, AGENTS_MD_PATH].includes(fileOf(path));

/** The folders that the library knows. */
export const DEPARTMENTS = [
  'general',
  'engineering',
  'design',
  'marketing',
  'growth',
  'aso',
  'product',
  'sales',
  'support',
  'finance',
  'legal',
  'research',
] as const;

/** Characters that every prompt has for the documents that always enter, all of them together. */
export const ALWAYS_ON_CHAR_BUDGET = 4800;

/** Those that every prompt has for the founder's rules. */
export const RULES_CHAR_BUDGET = 4800;

type Injected = Pick<CofounderDocument, 'path' | 'appId' | 'alwaysInject'>;

/** The others that always enter a prompt together with this one: of the app that has most, if it's for all. */
export function sharingItsPrompts<Listed extends Injected>(
  { path, appId }: Pick<Injected, 'path' | 'appId'>,
  documents: readonly Listed[],
): Listed[] {
  const others = documents.filter((one) => one.alwaysInject && one.path !== path);
  const ofApps = Map.groupBy(others, (one) => one.appId);
  const ofAll = ofApps.get(null) ?? [];
  ofApps.delete(null);
  const fullest = [...ofApps.values()].toSorted((one, other) => other.length - one.length)[0];
  return [...ofAll, ...((appId ? ofApps.get(appId) : fullest) ?? [])];
}

export type CofounderDocument = {
  id: string;
  ownerEmail: string;
  /** Null for the whole company. */
  appId: string | null;
  path: string;
  kind: string;
  department: string | null;
  title: string | null;
  content: string;
  frontmatter: LooseRecord;
  visibility: DocumentVisibility;
  /** Enters every prompt. */
  alwaysInject: boolean;
  contentHash: string | null;
  revision: number;
  createdAt: string;
  updatedAt: string;
};

/** `size` counts characters. */
export type DocumentSummary = Omit<CofounderDocument, 'content'> & { size: number };

/** No more than the library's list shows: it names thousands of them. */
export type ListedDocument = Pick<
  DocumentSummary,
  'path' | 'appId' | 'visibility' | 'alwaysInject' | 'size'
>;

export type DocumentRevision = {
  id: string;
  revision: number;
  author: string;
  content: string;
  createdAt: string;
};

type FoundDocument = Pick<CofounderDocument, 'path' | 'title' | 'department' | 'appId'> & {
  /** 0 for a match of the words alone. */
  similarity: number;
  snippet: string;
  /** The document goes on after the snippet. */
  truncated: boolean;
};

/** What is left out stays as it is; null brings back the default. */
type Metadata = {
  path: string;
  appId?: string | null;
  title?: string | null;
  visibility?: DocumentVisibility;
  alwaysInject?: boolean;
};

type WrittenDocument = { document: CofounderDocument };

export const documentRoutes = {
  /** `deleted` lists those that can be brought back, in place of the others. */
  listDocuments: coreRoute<
    { appId?: string; department?: string; deleted?: boolean },
    { count: number; documents: ListedDocument[] }
  >()('GET', '/cofounder/documents'),
  searchDocuments: coreRoute<
    { q: string; appId?: string; limit?: number },
    { count: number; results: FoundDocument[] }
  >()('GET', '/cofounder/documents/search'),
  /** With its last revisions, without what they said. */
  getDocument: coreRoute<
    { path: string },
    WrittenDocument & { revisions: Omit<DocumentRevision, 'content'>[] }
  >()('GET', '/cofounder/documents/content'),
  listDocumentRevisions: coreRoute<
    { id: string },
    { count: number; revisions: DocumentRevision[] }
  >()('GET', '/cofounder/documents/revisions'),
  /** What others have written since `base`, from which `content` was made, stays in the document. */
  writeDocument: coreRoute<
    Metadata & { content: string; base?: string; department?: string | null },
    WrittenDocument
  >()('PUT', '/cofounder/documents'),
  updateDocumentMetadata: coreRoute<Metadata, WrittenDocument>()('PATCH', '/cofounder/documents'),
  deleteDocument: coreRoute<{ path: string }, { deleted: true; path: string }>()(
    'DELETE',
    '/cofounder/documents?path',
  ),
  restoreDocument: coreRoute<{ path: string }, WrittenDocument>()(
    'POST',
    '/cofounder/documents/restore',
  ),
  /** Creates the documents that every company has, where they are missing; answers their paths. */
  seedDocuments: coreRoute<object, { created: string[]; seeded: boolean }>()(
    'POST',
    '/cofounder/documents/seed',
  ),
};
