import { keepPreviousData } from '@tanstack/react-query';
import { memoryRoutes, memoryTransferRoutes } from '#common/api/memory.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery, useShownChange } from './requests.ts';

/** The most that one answer holds: the newest. */
export const MOST_MEMORIES = 1000;

/** All but an old list while another app's loads: a graph that empties would have to begin anew. */
const KEPT = { placeholderData: keepPreviousData, staleTime: 30_000 };

type AppFilter = { appId?: string };

/** Those that wait for approval and those that were superseded too. */
export const useMemoryFacts = (filter: AppFilter) =>
  useCofounderQuery(
    cofounderKeys.memoryFacts,
    memoryRoutes.listMemoryFacts,
    { ...filter, limit: MOST_MEMORIES, includeSuperseded: true },
    KEPT,
  );

export const useMemoryEpisodes = (filter: AppFilter) =>
  useCofounderQuery(
    cofounderKeys.memoryEpisodes,
    memoryRoutes.listMemoryEpisodes,
    { ...filter, limit: MOST_MEMORIES },
    KEPT,
  );

export const useMemoryLinks = () =>
  useCofounderQuery(cofounderKeys.memoryLinks, memoryRoutes.listMemoryLinks, {}, KEPT);

export const useCreateMemoryFact = () =>
  useShownChange(callCofounder(memoryRoutes.createMemoryFact), cofounderKeys.memoryFacts);

export const useApproveMemoryFact = () =>
  useShownChange(callCofounder(memoryRoutes.approveMemoryFact), cofounderKeys.memoryFacts);

export const useSupersedeMemoryFact = () =>
  useShownChange(callCofounder(memoryRoutes.supersedeMemoryFact), cofounderKeys.memoryFacts);

export const useTriggerReflection = () =>
  useShownChange(
    callCofounder(memoryRoutes.triggerReflection),
    cofounderKeys.memoryFacts,
    cofounderKeys.memoryLinks,
  );

export const useExportMemory = () =>
  useCofounderChange(callCofounder(memoryTransferRoutes.exportMemory));

export const useImportMemory = () =>
  useShownChange(
    callCofounder(memoryTransferRoutes.importMemory),
    cofounderKeys.memoryFacts,
    cofounderKeys.memoryEpisodes,
  );

export const useUndoMemoryImport = () =>
  useShownChange(
    callCofounder(memoryTransferRoutes.undoMemoryImport),
    cofounderKeys.memoryFacts,
    cofounderKeys.memoryEpisodes,
  );
