/** The editor's right column: the selected node, or how the studio works, over what a run costs. */

import { Minus, Play, Plus } from 'lucide-react';
import type { RunQuote } from '#common/ugc.ts';
import { isMac, THIS_MACHINE } from '#renderer/data/machine.ts';
import { IconButton } from '#renderer/ui/canvas/icon-button.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { useIsLocalUgc } from '../data/mode.tsx';
import { useCostLabel } from '../data/prices.ts';
import type { StudioNode } from './editor-store/canvas-graph.ts';
import { editNode, useStudioStore } from './editor-store/store.ts';
import { RowField } from './fields.tsx';
import { NodeChip } from './node-chip.tsx';
import { nodeIcon } from './node-icons.ts';
import {
  defaultTitle,
  modelLabel,
  nodeChip,
  nodePurpose,
  nodeTitle,
  specOf,
} from './node-specs.ts';
import type { NodeView } from './node-view.ts';
import { NODE_VIEWS } from './node-views.ts';
import { useStudioRunner } from './runner.ts';

type InspectorProps = {
  runnableIds: readonly string[];
  quote: RunQuote | null;
  quoting: boolean;
  error: string | null;
  onRun: () => void;
};

export function Inspector(run: InspectorProps) {
  const nodes = useStudioStore((state) => state.nodes);
  const costLabel = useCostLabel();
  const selected = nodes.filter((node) => node.selected);
  const [node] = selected;
  const isOne = selected.length === 1 && node !== undefined;
  const cost = run.runnableIds.length === 1 ? costLabel(run.quote, { suffix: false }) : null;
  return (
    <aside aria-label="Inspector" data-side="right" className="ui-pane">
      {isOne ? (
        <NodeHeader node={node} cost={cost} />
      ) : (
        <header className="ui-pane-header">
          <h2 className="font-semibold">
            {selected.length > 1 ? `${selected.length} nodes selected` : 'Studio'}
          </h2>
        </header>
      )}
      <div className="min-h-0 flex-1 overflow-y-auto p-4">
        {isOne ? (
          <NodeSettings key={node.id} node={node} />
        ) : (
          <HowItWorks multiple={selected.length > 1} />
        )}
      </div>
      <RunPanel {...run} />
    </aside>
  );
}

function NodeHeader({ node: { type, data }, cost }: { node: StudioNode; cost: string | null }) {
  return (
    <header className="flex shrink-0 items-center gap-3 border-b border-border px-4 py-2.5">
      <NodeChip tone={nodeChip(type, data)} icon={nodeIcon(type, data)} />
      <div className="min-w-0 flex-1">
        <div className="flex items-baseline gap-2">
          <h2 className="min-w-0 flex-1 truncate font-semibold">
            {modelLabel(type, data) ?? nodeTitle(type, data)}
          </h2>
          {cost && <span className="text-label text-muted tabular-nums">{cost}</span>}
        </div>
        <p className="truncate text-label text-muted" title={nodePurpose(type, data)}>
          {nodePurpose(type, data)}
        </p>
      </div>
    </header>
  );
}

function NodeSettings({ node: { id, type, data } }: { node: StudioNode }) {
  const { Settings } = NODE_VIEWS[type] as unknown as NodeView;
  return (
    <div className="grid grid-cols-1 gap-4">
      <RowField label="Name">
        {(described) => (
          <Input
            {...described}
            placeholder={defaultTitle(type, data)}
            value={String(data.label ?? '')}
            onChange={(event) => editNode(id, { label: event.target.value })}
          />
        )}
      </RowField>
      {Settings && <Settings {...{ id, data }} update={(changes) => editNode(id, changes)} />}
      <p className="rounded-control bg-muted/60 p-3 text-label text-muted">
        {specOf(type).help(data)}
      </p>
    </div>
  );
}

const HOW_IT_WORKS = [
  { title: 'Add nodes', body: 'A creator, a scene, a photo: pick them from the rail at the left.' },
  { title: 'Connect them', body: 'Drag from a dot on the right to a dot on the left of another.' },
  { title: 'Run a node', body: 'Everything before it that has no result yet runs first.' },
  { title: 'Send to review', body: 'Approve the finished video, then post or save it.' },
] as const;

function HowItWorks({ multiple }: { multiple: boolean }) {
  const isLocal = useIsLocalUgc();
  return (
    <div className="grid gap-4">
      {multiple && <p>Run them together from the button below.</p>}
      <section className="grid gap-3">
        <h3 className="text-label font-medium text-muted">How it works</h3>
        <ol className="grid gap-3">
          {HOW_IT_WORKS.map(({ title, body }, place) => (
            <li key={title} className="flex gap-3">
              <span className="grid size-5 shrink-0 place-items-center rounded-full bg-muted text-caption text-muted tabular-nums">
                {place + 1}
              </span>
              <div>
                <p className="font-medium">{title}</p>
                <p className="text-label text-muted">{body}</p>
              </div>
            </li>
          ))}
        </ol>
      </section>
      {isLocal && (
        <section className="grid gap-1 rounded-control bg-muted/60 p-3 text-label text-muted">
          <h3 className="font-medium text-foreground">Local mode</h3>
          <p>
            Everything runs on {THIS_MACHINE} and is billed to your own fal account. A photo costs
            about $0.04, a 6-second talking clip about $0.35 with ElevenLabs and Kling or about
            $0.90 with Veo. Select a node to see its estimate before you run it.
          </p>
        </section>
      )}
      <p className="text-label text-muted">
        Tip: select the last node and run it — anything upstream without a result runs first.
        Double-click the canvas or press / to add a node.
      </p>
    </div>
  );
}

function RunPanel({ runnableIds, quote, quoting, error, onRun }: InspectorProps) {
  const { isRunning, isStarting, error: refusal } = useStudioRunner();
  const costLabel = useCostLabel();
  const isEmpty = runnableIds.length === 0;
  const upstream = (quote?.nodeIds.length ?? 0) - runnableIds.length;
  const failure = refusal?.message ?? error;
  return (
    <section
      aria-label="Run selected nodes"
      className="grid shrink-0 gap-2 border-t border-border p-4"
    >
      <h3 className="font-semibold">Run selected nodes</h3>
      <div className="flex items-center justify-between text-label">
        <span className="text-muted">Runs</span>
        <Tooltip>
          <TooltipTrigger asChild>
            <span className="flex items-center gap-1 tabular-nums">
              <IconButton icon={Minus} label="Fewer runs" disabled onClick={onRun} />1
              <IconButton icon={Plus} label="More runs" disabled onClick={onRun} />
            </span>
          </TooltipTrigger>
          <TooltipContent side="left">Several runs at once are coming soon.</TooltipContent>
        </Tooltip>
      </div>
      <div className="flex h-5 items-center justify-between text-label">
        <span className="text-muted">Total cost</span>
        <span className="tabular-nums">
          {quoting && !isEmpty ? <Spinner /> : (!isEmpty && costLabel(quote)) || '—'}
        </span>
      </div>
      {upstream > 0 && (
        <p className="text-label text-muted">
          Includes {upstream} upstream{' '}
          {upstream === 1 ? 'node that still needs' : 'nodes that still need'} a result.
        </p>
      )}
      <Failure error={failure} />
      <Button
        className="w-full"
        disabled={isEmpty}
        isBusy={isRunning || isStarting}
        onClick={onRun}
      >
        <Play aria-hidden />
        {isRunning ? 'Running…' : isEmpty ? 'Select nodes to run' : 'Run selected'}
      </Button>
      <p className="text-center text-caption text-muted">
        {isMac ? '⌘' : 'Ctrl'} Enter runs the selection
      </p>
    </section>
  );
}
