/** The library, and what agents suggest to change in what the owner has written. */

import {
  DOCUMENT_VISIBILITIES,
  type DocumentVisibility,
  type documentRoutes,
  sharingItsPrompts,
} from '#common/api/documents.ts';
import { type knowledgePatchRoutes, PATCH_STATUSES } from '#common/api/knowledge-patches.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { rounded } from '#common/rounded.ts';
import { cutText, storableText } from '#common/short-text.ts';
import type { Handler } from '#server/api/area.ts';
import {
  appsOfSeat,
  isAppOfSeat,
  isReadableBySeat,
  limitOf,
  ownerOf,
  profileText,
  refuseMissing,
  refuseSeat,
} from '#server/api/requests.ts';
import { error, ok, type Reply, type ServerContext } from '#server/http.ts';
import { normalizeDocumentPath } from '../knowledge/document-defaults.ts';
import * as writes from '../knowledge/document-writes.ts';
import * as library from '../knowledge/documents.ts';
import {
  applyPatch,
  countPendingPatches,
  getPatch,
  listPatches,
  rejectPatch,
} from '../knowledge/patches.ts';

const SEARCH_SNIPPET_CHARS = 300;
const DEFAULT_RESULTS = 6;
const MAX_RESULTS = 20;
const SHOWN_REVISIONS = 10;
const LISTED_REVISIONS = 20;
const MAX_CONTENT_CHARS = 200_000;
const MAX_PATH_CHARS = 400;
const MAX_PATCHES = 200;

/** They share the room that a prompt has for them. */
const MAX_ALWAYS_INJECT = 5;

export const listDocuments: Handler<typeof documentRoutes.listDocuments> = async (c, given) => {
  const listed = await library.listDocuments(ownerOf(c), {
    appId: profileText(given.appId),
    department: profileText(given.department),
    includePrivate: true,
    isDeleted: String(given.deleted) === 'true',
  });
  const documents = listed
    .filter(({ appId }) => isReadableBySeat(c, appId))
    .map(({ path, appId, visibility, alwaysInject, size }) => {
      return { path, appId, visibility, alwaysInject, size };
    });
  return ok(c, { count: documents.length, documents });
};

export const searchDocuments: Handler<typeof documentRoutes.searchDocuments> = async (c, given) => {
  const query = profileText(given.q);
  if (!query) return refuseMissing(c, 'q is required');
  const limit = limitOf(given.limit, DEFAULT_RESULTS, MAX_RESULTS);
  const appId = profileText(given.appId);
  const matches = await library.searchDocuments(ownerOf(c), appId, query, limit);
  const results = matches
    .filter((match) => isReadableBySeat(c, match.appId))
    .map(({ path, title, department, appId: of, similarity, content }) => ({
      path,
      title,
      department,
      appId: of,
      similarity: rounded(similarity, 3),
      snippet: cutText(content, SEARCH_SNIPPET_CHARS),
      truncated: content.length > SEARCH_SNIPPET_CHARS,
    }));
  return ok(c, { count: results.length, results });
};

export const getDocument: Handler<typeof documentRoutes.getDocument> = async (c, given) => {
  const path = profileText(given.path, MAX_PATH_CHARS);
  if (!path) return refuseMissing(c, 'path is required');
  const document = await library.getDocument(ownerOf(c), path);
  if (!document || !isReadableBySeat(c, document.appId)) {
    return error(c, 'NOT_FOUND', 'no document at that path', 404);
  }
  const kept = await library.listRevisions(ownerOf(c), document.id, SHOWN_REVISIONS);
  const revisions = kept.map(({ content: _, ...revision }) => revision);
  return ok(c, { document, revisions });
};

export const listDocumentRevisions: Handler<typeof documentRoutes.listDocumentRevisions> = async (
  c,
  given,
) => {
  const id = profileText(given.id);
  if (!id) return refuseMissing(c, 'id is required');
  const documents = await library.listDocuments(ownerOf(c), { includePrivate: true });
  const isReadable = documents.some((one) => one.id === id && isReadableBySeat(c, one.appId));
  const revisions = isReadable ? await library.listRevisions(ownerOf(c), id, LISTED_REVISIONS) : [];
  return ok(c, { count: revisions.length, revisions });
};

type Metadata = {
  appId?: string | null;
  title?: string | null;
  visibility?: DocumentVisibility;
  alwaysInject?: boolean;
};

export const writeDocument: Handler<typeof documentRoutes.writeDocument> = async (c, given) => {
  const asked = profileText(given.path, MAX_PATH_CHARS);
  if (!asked) return refuseMissing(c, 'path is required');
  const { content, base, department } = given;
  if (typeof content !== 'string') return refuseMissing(c, 'content is required');
  if (isUnknownVisibility(given.visibility)) return refuseVisibility(c);
  if (content.length > MAX_CONTENT_CHARS) {
    return error(c, 'INVALID_PARAM', 'content exceeds 200,000 characters', 400);
  }
  const path = normalizeDocumentPath(asked);
  if (!path) return refusePath(c);
  const metadata = metadataIn(given);
  const refusal = await refusalOf(c, path, metadata);
  if (refusal) return refusal;
  const document = await writes.writeDocument(ownerOf(c), {
    ...metadata,
    path,
    content: storableText(content),
    ...(typeof base === 'string' && { base: storableText(base) }),
    ...(department !== undefined && { department: profileText(department, 40) }),
  });
  return document ? ok(c, { document }) : refusePath(c);
};

export const updateDocumentMetadata: Handler<typeof documentRoutes.updateDocumentMetadata> = async (
  c,
  given,
) => {
  const asked = profileText(given.path, MAX_PATH_CHARS);
  if (!asked) return refuseMissing(c, 'path is required');
  if (isUnknownVisibility(given.visibility)) return refuseVisibility(c);
  const path = normalizeDocumentPath(asked);
  if (!path) return refusePath(c);
  const metadata = metadataIn(given);
  const refusal = await refusalOf(c, path, metadata);
  if (refusal) return refusal;
  const document = await writes.updateDocumentMetadata(ownerOf(c), path, metadata);
  return document ? ok(c, { document }) : error(c, 'NOT_FOUND', `no document at ${path}`, 404);
};

const isUnknownVisibility = (value: unknown) =>
  value !== undefined && !DOCUMENT_VISIBILITIES.some((one) => one === value);

const refuseVisibility = (c: ServerContext) =>
  error(c, 'INVALID_PARAM', `visibility must be one of ${DOCUMENT_VISIBILITIES.join(', ')}`, 400);

const refusePath = (c: ServerContext) =>
  error(c, 'INVALID_PARAM', "path must be a relative markdown path without '..'", 400);

/** The members that the request has. */
function metadataIn({ appId, title, visibility, alwaysInject }: LooseRecord): Metadata {
  return {
    ...(appId !== undefined && { appId: profileText(appId, 40) }),
    ...(title !== undefined && { title: profileText(title, 200) }),
    ...(visibility !== undefined && { visibility: visibility as DocumentVisibility }),
    ...(alwaysInject !== undefined && { alwaysInject: alwaysInject === true }),
  };
}

async function refusalOf(
  c: ServerContext,
  path: string,
  { appId, alwaysInject }: Metadata,
): Promise<Reply<never> | null> {
  if (!(await isWritable(c, path, appId))) return refuseSeat(c);
  if (!alwaysInject) return null;
  const documents = await library.listDocuments(ownerOf(c), { includePrivate: true });
  const { appId: storedFor = null } = documents.find((one) => one.path === path) ?? {};
  const others = sharingItsPrompts(
    { path, appId: appId === undefined ? storedFor : appId },
    documents,
  );
  if (others.length < MAX_ALWAYS_INJECT) return null;
  const taken = others.map((one) => one.path).join(', ');
  const message = `at most ${MAX_ALWAYS_INJECT} documents can be always-injected; currently: ${taken}`;
  return error(c, 'LIMIT_REACHED', message, 400);
}

/** Whoever has some apps only changes their documents, and takes none from elsewhere. */
async function isWritable(c: ServerContext, path: string, appId?: string | null) {
  if (isAppOfSeat(c, null)) return true;
  const stored = await library.getDocument(ownerOf(c), path);
  const owners = [stored?.appId, appId].filter((id) => id !== undefined);
  return owners.length > 0 && owners.every((id) => isAppOfSeat(c, id));
}

export const deleteDocument: Handler<typeof documentRoutes.deleteDocument> = async (c, given) => {
  const path = profileText(given.path, MAX_PATH_CHARS);
  if (!path) return refuseMissing(c, 'path is required');
  if (!(await isWritable(c, path))) return refuseSeat(c);
  const isDeleted = await writes.deleteDocument(ownerOf(c), path);
  return isDeleted ? ok(c, { deleted: true, path }) : refusePath(c);
};

export const restoreDocument: Handler<typeof documentRoutes.restoreDocument> = async (c, given) => {
  const path = profileText(given.path, MAX_PATH_CHARS);
  if (!path) return refuseMissing(c, 'path is required');
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const document = await writes.restoreDocument(ownerOf(c), path);
  return document
    ? ok(c, { document })
    : error(c, 'NOT_FOUND', 'no document was deleted there', 404);
};

export const seedDocuments: Handler<typeof documentRoutes.seedDocuments> = async (c) => {
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  const created = await writes.seedWorkspaceLibrary(ownerOf(c));
  return ok(c, { created, seeded: created.length > 0 });
};

export const listKnowledgePatches: Handler<
  typeof knowledgePatchRoutes.listKnowledgePatches
> = async (c, given) => {
  const asked = given.status ?? 'pending';
  const status = asked === 'open' ? asked : PATCH_STATUSES.find((one) => one === asked);
  if (!status) {
    const message = `status must be one of ${PATCH_STATUSES.join(', ')}`;
    return error(c, 'INVALID_PARAM', message, 400);
  }
  const ownerEmail = ownerOf(c);
  const limit = limitOf(given.limit, 50, MAX_PATCHES);
  const wanted = { appId: profileText(given.appId), withinApps: appsOfSeat(c) };
  const [patches, pendingCount] = await Promise.all([
    listPatches(ownerEmail, { ...wanted, status, limit }),
    countPendingPatches(ownerEmail),
  ]);
  return ok(c, { count: patches.length, pendingCount, patches });
};

export const applyKnowledgePatch: Handler<typeof knowledgePatchRoutes.applyKnowledgePatch> = async (
  c,
  { id, value, force },
) => {
  if (!(await isPatchOfSeat(c, String(id)))) return refuseSeat(c);
  const outcome = await applyPatch(ownerOf(c), String(id), {
    overrideValue: typeof value === 'string' ? storableText(value) : null,
    force: force === true,
  });
  if (outcome.status === 'applied') return ok(c, { applied: true, patch: outcome.patch });
  if (outcome.status === 'failed') return error(c, 'APPLY_FAILED', outcome.reason, 400);
  const message =
    'This changed after the suggestion was made. Review the current value before applying.';
  const { currentValue, patch } = outcome;
  return error(c, 'PATCH_STALE', message, 409, { currentValue, patch });
};

export const rejectKnowledgePatch: Handler<
  typeof knowledgePatchRoutes.rejectKnowledgePatch
> = async (c, { id }) => {
  if (!(await isPatchOfSeat(c, String(id)))) return refuseSeat(c);
  if (await rejectPatch(ownerOf(c), String(id))) return ok(c, { rejected: true });
  return error(c, 'REJECT_FAILED', 'Patch not found or already reviewed.', 400);
};

async function isPatchOfSeat(c: ServerContext, id: string): Promise<boolean> {
  if (isAppOfSeat(c, null)) return true;
  const patch = await getPatch(ownerOf(c), id);
  return !patch || isAppOfSeat(c, patch.appId);
}
