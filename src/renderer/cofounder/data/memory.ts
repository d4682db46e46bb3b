import { keepPreviousData } from '@tanstack/react-query';
import { memoryTransferRoutes, memoryRoutes as routes } from '#common/api/memory.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

/** The most that one answer holds: the newest, or the best finds of a search. */
export const MOST_MEMORIES = 1000;

/** All but an old list while another app's loads: a graph that empties would have to begin anew. */
const KEPT = { placeholderData: keepPreviousData, staleTime: 30_000 };

type MemoryFilter = { appId?: string; search?: string };

/** Those that wait for approval and those that were superseded too. */
export const useMemoryFacts = (filter: MemoryFilter) =>
  useApiQuery(
    routes.listMemoryFacts,
    { ...filter, limit: MOST_MEMORIES, includeSuperseded: true },
    KEPT,
  );

export const useMemoryEpisodes = (filter: MemoryFilter) =>
  useApiQuery(routes.listMemoryEpisodes, { ...filter, limit: MOST_MEMORIES }, KEPT);

export const useMemoryLinks = () => useApiQuery(routes.listMemoryLinks, {}, KEPT);

export const useCreateMemoryFact = () =>
  useApiChange(routes.createMemoryFact, routes.listMemoryFacts);

export const useApproveMemoryFact = () =>
  useApiChange(routes.approveMemoryFact, routes.listMemoryFacts);

export const useSupersedeMemoryFact = () =>
  useApiChange(routes.supersedeMemoryFact, routes.listMemoryFacts);

export const useTriggerReflection = () =>
  useApiChange(routes.triggerReflection, routes.listMemoryFacts, routes.listMemoryLinks);

export const useExportMemory = () => useApiChange(memoryTransferRoutes.exportMemory);

export const useImportMemory = () =>
  useApiChange(
    memoryTransferRoutes.importMemory,
    routes.listMemoryFacts,
    routes.listMemoryEpisodes,
  );

export const useUndoMemoryImport = () =>
  useApiChange(
    memoryTransferRoutes.undoMemoryImport,
    routes.listMemoryFacts,
    routes.listMemoryEpisodes,
  );
