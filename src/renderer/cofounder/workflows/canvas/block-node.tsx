import { Handle, Position } from '@xyflow/react';
import { Copy, Play, Trash2 } from 'lucide-react';
import type { ReactNode } from 'react';
import type { BlockData, BlockKind, RunStatus, WorkflowBlock } from '#common/workflow-graph.ts';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { Switch } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Badge, type BadgeVariant } from '#renderer/ui/states.tsx';
import { BLOCKS } from '../blocks.ts';
import { useWorkflowStore } from '../store.ts';

const STATUS_RING: Record<RunStatus, string> = {
  idle: '',
  running: 'ring-1 ring-info',
  success: 'ring-1 ring-success',
  error: 'ring-1 ring-destructive',
};

const HANDLE = 'size-2.5 rounded-full border border-window';

type BlockProps = Pick<WorkflowBlock, 'id' | 'data'> & { selected: boolean };

export function WorkflowBlockNode({ id, data, selected }: BlockProps) {
  const { kind, label, runStatus } = data;
  return (
    <article
      aria-label={label}
      className={cx(
        'group relative w-62.5 rounded-panel border bg-card text-left text-label transition-[box-shadow,border-color] duration-150',
        selected ? 'border-strong' : 'border-border',
        STATUS_RING[runStatus] || (selected && 'ring-1 ring-foreground/40'),
      )}
    >
      <HoverBar id={id} kind={kind} isShown={selected} />
      {kind !== 'start' && (
        <Handle
          type="target"
          id="target"
          position={Position.Left}
          className={cx(HANDLE, 'bg-strong')}
        />
      )}
      <header className="flex h-10 items-center gap-2 border-b border-border px-3">
        <h3 title={label} className="min-w-0 flex-1 truncate text-body font-medium">
          {label}
        </h3>
        <KindBadge kind={kind} />
      </header>
      <div className="grid gap-2 p-3 text-muted">
        <BlockBody id={id} data={data} />
      </div>
      {kind === 'condition' ? (
        <>
          <Branch name="true" className="bg-success" textClass="text-success" top="38%" />
          <Branch name="false" className="bg-destructive" textClass="text-destructive" top="72%" />
        </>
      ) : (
        <Handle
          type="source"
          id="source"
          position={Position.Right}
          className={cx(HANDLE, 'bg-strong')}
        />
      )}
    </article>
  );
}

type BranchProps = { name: 'true' | 'false'; className: string; textClass: string; top: string };

function Branch({ name, className, textClass, top }: BranchProps) {
  return (
    <>
      <span
        aria-hidden
        className={cx('absolute right-3 -translate-y-1/2 text-caption', textClass)}
        style={{ top }}
      >
        {name}
      </span>
      <Handle
        type="source"
        id={name}
        position={Position.Right}
        className={cx(HANDLE, className)}
        style={{ top }}
      />
    </>
  );
}

function HoverBar({ id, kind, isShown }: { id: string; kind: BlockKind; isShown: boolean }) {
  const isRunning = useWorkflowStore((state) => state.isRunning);
  const { run, duplicateNode, deleteNode } = useWorkflowStore.getState();
  return (
    <div
      className={cx(
        'nodrag nopan absolute bottom-full left-1/2 flex -translate-x-1/2 gap-0.5 pb-1.5 transition-opacity duration-150 group-focus-within:opacity-100 group-hover:opacity-100',
        !isShown && 'opacity-0',
      )}
    >
      <IconButton icon={Play} label="Run block" disabled={isRunning} onClick={() => run(id)} />
      {kind !== 'start' && (
        <>
          <IconButton icon={Copy} label="Duplicate" onClick={() => duplicateNode(id)} />
          <IconButton icon={Trash2} label="Delete" onClick={() => deleteNode(id)} />
        </>
      )}
    </div>
  );
}

const BADGES: Record<BlockKind, { text: string; variant: BadgeVariant; hasIcon?: boolean }> = {
  start: { text: 'Start', variant: 'default', hasIcon: true },
  mcp: { text: 'MCP Tool', variant: 'highlight', hasIcon: true },
  agent: { text: 'Agent', variant: 'info' },
  condition: { text: 'If', variant: 'warning' },
};

function KindBadge({ kind }: { kind: BlockKind }) {
  const { text, variant, hasIcon } = BADGES[kind];
  const Mark = BLOCKS.find((block) => block.kind === kind)?.icon;
  return (
    <Badge variant={variant} size="sm">
      {hasIcon && Mark && <Mark aria-hidden />}
      {text}
    </Badge>
  );
}

function BlockBody({ id, data }: { id: string; data: BlockData }) {
  switch (data.kind) {
    case 'start':
      return (
        <Row label="Inputs">
          <span className="truncate font-mono text-foreground">
            {data.inputs?.[0]?.name || '—'}
          </span>
        </Row>
      );
    case 'mcp':
      return (
        <>
          <p>
            Run the <Chip>{data.toolName || 'tool'}</Chip> tool on{' '}
            <Chip>{data.serverLabel || 'Orvanta'}</Chip>
          </p>
          <Row label="On error">
            <Switch
              size="sm"
              aria-label="On error, continue"
              className="nodrag"
              checked={data.onError ?? false}
              onCheckedChange={(onError) =>
                useWorkflowStore.getState().updateNodeData(id, { onError })
              }
            />
          </Row>
        </>
      );
    case 'agent':
      return <p className="line-clamp-3">{data.prompt || 'Describe what this agent should do.'}</p>;
    default:
      return (
        <p className="pr-8">
          True if output contains <Chip>{data.expression || '…'}</Chip>
        </p>
      );
  }
}

const Row = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex items-center justify-between gap-3">
    <span>{label}</span>
    {children}
  </div>
);

const Chip = ({ children }: { children: ReactNode }) => (
  <code className="rounded-control bg-muted px-1 py-0.5 wrap-anywhere text-foreground">
    {children}
  </code>
);
