/** The library: markdown documents that the founder and the agents write. */

import {
  AGENTS_MD_PATH,
  type CofounderDocument,
  type DocumentRevision,
  type DocumentSummary,
} from '#common/api/documents.ts';
import { supabase } from '#server/database/client.ts';
import { ofAppOrGlobal, quotedValue } from '#server/database/filter-text.ts';
import { findTexts } from '../memory/facts-and-episodes/find-texts.ts';
import { normalizeDocumentPath } from './document-defaults.ts';
import {
  COLUMNS,
  type DocumentMatch,
  type DocumentRow,
  readRow,
  SUMMARY_COLUMNS,
  type SummaryRow,
  toDocument,
  toSummary,
} from './document-rows.ts';

/** Private ones too. */
export async function getDocument(
  ownerEmail: string,
  path: string,
): Promise<CofounderDocument | null> {
  const normalized = normalizeDocumentPath(path);
  const row = normalized ? await readRow(ownerEmail, normalized) : null;
  return row && toDocument(row);
}

type DocumentFilter = {
  /** That app's documents and the company-wide ones. */
  appId?: string | null;
  department?: string | null;
  kind?: string | null;
  includePrivate?: boolean;
  /** Those that were deleted, in place of the others. */
  isDeleted?: boolean;
};

export async function listDocuments(
  ownerEmail: string,
  { appId, department, kind, includePrivate = false, isDeleted = false }: DocumentFilter = {},
): Promise<DocumentSummary[]> {
  let documents = supabase
    .from('cofounder_documents')
    .select(SUMMARY_COLUMNS)
    .eq('owner_email', ownerEmail);
  documents = isDeleted
    ? documents.not('deleted_at', 'is', null)
    : documents.is('deleted_at', null);
  if (appId) documents = documents.or(ofAppOrGlobal(appId));
  if (department) documents = documents.eq('department', department);
  if (kind) documents = documents.eq('kind', kind);
  if (!includePrivate) documents = documents.neq('visibility', 'private');
  const { data } = await documents.order('path').overrideTypes<SummaryRow>();
  return data.map(toSummary);
}

/** What agents may read on a subject, best first. */
export async function searchDocuments(
  ownerEmail: string,
  appId: string | null,
  query: string,
  limit = 6,
): Promise<DocumentMatch[]> {
  const found = await findTexts(
    { ownerEmail, appId, text: query, limit },
    {
      byMeaning: (meaning) =>
        supabase
          .rpc('match_cofounder_documents', meaning)
          .overrideTypes<Omit<DocumentMatch, 'appId'>>(),
      byWords: (words) => {
        const documents = supabase
          .rpc('find_cofounder_documents', words)
          .select(COLUMNS)
          .is('deleted_at', null)
          .neq('visibility', 'private')
          .neq('content', '')
          .limit(limit)
          .overrideTypes<DocumentRow>();
        return appId ? documents.or(ofAppOrGlobal(appId)) : documents;
      },
    },
  );
  return found.map((row) => ({
    id: row.id,
    appId: row.app_id,
    path: row.path,
    kind: row.kind,
    department: row.department,
    title: row.title,
    content: row.content,
    similarity: 'similarity' in row ? row.similarity : 0,
  }));
}

/** Newest first. */
export async function listRevisions(
  ownerEmail: string,
  documentId: string,
  limit = 50,
): Promise<DocumentRevision[]> {
  const { data } = await supabase
    .from('cofounder_document_revisions')
    .select('id, revision, author, content, createdAt:created_at')
    .eq('owner_email', ownerEmail)
    .eq('document_id', documentId)
    .order('revision', { ascending: false })
    .limit(limit)
    .overrideTypes<DocumentRevision>();
  return data;
}

type LibraryContext = {
  /** Company-wide ones first. */
  alwaysInject: CofounderDocument[];
  agentsMd: CofounderDocument | null;
};

/** The documents that enter every prompt about the app. */
export async function loadLibraryContext(
  ownerEmail: string,
  appId: string | null,
): Promise<LibraryContext> {
  const documents = supabase
    .from('cofounder_documents')
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .is('deleted_at', null)
    .neq('visibility', 'private')
    .or(`always_inject.is.true,path.eq.${quotedValue(AGENTS_MD_PATH)}`);
  const { data } = await (appId ? documents.or(ofAppOrGlobal(appId)) : documents.is('app_id', null))
    .order('app_id', { nullsFirst: true })
    .order('path')
    .overrideTypes<DocumentRow>();
  const found = data.map(toDocument);
  const isRules = ({ path }: CofounderDocument) => path === AGENTS_MD_PATH;
  return {
    alwaysInject: found.filter((document) => !isRules(document) && document.content.trim()),
    agentsMd: found.find((document) => isRules(document) && document.kind === 'agents_md') ?? null,
  };
}
