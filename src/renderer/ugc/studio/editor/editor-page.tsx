/** Builds and runs one studio file. */

import { useQueryClient } from '@tanstack/react-query';
import {
  ReactFlowProvider,
  useNodesInitialized,
  useReactFlow,
  type XYPosition,
} from '@xyflow/react';
import { useEffect, useRef, useState } from 'react';
import { PORT_TABLE } from '#common/studio-graph.ts';
import type { PublicStudioFile } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { TooltipProvider } from '#renderer/ui/overlays/tooltip.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { useStudioFile } from '../../data/queries.ts';
import { saveStudioGraph, useStudioMutations } from '../../data/studio-files.ts';
import { UGC_STUDIO_HREF, useUgcNav } from '../../navigation.tsx';
import type { StudioNode } from '../editor-store/canvas-graph.ts';
import { inputPortsFor, outputPortsFor } from '../editor-store/ports.ts';
import { orderedShotNodes } from '../editor-store/shots.ts';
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

type FileQuery = ReturnType<typeof useStudioFile>;

export function StudioEditorPage({ fileId }: { fileId: string }) {
  const isStored = useEarlierEditsStored();
  const query = useStudioFile(fileId, isStored);
  const isLoaded = useLoadedFile(query);
  const { navigateHref } = useUgcNav();
  return (
    <QueryView
      query={isLoaded ? query : { ...query, data: undefined }}
      loading={<LoadingState size="page" className="h-full" />}
      failure="Couldn't open this file"
      className="m-6"
      failureAction={() => (
        <Button variant="ghost" size="sm" onClick={() => navigateHref(UGC_STUDIO_HREF)}>
          Back to Studio
        </Button>
      )}
    >
      {(file) => (
        <TooltipProvider delayDuration={TOOLTIP_MS}>
          <ReactFlowProvider>
            <Editor file={file} />
          </ReactFlowProvider>
        </TooltipProvider>
      )}
    </QueryView>
  );
}

/** Whoever comes back to a file at once would find it as it was before the last edits. */
function useEarlierEditsStored(): boolean {
  const [isStored, setStored] = useState(false);
  useEffect(() => {
    const finish = () => setStored(true);
    useStudioStore.getState().flush().then(finish, finish);
  }, []);
  return isStored;
}

/** Begins with the file as it is stored, and from then on takes over only what runs make of it. */
function useLoadedFile({ data: file, isFetchedAfterMount, isError }: FileQuery): boolean {
  const queryClient = useQueryClient();
  const [isLoaded, setLoaded] = useState(false);
  const isReady = isFetchedAfterMount && !isError;
  useEffect(() => {
    if (!file || !isReady) return;
    const { fileId, saveState, load, syncServer } = useStudioStore.getState();
    // What could not be stored is only here.
    const isUnsaved = fileId === file.id && saveState !== 'saved';
    if (isLoaded || isUnsaved) syncServer(file);
    else load(file, (graph) => saveStudioGraph(queryClient, file.id, graph));
    setLoaded(true);
  }, [file, isReady, isLoaded, queryClient]);
  useEffect(() => {
    window.addEventListener('pagehide', storeEdits);
    return () => {
      window.removeEventListener('pagehide', storeEdits);
      storeEdits();
    };
  }, []);
  return isLoaded;
}

function storeEdits(): void {
  const { flush } = useStudioStore.getState();
  flush().catch((error) => console.warn('The graph was not saved:', error));
}

/** So much of a new node is to be seen, in pixels. */
const IN_SIGHT = 150;
const MOVE_MS = 200;

const NODE_WIDTH = 288;
const GAP = 24;
/** From one node to the one it feeds, as in the ready-made flows. */
const COLUMN = 380;

/** At the right of the selected node, where that one could feed the new one. */
function besideSelected(
  nodes: readonly StudioNode[],
  { kind, defaults }: CatalogItem,
): XYPosition | null {
  const [from, another] = nodes.filter(({ selected }) => selected);
  if (!from || another) return null;
  const types = outputPortsFor(from.type, from.data).map(({ id }) => id);
  const isFed = inputPortsFor(kind, defaults).some(({ accepts }) =>
    accepts.some((type) => types.includes(type)),
  );
  return isFed ? { x: from.position.x + COLUMN, y: from.position.y } : null;
}

/** Cards are of different heights: a new one begins where those in its way end. */
function belowOthers(nodes: readonly StudioNode[], { x, y }: XYPosition): XYPosition {
  const inWay = nodes
    .map(({ position, measured }) => ({ ...position, end: position.y + (measured?.height ?? 0) }))
    .filter((node) => Math.abs(node.x - x) < NODE_WIDTH)
    .sort((one, other) => one.y - other.y);
  let top = y;
  for (const node of inWay) {
    if (node.y < top + NODE_WIDTH && node.end + GAP > top) top = node.end + GAP;
  }
  return { x, y: top };
}

/** Whoever comes from a finished video that isn't right finds the shot that it begins with. */
function useShownShot(): void {
  const { editId } = useUgcNav().nav;
  const { fitView } = useReactFlow();
  const isReady = useNodesInitialized();
  useEffect(() => {
    if (!editId || !isReady) return;
    const { nodes, edges, selectOnly } = useStudioStore.getState();
    const edit = nodes.find(({ id }) => id === editId);
    const shots = edit ? orderedShotNodes(edit.id, edit.data, nodes, edges) : [];
    // An app's own pictures can't be made anew.
    const shot = shots.find(({ type }) => PORT_TABLE[type].executable) ?? shots[0];
    if (!shot) return;
    selectOnly(shot.id);
    void fitView({ nodes: [shot], maxZoom: 1 });
  }, [editId, isReady, fitView]);
}

function Editor({ file }: { file: PublicStudioFile }) {
  useShownShot();
  const { renameFile } = useStudioMutations();
  const runner = useFileRunner(file.id, file.activeRunId !== null);
  const selected = useStudioStore(({ nodes }) => runnableIdsOf(nodes).join());
  const runnableIds = selected ? selected.split(',') : [];
  const price = useRunQuote(file.id, runnableIds, !runner.isRunning);
  const [request, setRequest] = useState<QuickAddRequest | null>(null);
  const canvas = useRef<HTMLDivElement>(null);
  const { screenToFlowPosition, flowToScreenPosition, setCenter, getZoom } = useReactFlow();

  const centre = () => {
    const {
      left = 0,
      top = 0,
      width = 0,
      height = 0,
    } = canvas.current?.getBoundingClientRect() ?? {};
    return { x: left + width / 2, y: top + height / 3 };
  };
  const runSelected = () => {
    if (runnableIds.length === 0 || runner.isRunning || runner.isStarting) return;
    runner.runNodes(runnableIds);
  };
  useEditorShortcuts({ runSelected, openQuickAdd: () => setRequest({ screen: centre() }) });
  const add = (item: CatalogItem) => {
    const { nodes, addNode } = useStudioStore.getState();
    const place = belowOthers(nodes, besideSelected(nodes, item) ?? screenToFlowPosition(centre()));
    addNode(item.kind, place, item.variant);
    const { x, y } = flowToScreenPosition(place);
    const { right = 0, bottom = 0 } = canvas.current?.getBoundingClientRect() ?? {};
    const isInSight = x < right - IN_SIGHT && y < bottom - IN_SIGHT;
    if (!isInSight) void setCenter(place.x, place.y, { zoom: getZoom(), duration: MOVE_MS });
  };

  return (
    <StudioRunnerProvider value={runner}>
      <div className="flex h-full min-h-0 bg-window">
        <NodeLibrary onAdd={add} />
        <div ref={canvas} className="relative min-w-0 flex-1">
          <EditorTopbar
            name={file.name}
            renameError={renameFile.error?.message ?? null}
            onRename={(name) => renameFile.mutate({ fileId: file.id, name })}
          />
          <StudioCanvas onQuickAdd={setRequest} />
          {request && <QuickAdd request={request} onAdd={add} onClose={() => setRequest(null)} />}
        </div>
        <Inspector {...{ runnableIds, ...price }} onRun={runSelected} />
      </div>
    </StudioRunnerProvider>
  );
}
