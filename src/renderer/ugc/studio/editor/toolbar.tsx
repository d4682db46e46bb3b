import { useReactFlow, useViewport } from '@xyflow/react';
import { ChevronUp, Hand, Maximize, MousePointer2, Redo2, Undo2 } from 'lucide-react';
import { isMac } from '#renderer/data/machine.ts';
import { CanvasToolbar, ToolSeparator } from '#renderer/ui/canvas/toolbar.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatPercent } from '#renderer/ui/formatters.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { useStudioStore } from '../editor-store/store.ts';

/** All nodes, with some room around them, and never larger than life. */
const FIT_VIEW_OPTIONS = { padding: '10%', maxZoom: 1 } as const;

const ZOOM_LEVELS = [0.25, 0.5, 0.75, 1, 1.5];
const ZOOM_MS = 200;

type ToolButtonProps = {
  label: string;
  icon: Icon;
  onClick: () => void;
  active?: boolean;
  disabled?: boolean;
};

const ToolButton = ({ label, icon: Mark, onClick, active, disabled }: ToolButtonProps) => (
  <Tooltip>
    <TooltipTrigger asChild>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={label}
        aria-pressed={active}
        aria-disabled={disabled}
        onClick={onClick}
      >
        <Mark aria-hidden />
      </Button>
    </TooltipTrigger>
    <TooltipContent side="top">{label}</TooltipContent>
  </Tooltip>
);

const UNDO = isMac ? 'Undo (⌘Z)' : 'Undo (Ctrl+Z)';
const REDO = isMac ? 'Redo (⇧⌘Z)' : 'Redo (Ctrl+Shift+Z)';

export function StudioToolbar() {
  const tool = useStudioStore((state) => state.tool);
  const hasPast = useStudioStore(({ past }) => past.length > 0);
  const hasFuture = useStudioStore(({ future }) => future.length > 0);
  const { setTool, undo, redo, setViewport } = useStudioStore.getState();
  const { fitView, zoomTo, getViewport } = useReactFlow();
  const { zoom } = useViewport();
  /** The file opens again where the user has left it. */
  const keep = (moving: Promise<unknown>) => void moving.then(() => setViewport(getViewport()));
  const fit = () => keep(fitView(FIT_VIEW_OPTIONS));
  return (
    <CanvasToolbar>
      <ToolButton
        label="Select (V)"
        icon={MousePointer2}
        active={tool === 'select'}
        onClick={() => setTool('select')}
      />
      <ToolButton
        label="Hand (H, or hold Space)"
        icon={Hand}
        active={tool === 'pan'}
        onClick={() => setTool('pan')}
      />
      <ToolSeparator />
      <ToolButton label={UNDO} icon={Undo2} disabled={!hasPast} onClick={undo} />
      <ToolButton label={REDO} icon={Redo2} disabled={!hasFuture} onClick={redo} />
      <ToolSeparator />
      <ToolButton label="Fit view" icon={Maximize} onClick={fit} />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="sm" aria-label="Zoom" className="tabular-nums">
            {formatPercent(zoom, 0)}
            <ChevronUp aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent side="top" align="end">
          <DropdownMenuItem onSelect={fit}>Zoom to fit</DropdownMenuItem>
          <DropdownMenuSeparator />
          {ZOOM_LEVELS.map((level) => (
            <DropdownMenuItem
              key={level}
              onSelect={() => keep(zoomTo(level, { duration: ZOOM_MS }))}
            >
              {formatPercent(level, 0)}
            </DropdownMenuItem>
          ))}
        </DropdownMenuContent>
      </DropdownMenu>
    </CanvasToolbar>
  );
}
