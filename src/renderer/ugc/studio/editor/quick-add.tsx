import type { XYPosition } from '@xyflow/react';
import {
  Command,
  CommandEmpty,
  CommandInput,
  CommandList,
} from '#renderer/ui/overlays/command.tsx';
import { Popover, PopoverAnchor, PopoverContent } from '#renderer/ui/overlays/popover.tsx';
import { type DraggedHandle, useStudioStore } from '../editor-store/store.ts';
import { type CatalogItem, type ConnectCandidate, connectCandidates } from './catalog.ts';
import { CatalogRow } from './library.tsx';

export type QuickAddRequest = {
  /** The end of a connection that was dropped on empty canvas. */
  from?: DraggedHandle;
  /** Where the node goes, on the canvas; a key points nowhere. */
  flow?: XYPosition;
  /** Where the list opens, in the window. */
  screen: XYPosition;
};

const OFFSET_UP = 40;

function addAt(
  flow: XYPosition,
  from: DraggedHandle | undefined,
  { item, handle }: ConnectCandidate,
): void {
  const { addNode, onConnect } = useStudioStore.getState();
  const place = { x: flow.x, y: flow.y - OFFSET_UP };
  const id = addNode(item.kind, place, item.variant, { exact: true });
  if (!from) return;
  const dragged = { node: from.nodeId, handle: from.handleId };
  const added = { node: id, handle };
  const [source, target] = from.handleType === 'source' ? [dragged, added] : [added, dragged];
  onConnect({
    source: source.node,
    sourceHandle: source.handle,
    target: target.node,
    targetHandle: target.handle,
  });
}

type QuickAddProps = {
  request: QuickAddRequest;
  /** Finds a place for the node by itself. */
  onAdd: (item: CatalogItem) => void;
  onClose: () => void;
};

export function QuickAdd({ request, onAdd, onClose }: QuickAddProps) {
  const { from, flow, screen } = request;
  const candidates = connectCandidates(from, useStudioStore.getState().nodes);
  return (
    <Popover open onOpenChange={onClose}>
      <PopoverAnchor className="fixed size-0" style={{ left: screen.x, top: screen.y }} />
      <PopoverContent aria-label="Add a node" className="w-72 p-0">
        <Command label="Add a node">
          <CommandInput placeholder={from ? 'Add a connected node…' : 'Add a node…'} />
          <CommandList>
            <CommandEmpty>
              {from && candidates.length === 0
                ? 'Nothing connects to this handle.'
                : 'No node matches.'}
            </CommandEmpty>
            {candidates.map((candidate) => (
              <CatalogRow
                key={candidate.item.key}
                item={candidate.item}
                onSelect={() => {
                  if (flow) addAt(flow, from, candidate);
                  else onAdd(candidate.item);
                  onClose();
                }}
              />
            ))}
          </CommandList>
        </Command>
      </PopoverContent>
    </Popover>
  );
}
