/**
 * The agent's tools for the document library. A refusal is an answer that the model can act on, never
 * an exception.
 */

import { tool } from 'ai';
import { z } from 'zod';
import { DEPARTMENTS, isProtectedPath } from '#common/api/documents.ts';
import { rounded } from '#common/rounded.ts';
import { cutText } from '#common/short-text.ts';
import { normalizeDocumentPath } from '../knowledge/document-defaults.ts';
import { deleteDocument, restoreDocument, writeDocument } from '../knowledge/document-writes.ts';
import { getDocument, listDocuments, searchDocuments } from '../knowledge/documents.ts';
import { rights } from './tool-rights.ts';

type DocumentToolContext = {
  ownerEmail: string;
  /** The app that the conversation is about. */
  appId: string | null;
  /** Documents of other apps don't exist for whoever asks; null means no limit. */
  appIds?: readonly string[] | null | undefined;
};

const MAX_READ_CHARS = 8000;
const MAX_SNIPPET_CHARS = 600;
const MAX_WRITE_CHARS = 40_000;
const DEFAULT_RESULTS = 6;
const MAX_RESULTS = 12;

const FOLDERS = DEPARTMENTS.join(', ');
const PRIVATE = 'That document is private to the founder and not available to you.';

const scopeOf = ({ appId }: { appId: string | null }) => (appId ? `app:${appId}` : 'company-wide');

function shortened(content: string, max: number): string {
  return content.length <= max ? content : `${cutText(content, max).trimEnd()}…`;
}

export function buildDocumentReadTools({ ownerEmail, appId, appIds }: DocumentToolContext) {
  return {
    search_documents: tool({
      metadata: rights({ autonomous: true }),
      description:
        "Searches the founder's notes and documents. Use it whenever a question touches strategy, positioning, pricing or past decisions. Returns previews; read_document gives the full text.",
      inputSchema: z.object({
        query: z.string().describe('In natural language, and in that of the documents.'),
        limit: z.number().optional().describe('Maximum number of results, 6 when left out.'),
      }),
      execute: async ({ query, limit = DEFAULT_RESULTS }) => {
        const count = Math.min(Math.max(Math.trunc(limit), 1), MAX_RESULTS);
        const matches = await searchDocuments(ownerEmail, appId, query, count);
        return {
          query,
          count: matches.length,
          results: matches.map((match) => ({
            path: match.path,
            title: match.title,
            department: match.department,
            scope: scopeOf(match),
            similarity: rounded(match.similarity, 3),
            preview: shortened(match.content.trim(), MAX_SNIPPET_CHARS),
          })),
          note:
            matches.length > 0
              ? 'Cite the document path when you use one of these.'
              : "Nothing in the library matches. Often only words are compared: try others, in the language of the documents, or look through list_documents. If it isn't there either, say so rather than guessing.",
        };
      },
    }),

    read_document: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Reads one document of the library by its exact path, such as search_documents gives, or a document in your context that was cut short.',
      inputSchema: z.object({
        path: z.string().describe('As search_documents returned it.'),
        from: z
          .number()
          .min(0)
          .default(0)
          .describe('Of a long one, where to read on: the `next` of the part before.'),
      }),
      execute: async ({ path, from }) => {
        const document = await getDocument(ownerEmail, path);
        if (!document || (document.appId && appIds?.includes(document.appId) === false)) {
          const note = 'No document at that path. Use list_documents to see what exists.';
          return { path, found: false, note };
        }
        if (document.visibility === 'private') return { path, found: false, note: PRIVATE };
        const rest = document.content.slice(from);
        const isCut = rest.length > MAX_READ_CHARS;
        return {
          path: document.path,
          found: true,
          title: document.title,
          department: document.department,
          scope: scopeOf(document),
          updatedAt: document.updatedAt,
          content: shortened(rest, MAX_READ_CHARS),
          truncated: isCut,
          ...(isCut && { next: from + cutText(rest, MAX_READ_CHARS).length }),
        };
      },
    }),

    list_documents: tool({
      metadata: rights({ autonomous: true }),
      description: 'The document library as a tree of paths, without contents.',
      inputSchema: z.object({
        department: z.string().optional().describe(`One folder: ${FOLDERS}.`),
      }),
      execute: async ({ department }) => {
        const documents = await listDocuments(ownerEmail, { appId, department });
        return {
          count: documents.length,
          documents: documents.map((document) => ({
            path: document.path,
            title: document.title,
            department: document.department,
            scope: scopeOf(document),
            size: document.size,
            updatedAt: document.updatedAt,
          })),
          ...(documents.length === 0 && {
            note: 'The library is empty. Do not invent business context — ask the founder.',
          }),
        };
      },
    }),
  };
}

export function buildDocumentWriteTools({ ownerEmail, appId }: DocumentToolContext) {
  const refusal = (error: string) => ({ ok: false, error });
  return {
    write_document: tool({
      // Later briefings take the library for the founder's own notes.
      metadata: rights({
        writes: 'account',
        title: 'Write a document of the library',
        typed: ['content'],
      }),
      description:
        'Creates or replaces a document of the library, for durable notes such as research findings and decisions. Read all of it first when you mean to append. business_context.md and AGENTS.md cannot be written.',
      inputSchema: z.object({
        path: z
          .string()
          .describe(
            `Where to store it, such as "research/onboarding-interviews.md" or "growth/referral-test.md". Folders: ${FOLDERS}.`,
          ),
        content: z.string().describe('The full markdown text, beginning with a "# Title" heading.'),
        title: z.string().optional().describe('Replaces the title taken from the first heading.'),
        app_scoped: z
          .boolean()
          .optional()
          .describe('True ties the document to the current app instead of the whole company.'),
      }),
      execute: async ({ path: asked, content, title, app_scoped: isAppScoped }) => {
        const path = normalizeDocumentPath(asked);
        if (!path) {
          return refusal(`'${asked}' is not a valid document path. Use folder/name.md, no '..'.`);
        }
        if (isProtectedPath(path)) {
          return refusal(
            `${path} is founder-owned and cannot be written by you. If it is wrong or out of date, say so in your answer and let the founder edit it.`,
          );
        }
        if (content.length > MAX_WRITE_CHARS) {
          return refusal(
            `Document is too long (${content.length} chars, max ${MAX_WRITE_CHARS}). Split it.`,
          );
        }
        const existing = await getDocument(ownerEmail, path);
        if (existing?.visibility === 'private') return refusal(PRIVATE);
        const written = await writeDocument(
          ownerEmail,
          { path, content, title, appId: isAppScoped ? appId : null, alwaysInject: false },
          { author: 'agent' },
        );
        if (!written) return refusal('Write failed. Do not retry more than once.');
        return {
          ok: true,
          path: written.path,
          revision: written.revision,
          replaced: existing !== null,
          note: existing
            ? `Overwrote the previous version (revision ${existing.revision} was kept in history).`
            : 'Created.',
        };
      },
    }),

    delete_document: tool({
      metadata: rights({
        writes: 'account',
        title: 'Delete a document of the library',
        order: 'delete',
      }),
      description:
        'Deletes a document of the library. Only when the founder explicitly asks for it: a stale document is almost always better than a missing one.',
      inputSchema: z.object({ path: z.string().describe('Its exact path.') }),
      execute: async ({ path: asked }) => {
        const path = normalizeDocumentPath(asked);
        if (!path) return refusal('Invalid path.');
        if (isProtectedPath(path)) {
          return refusal(`${path} is founder-owned and cannot be deleted by you.`);
        }
        const existing = await getDocument(ownerEmail, path);
        if (!existing) return refusal('No document at that path.');
        if (existing.visibility === 'private') return refusal(PRIVATE);
        const isDeleted = await deleteDocument(ownerEmail, path);
        const note = 'The founder can have it back at any time: restore_document does that.';
        return isDeleted ? { ok: true, path, note } : refusal('Delete failed.');
      },
    }),

    restore_document: tool({
      metadata: rights({ writes: 'undoable' }),
      description:
        'Brings a deleted document of the library back, with its history. Without a path it lists what was deleted.',
      inputSchema: z.object({
        path: z.string().optional().describe('The path that the document had.'),
      }),
      execute: async ({ path }) => {
        if (!path) {
          const deleted = await listDocuments(ownerEmail, { appId, isDeleted: true });
          return { ok: true, deleted: deleted.map((document) => document.path) };
        }
        const restored = await restoreDocument(ownerEmail, path);
        return restored ? { ok: true, path: restored.path } : refusal('Nothing was deleted there.');
      },
    }),
  };
}
