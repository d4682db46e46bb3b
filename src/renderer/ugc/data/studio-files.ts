/** The studio's files: making, naming, copying, saving and running them. */

import { type QueryClient, useMutation, useQueryClient } from '@tanstack/react-query';
import type { PublicStudioFile } from '#bridge/ugc.ts';
import type { StudioGraph } from '#common/studio-graph.ts';
import { studioKeys } from './keys.ts';
import { type UgcInput, ugcFetch, ugcQuote } from './request.ts';

const refreshFiles = (queryClient: QueryClient) =>
  queryClient.invalidateQueries({ queryKey: studioKeys.files });

function keepFile(queryClient: QueryClient, file: PublicStudioFile) {
  queryClient.setQueryData(studioKeys.file(file.id), file);
  return refreshFiles(queryClient);
}

const readFile = async (fileId: string) =>
  (await ugcFetch('GET ugc/studio/files/:fileId', { fileId })).file;

const createFile = async (input: UgcInput<'POST ugc/studio/files'>) =>
  (await ugcFetch('POST ugc/studio/files', input)).file;

const updateFile = async (input: {
  fileId: string;
  name?: string;
  graph?: StudioGraph;
}): Promise<PublicStudioFile> => (await ugcFetch('PATCH ugc/studio/files/:fileId', input)).file;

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
  ugcQuote('POST ugc/studio/files/:fileId/runs', selection);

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
      mutationFn: (fileId: string) => ugcFetch('DELETE ugc/studio/files/:fileId', { fileId }),
      onSuccess: onList,
    }),
    startRun: useMutation({
      mutationFn: (selection: Selection) =>
        ugcFetch('POST ugc/studio/files/:fileId/runs', selection),
      onSuccess: (_, { fileId }) =>
        queryClient.invalidateQueries({ queryKey: studioKeys.file(fileId) }),
    }),
  };
}
