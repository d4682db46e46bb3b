import { useReactFlow } from '@xyflow/react';
import { Expand, Maximize, Redo2, Undo2, ZoomOut } from 'lucide-react';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { CanvasToolbar, ToolSeparator } from '#renderer/ui/canvas/toolbar.tsx';
import { useWorkflowStore } from '../store.ts';

/** All blocks, with some room around them, and never larger than life. */
export const FIT_VIEW = { padding: '13%', maxZoom: 1 } as const;

export function WorkflowControls() {
  const { fitView, zoomOut } = useReactFlow();
  const hasPast = useWorkflowStore(({ past }) => past.length > 0);
  const hasFuture = useWorkflowStore(({ future }) => future.length > 0);
  const { undo, redo } = useWorkflowStore.getState();
  return (
    <CanvasToolbar>
      <IconButton
        size="icon-sm"
        icon={Maximize}
        label="Fit view"
        onClick={() => void fitView(FIT_VIEW)}
      />
      <IconButton size="icon-sm" icon={ZoomOut} label="Zoom out" onClick={() => void zoomOut()} />
      <ToolSeparator />
      <IconButton size="icon-sm" icon={Undo2} label="Undo" disabled={!hasPast} onClick={undo} />
      <IconButton size="icon-sm" icon={Redo2} label="Redo" disabled={!hasFuture} onClick={redo} />
      <ToolSeparator />
      <IconButton size="icon-sm" icon={Expand} label="Fullscreen" onClick={toggleFullscreen} />
    </CanvasToolbar>
  );
}

function toggleFullscreen(): void {
  const change = document.fullscreenElement
    ? document.exitFullscreen()
    : document.querySelector('[data-workflow-root]')?.requestFullscreen();
  change?.catch(console.warn);
}
