import { Handle, Position } from '@xyflow/react';
import type { PortType, StudioNodeKind } from '#common/studio-graph.ts';
import { cx } from '#renderer/ui/cx.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { inputPortsFor, isWired, outputPortsFor } from '../editor-store/ports.ts';
import { useStudioStore } from '../editor-store/store.ts';
import type { NodeData } from '../node-data.ts';
import { handleTop, PORT_TONE } from './ports.ts';

/** Whether the end that is being dragged could join this one; its limits aren't looked at. */
type Fit = 'idle' | 'match' | 'dim';

function useFit(nodeId: string, side: 'source' | 'target', types: readonly PortType[]): Fit {
  return useStudioStore(({ connecting, nodes }) => {
    if (!connecting) return 'idle';
    if (connecting.nodeId === nodeId || connecting.handleType === side) return 'dim';
    const from = nodes.find(({ id }) => id === connecting.nodeId);
    const accepted: readonly string[] =
      connecting.handleType === 'source'
        ? [connecting.handleId]
        : ((from &&
            inputPortsFor(from.type, from.data).find(({ id }) => id === connecting.handleId)
              ?.accepts) ??
          []);
    return types.some((type) => accepted.includes(type)) ? 'match' : 'dim';
  });
}

const DOT =
  'z-1 size-2.5 rounded-full border border-window transition-[opacity,scale] duration-150';

const DOT_FIT: Record<Fit, string> = { idle: '', match: 'scale-125', dim: 'opacity-25' };

type PortLabelProps = {
  side: 'left' | 'right';
  top: number;
  text: string;
  hint: string;
  type: PortType;
  fit: Fit;
};

function PortLabel({ side, top, text, hint, type, fit }: PortLabelProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <span
          className={cx(
            'nodrag absolute z-1 -translate-y-1/2 rounded-control bg-window/85 px-0.5 text-caption whitespace-nowrap transition-[color,opacity] duration-150',
            side === 'left' ? 'right-full mr-1.5' : 'left-full ml-1.5',
            fit === 'match' ? PORT_TONE[type].text : 'text-muted group-hover:text-foreground',
            fit === 'dim' && 'opacity-30',
          )}
          style={{ top }}
        >
          {text}
        </span>
      </TooltipTrigger>
      {hint && (
        <TooltipContent side={side} className="max-w-64">
          {hint}
        </TooltipContent>
      )}
    </Tooltip>
  );
}

type InputHandleProps = {
  nodeId: string;
  place: number;
  data: NodeData;
  port: ReturnType<typeof inputPortsFor>[number];
};

function InputHandle({ nodeId, place, data, port }: InputHandleProps) {
  const { id, accepts, label, labelFor, hint, required } = port;
  const wired = useStudioStore(({ edges }) => isWired(edges, nodeId, id));
  const fit = useFit(nodeId, 'target', accepts);
  const type = accepts[0] ?? 'text';
  const isRequired = required?.(data) ?? false;
  const top = handleTop(place);
  return (
    <>
      <Handle
        type="target"
        id={id}
        position={Position.Left}
        className={cx(
          DOT,
          PORT_TONE[type].dot,
          DOT_FIT[fit],
          !wired && fit === 'idle' && 'opacity-70',
          isRequired && !wired && 'ring-2 ring-warning',
        )}
        style={{ top }}
      />
      <PortLabel
        side="left"
        {...{ top, hint, type, fit }}
        text={`${labelFor?.(data) ?? label}${isRequired ? ' *' : ''}`}
      />
    </>
  );
}

type OutputHandleProps = {
  nodeId: string;
  place: number;
  port: ReturnType<typeof outputPortsFor>[number];
};

function OutputHandle({ nodeId, place, port: { id, label, hint } }: OutputHandleProps) {
  const fit = useFit(nodeId, 'source', [id]);
  const top = handleTop(place);
  return (
    <>
      <Handle
        type="source"
        id={id}
        position={Position.Right}
        className={cx(DOT, PORT_TONE[id].dot, DOT_FIT[fit])}
        style={{ top }}
      />
      <PortLabel side="right" {...{ top, hint, fit }} type={id} text={label} />
    </>
  );
}

type NodeHandlesProps = { nodeId: string; kind: StudioNodeKind; data: NodeData };

export function NodeHandles({ nodeId, kind, data }: NodeHandlesProps) {
  return (
    <>
      {inputPortsFor(kind, data).map((port, place) => (
        <InputHandle key={port.id} {...{ nodeId, place, data, port }} />
      ))}
      {outputPortsFor(kind, data).map((port, place) => (
        <OutputHandle key={port.id} {...{ nodeId, place, port }} />
      ))}
    </>
  );
}
