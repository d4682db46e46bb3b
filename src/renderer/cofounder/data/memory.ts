/** What the co-founder knows and remembers, and the sources that it learned from. */

import { keepPreviousData } from '@tanstack/react-query';
import type { MemoryEpisode } from '#cofounder/memory/facts-and-episodes/episodes.ts';
import type { FactKind, MemoryFact } from '#cofounder/memory/facts-and-episodes/facts.ts';
import type { LooseRecord } from '#common/loose-values.ts';
import { apiGet, apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { readKnowledgeFile } from './knowledge-file.ts';
import { useCofounderChange, useCofounderQuery, withParameters } from './requests.ts';

const WHILE_FILTERING = { staleTime: 30_000, placeholderData: keepPreviousData } as const;

type FactFilter = { appId?: string; includeSuperseded?: boolean; limit?: number };

export const useMemoryFacts = ({ appId, includeSuperseded, limit }: FactFilter = {}) =>
  useCofounderQuery<{ facts: MemoryFact[] }>(
    [...cofounderKeys.memoryFacts, appId, includeSuperseded, limit],
    withParameters('/memory/facts', {
      appId,
      includeSuperseded,
      limit,
    }),
    WHILE_FILTERING,
  );

type EpisodeFilter = { appId?: string; onlyWithOutcome?: boolean; limit?: number };

export const useMemoryEpisodes = ({ appId, onlyWithOutcome, limit }: EpisodeFilter = {}) =>
  useCofounderQuery<{ episodes: MemoryEpisode[] }>(
    [...cofounderKeys.memoryEpisodes, appId, onlyWithOutcome, limit],
    withParameters('/memory/episodes', {
      appId,
      onlyWithOutcome,
      limit,
    }),
    WHILE_FILTERING,
  );

export const useMemoryLinks = () =>
  useCofounderQuery<{ links: LooseRecord[] }>(cofounderKeys.memoryLinks, '/memory/links');

type NewFact = { appId: string | null; key: string; value: string; kind: FactKind };

export const useCreateMemoryFact = () =>
  useCofounderChange(
    (fact: NewFact) => apiSend('POST', '/memory/facts', fact),
    cofounderKeys.memoryFacts,
  );

export const useTriggerReflection = () =>
  useCofounderChange(
    (scope: { appId?: string | null }) =>
      apiSend<LooseRecord>('POST', '/memory/reflections', scope),
    cofounderKeys.memoryFacts,
  );

type MemoryExport = { filename: string; contentType: string; content: string };

export const useExportMemory = () =>
  useCofounderChange(({ appId, format }: { appId?: string; format: 'json' | 'markdown' }) =>
    apiGet<MemoryExport>(withParameters('/memory/export', { appId, format })),
  );

export const useImportMemory = () =>
  useCofounderChange(
    (memory: LooseRecord) => apiSend<LooseRecord>('POST', '/memory/import', memory),
    cofounderKeys.memoryFacts,
    cofounderKeys.memoryEpisodes,
  );

/** What a source changes: itself, the facts that it taught, and how they hang together. */
const LEARNED = [
  cofounderKeys.memorySources,
  cofounderKeys.memoryFacts,
  cofounderKeys.memoryLinks,
] as const;

type Knowledge = {
  kind: 'url' | 'text' | 'note' | 'file';
  url?: string;
  text?: string;
  title?: string;
  appId?: string | null;
};

const ingest = (knowledge: Knowledge) => apiSend<LooseRecord>('POST', '/memory/ingest', knowledge);

export const useIngestKnowledge = () => useCofounderChange(ingest, ...LEARNED);

type KnowledgeFile = { file: File; title?: string; appId?: string };

export const useIngestKnowledgeFile = () =>
  useCofounderChange(
    async ({ file, title, appId }: KnowledgeFile) => {
      const read = await readKnowledgeFile(file);
      return ingest({
        kind: 'file',
        text: read.text,
        title: title || read.title,
        appId: appId ?? null,
      });
    },
    ...LEARNED,
  );

export const useNotionPages = (search: string, enabled: boolean) =>
  useCofounderQuery<{ pages: LooseRecord[] }>(
    [...cofounderKeys.notionPages, search],
    withParameters('/memory/notion/pages', { query: search.trim() }),
    { enabled, staleTime: 30_000, retries: 0 },
  );

export const useIngestNotionPage = () =>
  useCofounderChange(
    (page: LooseRecord) => apiSend<LooseRecord>('POST', '/memory/notion/ingest', page),
    ...LEARNED,
  );

export const useDeleteKnowledgeSource = () =>
  useCofounderChange((id: string) => apiSend('DELETE', `/memory/sources/${id}`), ...LEARNED);

export const useAuditKnowledgeSource = () =>
  useCofounderChange(
    (id: string) => apiSend<LooseRecord>('POST', `/memory/sources/${id}/audit`),
    cofounderKeys.memorySources,
    cofounderKeys.memoryLinks,
  );
