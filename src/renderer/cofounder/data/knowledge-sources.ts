import { knowledgeSourceRoutes, type SyncKind } from '#common/api/knowledge-sources.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { readKnowledgeFile } from './knowledge-file.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

/** What a new source brings along. */
const LEARNED = [cofounderKeys.memoryFacts, cofounderKeys.memoryLinks];

export const useKnowledgeSources = () =>
  useCofounderQuery(cofounderKeys.memorySources, knowledgeSourceRoutes.listKnowledgeSources, {});

const ingest = callCofounder(knowledgeSourceRoutes.ingestKnowledge);
const ingestNotion = callCofounder(knowledgeSourceRoutes.ingestNotionPageController);
const subscribe = callCofounder(knowledgeSourceRoutes.subscribeKnowledgeSync);

export type Material =
  | { kind: 'text'; text: string }
  | { kind: 'url'; url: string; isWatched: boolean }
  | { kind: 'file'; file: File }
  | { kind: 'notion'; pageId: string; isWatched: boolean };

export type Reading = { material: Material; appId: string | null; title: string | null };

async function read({ material, ...placed }: Reading) {
  switch (material.kind) {
    case 'text':
      return ingest({ ...placed, ...material });
    case 'file': {
      const { text, title } = await readKnowledgeFile(material.file);
      return ingest({ kind: 'file', text, ...placed, title: placed.title ?? title });
    }
    case 'url':
      return ingest({ ...placed, kind: 'url', url: material.url });
    case 'notion':
      return ingestNotion({ ...placed, pageId: material.pageId });
  }
}

/** Where the same material is found tomorrow. */
function placeOf(material: Material): { kind: SyncKind; externalId: string } | null {
  if (material.kind === 'url') return { kind: 'url', externalId: material.url };
  return material.kind === 'notion' ? { kind: 'notion', externalId: material.pageId } : null;
}

async function ingestMaterial(reading: Reading) {
  const { material, ...placed } = reading;
  const result = await read(reading);
  const place = 'isWatched' in material && material.isWatched ? placeOf(material) : null;
  if (place) await subscribe({ ...placed, ...place });
  return result;
}

export const useIngestKnowledge = () =>
  useShownChange(ingestMaterial, cofounderKeys.memorySources, ...LEARNED);

/** The last edited first; those whose title has the words. */
export const useNotionPages = (query: string) =>
  useCofounderQuery(
    cofounderKeys.notionPages,
    knowledgeSourceRoutes.listNotionPagesController,
    { query },
    { retries: 0, staleTime: 30_000 },
  );

export const useDeleteKnowledgeSource = () =>
  useShownChange(
    callCofounder(knowledgeSourceRoutes.deleteKnowledgeSource),
    cofounderKeys.memorySources,
    ...LEARNED,
  );

export const useAuditKnowledgeSource = () =>
  useShownChange(
    callCofounder(knowledgeSourceRoutes.auditKnowledgeSource),
    cofounderKeys.memorySources,
    cofounderKeys.memoryLinks,
    cofounderKeys.signals,
  );
