import { knowledgeSourceRoutes as routes, type SyncKind } from '#common/api/knowledge-sources.ts';
import { memoryRoutes } from '#common/api/memory.ts';
import { signalRoutes } from '#common/api/signals.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';
import { readKnowledgeFile } from './knowledge-file.ts';

/** What a new source brings along. */
const LEARNED = [memoryRoutes.listMemoryFacts, memoryRoutes.listMemoryLinks];

export const useKnowledgeSources = () => useApiQuery(routes.listKnowledgeSources, { limit: 500 });

export type Material =
  | { kind: 'text'; text: string }
  | { kind: 'url'; url: string; isWatched: boolean }
  | { kind: 'file'; file: File }
  | { kind: 'notion'; pageId: string; isWatched: boolean };

export type Reading = { material: Material; appId: string | null; title: string | null };

async function read({ material, ...placed }: Reading) {
  switch (material.kind) {
    case 'text':
      return callApi(routes.ingestKnowledge, { ...placed, ...material });
    case 'file': {
      const { text, title } = await readKnowledgeFile(material.file);
      return callApi(routes.ingestKnowledge, {
        kind: 'file',
        text,
        ...placed,
        title: placed.title ?? title,
      });
    }
    case 'url':
      return callApi(routes.ingestKnowledge, { ...placed, kind: 'url', url: material.url });
    case 'notion':
      return callApi(routes.ingestNotionPageController, { ...placed, pageId: material.pageId });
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
  const sourceId = result.source.id;
  if (place) await callApi(routes.subscribeKnowledgeSync, { ...placed, ...place, sourceId });
  return result;
}

export const useIngestKnowledge = () =>
  useApiChange(ingestMaterial, routes.listKnowledgeSources, ...LEARNED);

/** The last edited first; those whose title has the words. */
export const useNotionPages = (query: string) =>
  useApiQuery(routes.listNotionPagesController, { query }, { retries: 0, staleTime: 30_000 });

export const useDeleteKnowledgeSource = () =>
  useApiChange(routes.deleteKnowledgeSource, routes.listKnowledgeSources, ...LEARNED);

export const useToggleKnowledgeSync = () =>
  useApiChange(routes.toggleKnowledgeSync, routes.listKnowledgeSources);

export const useAuditKnowledgeSource = () =>
  useApiChange(
    routes.auditKnowledgeSource,
    routes.listKnowledgeSources,
    memoryRoutes.listMemoryLinks,
    signalRoutes,
  );
