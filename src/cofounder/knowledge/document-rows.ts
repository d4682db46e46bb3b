/** Documents as records, and as the rows that hold them. */

import type {
  CofounderDocument,
  DocumentSummary,
  DocumentVisibility,
} from '#common/api/documents.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';

export type DocumentMatch = Pick<
  CofounderDocument,
  'id' | 'appId' | 'path' | 'kind' | 'department' | 'title' | 'content'
> & {
  /** 0 for a match of the words alone. */
  similarity: number;
};

/** What is left out stays as it is; null brings back the default. */
export type DocumentFields = {
  title?: string | null;
  appId?: string | null;
  kind?: string | null;
  department?: string | null;
  visibility?: DocumentVisibility | null;
  alwaysInject?: boolean | null;
  frontmatter?: LooseRecord | null;
};

export type DocumentInput = DocumentFields & {
  path: string;
  content: string;
  /** What `content` was made from, where others may have written since. */
  base?: string;
};

export type SummaryRow = {
  id: string;
  owner_email: string;
  app_id: string | null;
  path: string;
  kind: string;
  department: string | null;
  title: string | null;
  frontmatter: LooseRecord | null;
  visibility: DocumentVisibility;
  always_inject: boolean;
  content_hash: string | null;
  content_size: number | null;
  revision: number;
  author: string;
  created_at: string;
  updated_at: string;
  deleted_at: string | null;
};
export type DocumentRow = SummaryRow & { content: string };

export const SUMMARY_COLUMNS =
  'id, owner_email, app_id, path, kind, department, title, frontmatter, visibility, always_inject, content_hash, content_size, revision, author, created_at, updated_at, deleted_at';
export const COLUMNS = `${SUMMARY_COLUMNS}, content`;

export function toSummary(row: SummaryRow): DocumentSummary {
  return {
    id: row.id,
    ownerEmail: row.owner_email,
    appId: row.app_id,
    path: row.path,
    kind: row.kind,
    department: row.department,
    title: row.title,
    frontmatter: row.frontmatter ?? {},
    visibility: row.visibility,
    alwaysInject: row.always_inject,
    contentHash: row.content_hash,
    revision: row.revision,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
    size: row.content_size ?? 0,
  };
}

export function toDocument(row: DocumentRow): CofounderDocument {
  const { size: _, ...summary } = toSummary(row);
  return { ...summary, content: row.content };
}

export async function readRow(ownerEmail: string, path: string): Promise<DocumentRow | null> {
  const row = await readKeptRow(ownerEmail, path);
  return row?.deleted_at ? null : row;
}

/** Also one that was deleted: it still has its path. */
export async function readKeptRow(ownerEmail: string, path: string): Promise<DocumentRow | null> {
  const { data } = await supabase
    .from('cofounder_documents')
    .select(COLUMNS)
    .eq('owner_email', ownerEmail)
    .eq('path', path)
    .overrideTypes<DocumentRow>()
    .maybeSingle();
  return data;
}
