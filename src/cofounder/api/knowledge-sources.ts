/** The owner's own material: read in, listed, checked and taken back. */

import {
  type knowledgeSourceRoutes,
  SOURCE_KINDS,
  SYNC_KINDS,
} from '#common/api/knowledge-sources.ts';
import { errorMessage } from '#common/error-message.ts';
import type { Handler } from '#server/api/area.ts';
import {
  appsOfSeat,
  isAppOfSeat,
  isReadableBySeat,
  knowledgeFileUpload,
  limitOf,
  ownerOf,
  profileText,
  refuseMissing,
  refuseSeat,
} from '#server/api/requests.ts';
import { error, ok, type Reply, type ServerContext } from '#server/http.ts';
import { ingestNotionPage, listNotionPages } from '../knowledge/notion-pages.ts';
import { auditKnowledgeSource as audit } from '../knowledge/sources/source-audit.ts';
import {
  deleteSource,
  getSource,
  type IngestInput,
  ingestKnowledge as ingest,
  listSources,
} from '../knowledge/sources/sources.ts';
import {
  endSyncOf,
  setSyncEnabled,
  subscribeSyncSource,
  syncsOfSources,
} from '../knowledge/sources/sync-sources.ts';

const SOURCES = 100;
const MAX_SOURCES = 500;
const PAGES = 25;
const MAX_PAGES = 50;
const MAX_URL_CHARS = 2000;
const MAX_TEXT_CHARS = 2_000_000;
const TEXT_FILE = /\.(?:txt|md|markdown|mdx|csv|json|text)$/i;

/** What the service says goes to the owner as it is. */
async function answered<Data>(
  c: ServerContext,
  code: string,
  work: Promise<Data>,
  status: 400 | 500 = 500,
): Promise<Reply<Data>> {
  try {
    return ok(c, await work);
  } catch (failure) {
    return error(c, code, errorMessage(failure), status);
  }
}

type Given = Omit<IngestInput, 'ownerEmail' | 'trust'>;

function ingested(c: ServerContext, input: Given) {
  if (!isAppOfSeat(c, input.appId)) return refuseSeat(c);
  const reading = ingest({ ...input, ownerEmail: ownerOf(c), trust: 'owner' });
  const told = reading.then((result) =>
    // Nobody needs a whole page back.
    input.kind === 'url' ? { ...result, source: { ...result.source, rawContent: '' } } : result,
  );
  return answered(c, 'INGEST_FAILED', told);
}

export const ingestKnowledge: Handler<typeof knowledgeSourceRoutes.ingestKnowledge> = (
  c,
  given,
) => {
  const url = profileText(given.url, MAX_URL_CHARS);
  const kind = SOURCE_KINDS.find((one) => one === given.kind) ?? (url ? 'url' : 'text');
  const text = kind === 'url' ? null : profileText(given.text, MAX_TEXT_CHARS);
  if (kind === 'url' && !url) return refuseMissing(c, 'url is required');
  if (kind !== 'url' && !text) return refuseMissing(c, 'text is required');
  const [appId, title] = [profileText(given.appId), profileText(given.title, 200)];
  return ingested(c, { kind, url, text, appId, title });
};

export const ingestKnowledgeFile: Handler<
  typeof knowledgeSourceRoutes.ingestKnowledgeFile
> = async (c) => {
  const { file, fields } = await knowledgeFileUpload(c);
  if (!file) return refuseMissing(c, 'file is required');
  const name = file.name || 'upload.txt';
  const isText = file.type.startsWith('text/') || file.type === 'application/json';
  if (!isText && !TEXT_FILE.test(name)) {
    const message =
      'Only text files (.txt, .md, .markdown, .csv, .json) are supported. For PDFs, paste the text instead.';
    return error(c, 'UNSUPPORTED_FILE', message, 415);
  }
  const text = (await file.text()).trim();
  if (!text) return error(c, 'EMPTY_FILE', 'The uploaded file has no readable text.', 400);
  const title = profileText(fields.title, 200) ?? name.replace(/\.[^.]*$/, '');
  return ingested(c, { kind: 'file', text, appId: profileText(fields.appId), title });
};

export const listKnowledgeSources: Handler<
  typeof knowledgeSourceRoutes.listKnowledgeSources
> = async (c, given) => {
  const limit = limitOf(given.limit, SOURCES, MAX_SOURCES);
  const [listed, syncs] = await Promise.all([
    listSources(ownerOf(c), {
      appId: profileText(given.appId),
      withinApps: appsOfSeat(c),
      limit,
    }),
    syncsOfSources(ownerOf(c)),
  ]);
  const sources = listed.map((source) => ({ ...source, sync: syncs.get(source.id) ?? null }));
  return ok(c, { sources });
};

const notFound = (c: ServerContext) => error(c, 'NOT_FOUND', 'source not found', 404);

export const getKnowledgeSource: Handler<typeof knowledgeSourceRoutes.getKnowledgeSource> = async (
  c,
  { id },
) => {
  const source = await getSource(ownerOf(c), String(id));
  return source && isReadableBySeat(c, source.appId) ? ok(c, { source }) : notFound(c);
};

export const deleteKnowledgeSource: Handler<
  typeof knowledgeSourceRoutes.deleteKnowledgeSource
> = async (c, { id }) => {
  const source = await getSource(ownerOf(c), String(id));
  if (!source) return notFound(c);
  if (!isAppOfSeat(c, source.appId)) return refuseSeat(c);
  await endSyncOf(source);
  const { deleted, ...counts } = await deleteSource(source.ownerEmail, source.id);
  return deleted ? ok(c, { deleted, ...counts }) : notFound(c);
};

export const auditKnowledgeSource: Handler<
  typeof knowledgeSourceRoutes.auditKnowledgeSource
> = async (c, given) => {
  const sourceId = String(given.id);
  const source = await getSource(ownerOf(c), sourceId);
  if (source && !isAppOfSeat(c, source.appId)) return refuseSeat(c);
  return answered(c, 'AUDIT_FAILED', audit({ ownerEmail: ownerOf(c), sourceId }));
};

export const listNotionPagesController: Handler<
  typeof knowledgeSourceRoutes.listNotionPagesController
> = (c, given) => {
  const limit = limitOf(given.limit, PAGES, MAX_PAGES);
  const pages = listNotionPages(ownerOf(c), { query: String(given.query ?? ''), limit });
  return answered(
    c,
    'NOTION_ERROR',
    pages.then((found) => ({ pages: found })),
    400,
  );
};

export const ingestNotionPageController: Handler<
  typeof knowledgeSourceRoutes.ingestNotionPageController
> = (c, given) => {
  const pageId = profileText(given.pageId);
  if (!pageId) return refuseMissing(c, 'pageId is required');
  const [appId, title] = [profileText(given.appId), profileText(given.title, 200)];
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  const reading = ingestNotionPage({ ownerEmail: ownerOf(c), appId, pageId, title });
  return answered(c, 'NOTION_INGEST_FAILED', reading);
};

export const subscribeKnowledgeSync: Handler<
  typeof knowledgeSourceRoutes.subscribeKnowledgeSync
> = async (c, given) => {
  const kind = SYNC_KINDS.find((one) => one === given.kind);
  if (!kind) {
    return error(c, 'INVALID_KIND', "kind must be 'notion', 'url', or 'slack_channel'.", 400);
  }
  const { externalId } = given;
  if (typeof externalId !== 'string' || !externalId)
    return refuseMissing(c, 'externalId is required.');
  if (kind === 'url' && !/^https?:\/\//i.test(externalId.trim())) {
    const message = "externalId must be an http(s) URL for kind 'url'.";
    return error(c, 'INVALID_URL', message, 400);
  }
  const [appId, title] = [profileText(given.appId), profileText(given.title, 200)];
  if (!isAppOfSeat(c, appId)) return refuseSeat(c);
  const place = { ownerEmail: ownerOf(c), appId, kind, externalId, title };
  const sourceId = profileText(given.sourceId);
  return ok(c, await subscribeSyncSource({ ...place, sourceId }));
};

export const toggleKnowledgeSync: Handler<
  typeof knowledgeSourceRoutes.toggleKnowledgeSync
> = async (c, given) => {
  const [id, enabled] = [String(given.id), Boolean(given.enabled)];
  if (!isAppOfSeat(c, null)) return refuseSeat(c);
  await setSyncEnabled(ownerOf(c), id, enabled);
  return ok(c, { id, enabled });
};
