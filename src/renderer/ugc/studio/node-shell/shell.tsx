/** The frame around every node of the canvas, whatever its kind. */

import { Copy, Ellipsis, Play, RotateCw, Send, Trash2 } from 'lucide-react';
import { type PointerEvent, type ReactNode, useState } from 'react';
import { PORT_TABLE, type StudioNodeKind } from '#common/studio-graph.ts';
import type { PublicNodeResult } from '#common/ugc.ts';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { useCostLabel } from '../../data/prices.ts';
import { inputPortsFor, missingInputs, outputPortsFor } from '../editor-store/ports.ts';
import { editNode, useStudioStore } from '../editor-store/store.ts';
import type { NodeData } from '../node-data.ts';
import { nodeIcon } from '../node-icons.ts';
import { modelLabel, nodePurpose, nodeTitle, specOf } from '../node-specs.ts';
import { useStudioRunner } from '../runner.ts';
import { NodeHandles } from './handles.tsx';
import { handleAreaHeight } from './ports.ts';
import { isBusy, StatusBadge } from './status.tsx';

export const useNodeResult = (id: string): PublicNodeResult | undefined =>
  useStudioStore(({ results }) => results[id]);

/** What every card gets from the canvas. */
export type NodeCardProps<Kind extends StudioNodeKind = StudioNodeKind> = {
  id: string;
  data: NodeData<Kind>;
  selected: boolean;
};

type ShellProps = NodeCardProps & {
  kind: StudioNodeKind;
  /** Beside the run button. */
  foot?: ReactNode;
  children: ReactNode;
};

export function StudioNodeShell({ id, kind, data, selected, foot, children }: ShellProps) {
  const result = useNodeResult(id);
  const [isRenaming, setRenaming] = useState(false);
  const { executable } = PORT_TABLE[kind];
  const handles = Math.max(inputPortsFor(kind, data).length, outputPortsFor(kind, data).length);
  const selectAlone = ({ shiftKey, metaKey, ctrlKey }: PointerEvent) => {
    if (!selected && !shiftKey && !metaKey && !ctrlKey) useStudioStore.getState().selectOnly(id);
  };
  return (
    <article
      aria-label={nodeTitle(kind, data)}
      className="group relative"
      style={{ width: `${specOf(kind).width}rem` }}
    >
      <header className="flex h-7 items-center gap-2 pb-1 text-label">
        <NodeCaption {...{ id, kind, data, isRenaming, setRenaming }} />
        {executable && !isRenaming && <StatusBadge result={result} />}
      </header>
      <NodeToolbar {...{ id, executable }} isShown={selected} onRename={() => setRenaming(true)} />
      <div
        onPointerDown={selectAlone}
        className={cx(
          'relative rounded-panel border bg-card transition-[border-color,box-shadow] duration-150',
          cardTone(result?.status),
          selected && 'border-foreground/60 ring-1 ring-foreground/40',
        )}
        style={{ minHeight: handleAreaHeight(handles) }}
      >
        {isBusy(result) && (
          <span
            aria-hidden
            className="absolute inset-x-2 top-0 z-1 h-0.5 animate-pulse rounded-full bg-info"
          />
        )}
        <NodeHandles nodeId={id} kind={kind} data={data} />
        {children}
        {executable && (
          <div className="flex items-end gap-2 p-2">
            <div className="min-w-0 flex-1 text-label text-muted">{foot}</div>
            <RunPill id={id} kind={kind} result={result} />
          </div>
        )}
      </div>
      <Footnote {...{ id, kind, data, result }} />
    </article>
  );
}

const cardTone = (status: PublicNodeResult['status'] | undefined): string => {
  if (status === 'queued' || status === 'running') return 'border-info/50';
  return status === 'failed' ? 'border-destructive/50' : 'border-border';
};

type CaptionProps = {
  id: string;
  kind: StudioNodeKind;
  data: NodeData;
  isRenaming: boolean;
  setRenaming: (isRenaming: boolean) => void;
};

function NodeCaption({ id, kind, data, isRenaming, setRenaming }: CaptionProps) {
  const title = nodeTitle(kind, data);
  const model = modelLabel(kind, data);
  const Mark = nodeIcon(kind, data);
  if (isRenaming) {
    return (
      <Input
        autoFocus
        aria-label="Node name"
        defaultValue={data.label ?? title}
        className="nodrag h-6"
        onFocus={({ currentTarget }) => currentTarget.select()}
        onBlur={({ currentTarget }) => {
          const label = currentTarget.value.trim() || undefined;
          if (label !== (data.label ?? title)) editNode(id, { label });
          setRenaming(false);
        }}
        onKeyDown={({ key, currentTarget }) => {
          if (key === 'Enter') currentTarget.blur();
          // Gone before it could lose the focus, the field stores nothing.
          if (key === 'Escape') setRenaming(false);
        }}
      />
    );
  }
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the menu has the same command */}
        <div
          onDoubleClick={() => setRenaming(true)}
          className="flex min-w-0 flex-1 items-center gap-1.5 text-muted"
        >
          <Mark aria-hidden className="size-3.5 shrink-0" />
          <h3 title={title} className="truncate font-medium text-foreground">
            {title}
          </h3>
          {model && <span className="truncate">· {model}</span>}
        </div>
      </TooltipTrigger>
      <TooltipContent side="top" align="start">
        {nodePurpose(kind, data)}. Double-click to rename.
      </TooltipContent>
    </Tooltip>
  );
}

type ToolbarProps = { id: string; executable: boolean; isShown: boolean; onRename: () => void };

function NodeToolbar({ id, executable, isShown, onRename }: ToolbarProps) {
  const { runNodes, isRunning, isStarting } = useStudioRunner();
  const { duplicateNode, deleteNodes } = useStudioStore.getState();
  const duplicate = () => duplicateNode(id);
  const remove = () => deleteNodes([id]);
  return (
    <div
      role="toolbar"
      aria-label="Node"
      className={cx(
        'nodrag nopan absolute right-0 bottom-full flex gap-0.5 transition-opacity duration-150 group-focus-within:pointer-events-auto group-focus-within:opacity-100 group-hover:pointer-events-auto group-hover:opacity-100',
        !isShown && 'pointer-events-none opacity-0',
      )}
    >
      {executable && (
        <IconButton
          icon={Play}
          label="Run"
          disabled={isRunning || isStarting}
          onClick={() => runNodes([id])}
        />
      )}
      <IconButton icon={Copy} label="Duplicate" onClick={duplicate} />
      <IconButton icon={Trash2} label="Delete" onClick={remove} />
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button variant="ghost" size="icon-xs" aria-label="More">
            <Ellipsis aria-hidden />
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">
          <DropdownMenuItem onSelect={() => setTimeout(onRename)}>Rename</DropdownMenuItem>
          <DropdownMenuItem onSelect={duplicate}>Duplicate</DropdownMenuItem>
          <DropdownMenuSeparator />
          <DropdownMenuItem variant="destructive" onSelect={remove}>
            Delete
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  );
}

type ResultProps = { id: string; kind: StudioNodeKind; result: PublicNodeResult | undefined };

function RunPill({ id, kind, result }: ResultProps) {
  const { runNodes, isRunning, isStarting } = useStudioRunner();
  const hasFailed = result?.status === 'failed';
  const isSent = kind === 'output';
  const Mark = hasFailed ? RotateCw : isSent ? Send : Play;
  return (
    <Button
      variant="soft"
      size="xs"
      className="nodrag"
      disabled={isRunning || isStarting}
      isBusy={isBusy(result)}
      onClick={() => runNodes([id])}
    >
      <Mark aria-hidden />
      {hasFailed ? 'Retry' : isSent ? 'Send' : 'Run'}
    </Button>
  );
}

/** What is most worth knowing of the node; its line stays, so that nothing jumps. */
function Footnote({ id, kind, data, result }: ResultProps & { data: NodeData }) {
  const missing = useStudioStore(({ edges }) => missingInputs(kind, data, id, edges)[0]);
  const costLabel = useCostLabel();
  const failure = result?.status === 'failed' && result.error;
  const cost = result?.costUsd !== 0 && costLabel(result);
  if (failure) {
    return (
      <div className="min-h-5 pt-1 text-label">
        <p title={failure} className="line-clamp-2 text-destructive">
          {failure}
        </p>
        {cost && <p className="text-muted">{cost} used</p>}
      </div>
    );
  }
  const isLacking = missing && !isBusy(result);
  return (
    <p
      title={isLacking ? missing : undefined}
      className={cx('h-5 truncate pt-1 text-label', isLacking ? 'text-warning' : 'text-muted')}
    >
      {isLacking ? missing : result?.status === 'completed' && cost && `${cost} used`}
    </p>
  );
}
