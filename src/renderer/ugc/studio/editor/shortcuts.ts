import { EdgeChangeset } from '@xyflow/react';
import { useEffect, useEffectEvent } from 'react';
import { isElsewhere } from '#renderer/ui/canvas/keys.ts';
import type { StudioEdge } from '../editor-store/canvas-graph.ts';
import { useStudioStore } from '../editor-store/store.ts';

type EditorActions = { runSelected: () => void; openQuickAdd: () => void };

/** Nodes with their connections; without any, the connections that are selected themselves. */
function deletionOf(): (() => void) | null {
  const { nodes, edges, deleteNodes, onEdgesChange } = useStudioStore.getState();
  const ids = nodes.filter(({ selected }) => selected).map(({ id }) => id);
  if (ids.length > 0) return () => deleteNodes(ids);
  const chosen = edges.filter(({ selected }) => selected);
  if (chosen.length === 0) return null;
  const removal = chosen.map(({ id }) => ({ id, type: 'remove' as const }));
  return () => onEdgesChange(new EdgeChangeset<StudioEdge>(removal));
}

function duplicateSelected(): void {
  const { nodes, duplicateNode } = useStudioStore.getState();
  for (const { id, selected } of nodes) if (selected) duplicateNode(id);
}

function actionOf(
  { key, metaKey, ctrlKey, altKey, shiftKey, target }: KeyboardEvent,
  { runSelected, openQuickAdd }: EditorActions,
): (() => void) | null {
  const { undo, redo, setTool } = useStudioStore.getState();
  const hasCommand = metaKey || ctrlKey;
  if (hasCommand && key === 'Enter') return runSelected;
  if (isElsewhere(target)) return null;
  if (hasCommand) {
    if (key.toLowerCase() === 'z') return shiftKey ? redo : undo;
    return key.toLowerCase() === 'd' ? duplicateSelected : null;
  }
  if (altKey) return null;
  switch (key) {
    case 'Backspace':
    case 'Delete':
      return deletionOf();
    case '/':
      return openQuickAdd;
    case 'v':
      return () => setTool('select');
    case 'h':
      return () => setTool('pan');
    default:
      return null;
  }
}

/** The editor's keys, wherever in the window they are pressed. */
export function useEditorShortcuts(actions: EditorActions): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    const action = actionOf(event, actions);
    if (!action) return;
    event.preventDefault();
    // The canvas has uses of its own for some of them.
    event.stopPropagation();
    action();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    window.addEventListener('keydown', listen, true);
    return () => window.removeEventListener('keydown', listen, true);
  }, []);
}
