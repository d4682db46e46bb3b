/** The studio's files: making, naming, copying, saving and running them. */

import { type QueryClient, useMutation, useQueryClient } from '@tanstack/react-query';
import type { InputOf } from '#common/api/route.ts';
import { studioFileRoutes, studioQuoteRoutes } from '#common/api/ugc.ts';
import type { StudioGraph } from '#common/studio-graph.ts';
import type { PublicStudioFile } from '#common/ugc.ts';
import { studioKeys } from './keys.ts';
import { ugcFetch, ugcQuote } from './request.ts';

const refreshFiles = (queryClient: QueryClient) =>
  queryClient.invalidateQueries({ queryKey: studioKeys.files });

function keepFile(queryClient: QueryClient, file: PublicStudioFile) {
  queryClient.setQueryData(studioKeys.file(file.id), file);
  return refreshFiles(queryClient);
}

const readFile = async (fileId: string) =>
  (await ugcFetch(studioFileRoutes.getFile, { fileId })).file;

const createFile = async (input: InputOf<typeof studioFileRoutes.createFile>) =>
  (await ugcFetch(studioFileRoutes.createFile, input)).file;

const updateFile = async (input: {
  fileId: string;
  name?: string;
  graph?: StudioGraph;
}): Promise<PublicStudioFile> => (await ugcFetch(studioFileRoutes.updateFile, input)).file;

async function duplicateFile(fileId: string) {
  const source = await readFile(fileId);
  const copy = await createFile({ name: `${source.name} copy`, templateId: 'blank' });
  return updateFile({ fileId: copy.id, graph: source.graph });
}

/** The file as it was stored is what opens next. */
export async function saveStudioGraph(
  queryClient: QueryClient,
  fileId: string,
  graph: StudioGraph,
): Promise<void> {
  const file = await updateFile({ fileId, graph });
  queryClient.setQueryData(studioKeys.file(fileId), file);
}

type Selection = { fileId: string; nodeIds: string[] };

export const quoteStudioRun = (selection: Selection) =>
  ugcQuote(studioQuoteRoutes.startRun, selection);

export function useStudioMutations() {
  const queryClient = useQueryClient();
  const onFile = (file: PublicStudioFile) => keepFile(queryClient, file);
  const onList = () => refreshFiles(queryClient);
  return {
    createFile: useMutation({ mutationFn: createFile, onSuccess: onFile }),
    renameFile: useMutation({
      mutationFn: ({ fileId, name }: { fileId: string; name: string }) =>
        updateFile({ fileId, name }),
      onSuccess: onFile,
    }),
    duplicateFile: useMutation({ mutationFn: duplicateFile, onSettled: onList }),
    deleteFile: useMutation({
      mutationFn: (fileId: string) => ugcFetch(studioFileRoutes.deleteFile, { fileId }),
      onSuccess: onList,
    }),
    startRun: useMutation({
      mutationFn: (selection: Selection) => ugcFetch(studioFileRoutes.startRun, selection),
      onSuccess: (_, { fileId }) =>
        queryClient.invalidateQueries({ queryKey: studioKeys.file(fileId) }),
    }),
  };
}
