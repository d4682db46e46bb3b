import { SlidersHorizontal, Wrench } from 'lucide-react';
import type { BlockData, WorkflowBlock } from '#common/workflow-graph.ts';
import { TextAreaField, TextField } from '#renderer/ui/field.tsx';
import { useWorkflowStore } from '../store.ts';
import { McpEditor } from './mcp-editor.tsx';
import { StartEditor } from './start-editor.tsx';

/** The settings of the selected block, which change as one types. */
export function WorkflowEditor() {
  const block = useWorkflowStore(({ nodes, selectedNodeId }) =>
    nodes.find(({ id }) => id === selectedNodeId),
  );
  if (!block) return <p className="text-muted">Select a block on the canvas to edit it.</p>;
  const { label } = block.data;
  return (
    <div className="grid gap-4">
      <header className="flex items-center gap-2">
        <span className="grid size-6 shrink-0 place-items-center rounded-control bg-muted text-muted">
          <Wrench aria-hidden className="size-3.5" />
        </span>
        <h2 title={label} className="min-w-0 flex-1 truncate font-semibold">
          {label}
        </h2>
        <SlidersHorizontal aria-hidden className="size-3.5 text-faint" />
      </header>
      <BlockForm block={block} />
    </div>
  );
}

function BlockForm({ block: { id, data } }: { block: WorkflowBlock }) {
  const change = (changes: Partial<BlockData>) =>
    useWorkflowStore.getState().updateNodeData(id, changes);
  switch (data.kind) {
    case 'start':
      return (
        <StartEditor
          nodeId={id}
          inputs={data.inputs ?? []}
          onChange={(inputs) => change({ inputs })}
        />
      );
    case 'mcp':
      return (
        <McpEditor
          toolName={data.toolName ?? ''}
          serverLabel={data.serverLabel ?? 'Orvanta'}
          argsJson={data.argsJson ?? '{}'}
          onError={data.onError ?? false}
          onChange={change}
        />
      );
    case 'agent':
      return (
        <TextAreaField
          label="Prompt"
          hint="The agent reads upstream output and writes a brief."
          className="min-h-28"
          placeholder="What should this agent do?"
          value={data.prompt}
          onChange={(text) => change({ prompt: text })}
        />
      );
    default:
      return (
        <TextField
          label="Contains"
          hint="True branch if upstream output includes this text; otherwise false."
          placeholder="error"
          value={data.expression}
          onChange={(text) => change({ expression: text })}
        />
      );
  }
}
