/** Builds and runs one studio file. */

import { useQueryClient } from '@tanstack/react-query';
import { ReactFlowProvider, useReactFlow } from '@xyflow/react';
import { useEffect, useRef, useState } from 'react';
import type { PublicStudioFile } from '#bridge/studio.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { TooltipProvider } from '#renderer/ui/overlays/tooltip.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { studioKeys } from '../../data/keys.ts';
import { useStudioFile } from '../../data/queries.ts';
import { saveStudioGraph, useStudioMutations } from '../../data/studio-files.ts';
import { UGC_STUDIO_HREF, useUgcNav } from '../../navigation.tsx';
import { useStudioStore } from '../editor-store/store.ts';
import { Inspector } from '../inspector.tsx';
import { runnableIdsOf, useRunQuote } from '../run-quote.ts';
import { StudioRunnerProvider, useFileRunner } from '../runner.ts';
import { StudioCanvas } from './canvas.tsx';
import type { CatalogItem } from './catalog.ts';
import { NodeLibrary } from './library.tsx';
import { QuickAdd, type QuickAddRequest } from './quick-add.tsx';
import { useEditorShortcuts } from './shortcuts.ts';
import { EditorTopbar } from './topbar.tsx';

const TOOLTIP_MS = 200;

export function StudioEditorPage({ fileId }: { fileId: string }) {
  const query = useStudioFile(fileId);
  const isLoaded = useLoadedFile(fileId, query.data);
  const { navigateHref } = useUgcNav();
  const loading = <LoadingState size="page" className="h-full" />;
  return (
    <QueryView
      query={query}
      loading={loading}
      failure="Couldn't open this file"
      failureAction={() => (
        <Button variant="ghost" size="sm" onClick={() => navigateHref(UGC_STUDIO_HREF)}>
          Back to Studio
        </Button>
      )}
    >
      {(file) =>
        isLoaded ? (
          <TooltipProvider delayDuration={TOOLTIP_MS}>
            <ReactFlowProvider>
              <Editor file={file} />
            </ReactFlowProvider>
          </TooltipProvider>
        ) : (
          loading
        )
      }
    </QueryView>
  );
}

/**
 * Takes the file into the store once what was edited there before is stored, and from then on only what
 * runs have made of it. When the page closes, what is left to store is stored.
 */
function useLoadedFile(fileId: string, file: PublicStudioFile | undefined): boolean {
  const queryClient = useQueryClient();
  const [isLoaded, setLoaded] = useState(false);
  const isThere = file !== undefined;
  useEffect(() => {
    if (!isThere) return undefined;
    let isClosed = false;
    const take = () => {
      const latest = queryClient.getQueryData<PublicStudioFile>(studioKeys.file(fileId));
      const { fileId: before, saveState, load } = useStudioStore.getState();
      if (isClosed || !latest) return;
      // What could not be stored is only here.
      const isUnsaved = before === fileId && saveState === 'error';
      if (!isUnsaved) load(latest, (graph) => saveStudioGraph(queryClient, fileId, graph));
      setLoaded(true);
    };
    useStudioStore.getState().flush().then(take, take);
    return () => {
      isClosed = true;
      store(fileId);
    };
  }, [fileId, isThere, queryClient]);
  useEffect(() => {
    if (isLoaded && file) useStudioStore.getState().syncServer(file);
  }, [isLoaded, file]);
  return isLoaded;
}

function store(fileId: string): void {
  const { fileId: open, flush } = useStudioStore.getState();
  if (open !== fileId) return;
  flush().catch((error) => console.warn('The graph was not saved:', error));
}

function Editor({ file }: { file: PublicStudioFile }) {
  const { renameFile } = useStudioMutations();
  const runner = useFileRunner(file.id, file.activeRunId !== null);
  const selected = useStudioStore(({ nodes }) => runnableIdsOf(nodes).join());
  const runnableIds = selected ? selected.split(',') : [];
  const price = useRunQuote(file.id, runnableIds, !runner.isRunning);
  const [request, setRequest] = useState<QuickAddRequest | null>(null);
  const canvas = useRef<HTMLDivElement>(null);
  const { screenToFlowPosition } = useReactFlow();

  const centre = () => {
    const {
      left = 0,
      top = 0,
      width = 0,
      height = 0,
    } = canvas.current?.getBoundingClientRect() ?? {};
    const screen = { x: left + width / 2, y: top + height / 3 };
    return { screen, flow: screenToFlowPosition(screen) };
  };
  const runSelected = () => {
    if (runnableIds.length === 0 || runner.isRunning || runner.isStarting) return;
    runner.runNodes(runnableIds);
  };
  useEditorShortcuts({ runSelected, openQuickAdd: () => setRequest(centre()) });
  const add = ({ kind, variant }: CatalogItem) =>
    useStudioStore.getState().addNode(kind, centre().flow, variant);

  return (
    <StudioRunnerProvider value={runner}>
      <div className="flex h-full min-h-0 bg-window">
        <NodeLibrary onAdd={add} />
        <div ref={canvas} className="relative min-w-0 flex-1">
          <EditorTopbar
            name={file.name}
            onRename={(name) => renameFile.mutate({ fileId: file.id, name })}
          />
          <StudioCanvas onQuickAdd={setRequest} />
          {request && <QuickAdd request={request} onClose={() => setRequest(null)} />}
        </div>
        <Inspector {...{ runnableIds, ...price }} onRun={runSelected} />
      </div>
    </StudioRunnerProvider>
  );
}
