/** One workflow: its graph, what its latest run did, and what is chosen in it. */

import { useEffect } from 'react';
import { isElsewhere } from '#renderer/ui/canvas/keys.ts';
import { WorkflowCanvas } from './canvas/canvas.tsx';
import { WorkflowPanel } from './side-panel/panel.tsx';
import { WorkflowTerminal } from './side-panel/run-log.tsx';
import { useWorkflowStore } from './store.ts';

export function WorkflowPage() {
  const isLogOpen = useWorkflowStore((state) => state.terminalOpen);
  useSavedWorkflow();
  useShortcuts();
  return (
    <div data-workflow-root className="flex h-full bg-window">
      <div className="ui-fill flex-1">
        <WorkflowCanvas />
        {isLogOpen && <WorkflowTerminal />}
      </div>
      <WorkflowPanel />
    </div>
  );
}

function useSavedWorkflow(): void {
  useEffect(() => {
    // What was saved knows nothing of a run that is still going on.
    if (!useWorkflowStore.getState().isRunning) void useWorkflowStore.persist.rehydrate();
  }, []);
}

function useShortcuts(): void {
  useEffect(() => {
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, []);
}

function onKeyDown(event: KeyboardEvent): void {
  const action = actionOf(event);
  if (!action) return;
  event.preventDefault();
  action();
}

function actionOf({ key, metaKey, ctrlKey, shiftKey, target }: KeyboardEvent): (() => void) | null {
  const { selectedNodeId, undo, redo, run, deleteNode } = useWorkflowStore.getState();
  if (metaKey || ctrlKey) {
    if (key.toLowerCase() === 'z') return shiftKey ? redo : undo;
    return key === 'Enter' ? () => void run() : null;
  }
  const isDelete = key === 'Backspace' || key === 'Delete';
  return isDelete && selectedNodeId && !isElsewhere(target)
    ? () => deleteNode(selectedNodeId)
    : null;
}
