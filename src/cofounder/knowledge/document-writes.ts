/** Writing documents. What one said before stays as a revision, whoever writes at the same moment. */

import { createHash } from 'node:crypto';
import {
  AGENTS_MD_PATH,
  BUSINESS_CONTEXT_PATH,
  type CofounderDocument,
} from '#common/api/documents.ts';
import { unlessRefused } from '#common/database.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { supabase } from '#server/database/client.ts';
import { documentEmbedInput, embeddingOf } from '../memory/facts-and-episodes/embeddings.ts';
import {
  defaultDepartment,
  defaultKind,
  defaultTitle,
  normalizeDocumentPath,
} from './document-defaults.ts';
import {
  COLUMNS,
  type DocumentFields,
  type DocumentInput,
  type DocumentRow,
  readKeptRow,
  readRow,
  toDocument,
} from './document-rows.ts';
import { mergedText } from './merged-text.ts';

const MAX_ATTEMPTS = 4;

/** Keeps what the document said before as a revision. Null for an invalid path. */
export async function writeDocument(
  ownerEmail: string,
  { base, ...input }: DocumentInput,
  { author = 'user' }: { author?: string } = {},
): Promise<CofounderDocument | null> {
  const path = normalizeDocumentPath(input.path);
  if (!path) return null;
  return untilUndisturbed(async () => {
    const stored = await readKeptRow(ownerEmail, path);
    if (!stored) return create(ownerEmail, path, input, author);
    if (stored.deleted_at) return change(stored, { ...DEFAULTS, ...input }, author);
    const text = input.content;
    const content = base === undefined ? text : mergedText({ text, base, stored: stored.content });
    return change(stored, { ...input, content }, author);
  });
}

/** For a new document in the place of a deleted one, whose texts stay as its revisions. */
const DEFAULTS: DocumentFields = {
  title: null,
  appId: null,
  kind: null,
  department: null,
  visibility: null,
  alwaysInject: null,
  frontmatter: null,
};

/** Null when there is no such document. */
export async function updateDocumentMetadata(
  ownerEmail: string,
  path: string,
  fields: Pick<DocumentFields, 'appId' | 'title' | 'visibility' | 'alwaysInject'>,
): Promise<CofounderDocument | null> {
  const normalized = normalizeDocumentPath(path);
  if (!normalized) return null;
  const { appId, title, visibility, alwaysInject } = fields;
  const changes = { appId, title, visibility, alwaysInject };
  const isUnchanged = Object.values(changes).every((value) => value === undefined);
  return untilUndisturbed(async () => {
    const stored = await readRow(ownerEmail, normalized);
    return isUnchanged || !stored ? stored : change(stored, changes, stored.author);
  });
}

/** Another one wrote the document between reading and writing it. */
const DISTURBED = Symbol('disturbed');

async function untilUndisturbed(
  write: () => Promise<DocumentRow | null | typeof DISTURBED>,
): Promise<CofounderDocument | null> {
  for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
    const row = await write();
    if (row !== DISTURBED) return row && toDocument(row);
  }
  throw new Error('Others keep changing the document. Try again in a moment.');
}

async function create(
  ownerEmail: string,
  path: string,
  { content, ...fields }: DocumentFields & { content: string },
  author: string,
) {
  const columns = columnsOf(path, content, fields, null);
  const insertion = supabase
    .from('cofounder_documents')
    .insert({
      owner_email: ownerEmail,
      path,
      ...columns,
      ...contentColumns(content),
      author,
      embedding: await embeddingOf(ownerEmail, documentEmbedInput(path, columns.title, content)),
    })
    .select(COLUMNS)
    .overrideTypes<DocumentRow>()
    .single();
  return (await unlessRefused('there already', insertion))?.data ?? DISTURBED;
}

async function change(
  stored: DocumentRow,
  { content = stored.content, ...fields }: DocumentFields & { content?: string },
  author: string,
) {
  const columns = columnsOf(stored.path, content, fields, stored);
  // Only what changes, so that two changes of different fields at once both hold.
  const changed = Object.entries(columns).filter(
    ([column, value]) => value !== stored[column as keyof DocumentRow],
  );
  const written = contentColumns(content);
  const isNewContent = written.content_hash !== stored.content_hash;
  if (isNewContent && stored.content.trim()) await keepRevision(stored);
  const { data } = await supabase
    .from('cofounder_documents')
    .update({
      ...Object.fromEntries(changed),
      ...(isNewContent && { ...written, author, revision: stored.revision + 1 }),
      ...((isNewContent || columns.title !== stored.title) && {
        embedding: await embeddingOf(
          stored.owner_email,
          documentEmbedInput(stored.path, columns.title, content),
        ),
      }),
      updated_at: new Date().toISOString(),
      deleted_at: null,
    })
    .eq('id', stored.id)
    .eq('revision', stored.revision)
    .select(COLUMNS)
    .overrideTypes<DocumentRow>()
    .maybeSingle();
  return data ?? DISTURBED;
}

async function keepRevision({ id, owner_email, revision, content, author }: DocumentRow) {
  await supabase
    .from('cofounder_document_revisions')
    .upsert(
      { document_id: id, owner_email, revision, content, author },
      { onConflict: 'document_id,revision', ignoreDuplicates: true },
    );
}

function columnsOf(
  path: string,
  content: string,
  fields: DocumentFields,
  stored: DocumentRow | null,
) {
  const pick = <Value>(given: Value | null | undefined, kept: Value | undefined, other: Value) =>
    given === undefined && kept !== undefined ? kept : (given ?? other);
  return {
    app_id: pick<string | null>(fields.appId, stored?.app_id, null),
    kind: pick(fields.kind, stored?.kind, defaultKind(path)),
    department: pick<string | null>(fields.department, stored?.department, defaultDepartment(path)),
    title: pick<string | null>(fields.title, stored?.title, defaultTitle(path, content)),
    visibility: pick(fields.visibility, stored?.visibility, 'agents'),
    always_inject: pick(fields.alwaysInject, stored?.always_inject, path === BUSINESS_CONTEXT_PATH),
    frontmatter: pick<LooseRecord | null>(fields.frontmatter, stored?.frontmatter, {}),
  };
}

function contentColumns(content: string) {
  return {
    content,
    content_size: content.length,
    content_hash: createHash('sha256').update(content).digest('hex'),
  };
}

/**
 * Its text and revisions stay, so that it can be brought back. False for an invalid path; true also when
 * there was no such document.
 */
export async function deleteDocument(ownerEmail: string, path: string): Promise<boolean> {
  const normalized = normalizeDocumentPath(path);
  if (!normalized) return false;
  await supabase
    .from('cofounder_documents')
    .update({ deleted_at: new Date().toISOString() })
    .eq('owner_email', ownerEmail)
    .eq('path', normalized)
    .is('deleted_at', null);
  return true;
}

/** Null when no document was deleted there. */
export async function restoreDocument(
  ownerEmail: string,
  path: string,
): Promise<CofounderDocument | null> {
  const { data } = await supabase
    .from('cofounder_documents')
    .update({ deleted_at: null })
    .eq('owner_email', ownerEmail)
    .eq('path', normalizeDocumentPath(path) ?? '')
    .not('deleted_at', 'is', null)
    .select(COLUMNS)
    .overrideTypes<DocumentRow>()
    .maybeSingle();
  return data && toDocument(data);
}

/** Headings that invite the founder to write. */
const SEEDS: readonly { path: string; content: string }[] = [
  {
    path: BUSINESS_CONTEXT_PATH,
    content: `# Business context

What every agent should know about the company.

## What we are building

## Who it is for

## How it makes money

## What sets us apart
`,
  },
  {
    path: AGENTS_MD_PATH,
    content: `# Workspace rules

What every agent here keeps to, one rule a line.

## Always

## Never
`,
  },
];

/** Creates the founder's own documents where they are missing; answers which. */
export async function seedWorkspaceLibrary(ownerEmail: string): Promise<string[]> {
  const created: string[] = [];
  for (const { path, content } of SEEDS) {
    if (await readRow(ownerEmail, path)) continue;
    if (await writeDocument(ownerEmail, { path, content })) created.push(path);
  }
  return created;
}
