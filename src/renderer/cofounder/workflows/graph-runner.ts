/**
 * Runs a workflow from this page: one block after another, each at most once, in the order in which the
 * edges reach them. Tools and agents work elsewhere.
 */

import { errorMessage } from '#common/error-message.ts';
import type {
  BlockKind,
  RunStatus,
  StartInput,
  WorkflowBlock,
  WorkflowEdge,
  WorkflowGraph,
} from '#common/workflow-graph.ts';
import { DEFAULT_PROMPT } from './new-blocks.ts';
import { parseArgsJson, type RunContext, stringifyOutput } from './templates.ts';

export type WorkflowRunLog = {
  nodeId: string;
  title: string;
  /** "info" is a condition that took its false branch. */
  level: 'success' | 'info' | 'error';
  durationMs: number;
  detail?: string;
};

type Timed = { durationMs?: number | undefined };

export type RunHooks = {
  /** Asked before each block. */
  shouldAbort?: () => boolean;
  onStatus?: (blockId: string, status: RunStatus) => void;
  onLog?: (entry: WorkflowRunLog) => void;
  executeMcp: (toolName: string, args: RunContext) => Promise<Timed & { result: unknown }>;
  executeAgent: (step: { prompt: string; context: unknown }) => Promise<Timed & { text: string }>;
};

type Run = WorkflowGraph & {
  /** Otherwise the run begins at the Start block. */
  fromNodeId?: string | undefined;
  initialContext?: RunContext;
  hooks: RunHooks;
};

type RunResult = {
  lastNodeId: string | null;
  lastOutput: unknown;
  logs: WorkflowRunLog[];
  aborted: boolean;
};

type Handle = 'source' | 'true' | 'false';

/** What a block has done. What it leaves to later blocks stands in the run's context. */
type Step = Timed & {
  output: unknown;
  title?: string;
  level?: 'info';
  detail?: string;
  handle?: Handle;
};

/** A block that fails ends the run or is passed over, as it says itself; nothing is thrown. */
export async function executeWorkflowGraph({
  nodes,
  edges,
  fromNodeId,
  initialContext,
  hooks,
}: Run): Promise<RunResult> {
  const context: RunContext = { ...initialContext };
  const run: RunResult = { lastNodeId: null, lastOutput: null, logs: [], aborted: false };
  const blocks = new Map(nodes.map((block) => [block.id, block]));
  const first = blocks.get(fromNodeId ?? '') ?? nodes.find((block) => block.data.kind === 'start');
  const queue = first ? [first.id] : [];
  const visited = new Set<string>();

  for (let id = queue.shift(); id !== undefined; id = queue.shift()) {
    if (hooks.shouldAbort?.()) return { ...run, aborted: true };
    const block = blocks.get(id);
    if (visited.has(id) || !block) continue;
    visited.add(id);
    hooks.onStatus?.(id, 'running');
    const startedAt = performance.now();
    const log = (
      entry: Pick<WorkflowRunLog, 'title' | 'level' | 'detail'>,
      durationMs?: number,
    ) => {
      const took = durationMs ?? Math.round(performance.now() - startedAt);
      const written = { nodeId: block.id, durationMs: took, ...entry };
      run.logs.push(written);
      hooks.onLog?.(written);
    };

    let handle: Handle = 'source';
    run.lastNodeId = id;
    try {
      const step = await runBlock(block, { context, lastOutput: run.lastOutput, hooks });
      const { output, title = block.data.label, level = 'success', detail, durationMs } = step;
      run.lastOutput = output;
      handle = step.handle ?? 'source';
      log({ title, level, ...(detail !== undefined && { detail }) }, durationMs);
      hooks.onStatus?.(id, 'success');
    } catch (error) {
      const detail = errorMessage(error) || 'Run failed';
      run.lastOutput = { error: detail };
      log({ title: 'Run Error', level: 'error', detail });
      hooks.onStatus?.(id, 'error');
      if (!block.data.onError) return run;
    }
    const next = outgoingTargets(edges, id, handle, block.data.kind);
    queue.push(...next.filter((one) => !visited.has(one)));
  }
  return run;
}

type Surroundings = { context: RunContext; lastOutput: unknown; hooks: RunHooks };

async function runBlock(
  { data }: WorkflowBlock,
  { context, lastOutput, hooks }: Surroundings,
): Promise<Step> {
  switch (data.kind) {
    case 'start':
      Object.assign(context, collectStartContext(data.inputs));
      return { output: { ...context } };
    case 'mcp': {
      const toolName = data.toolName?.trim();
      if (!toolName) throw new Error('Pick an MCP tool');
      const args = parseArgsJson(data.argsJson, context);
      const { result, durationMs } = await hooks.executeMcp(toolName, args);
      Object.assign(context, { [toolName]: result, last: result });
      return { output: result, title: toolName, durationMs };
    }
    case 'agent': {
      const prompt = data.prompt?.trim() || DEFAULT_PROMPT;
      const step = { prompt, context: context.last ?? { ...context } };
      const { text, durationMs } = await hooks.executeAgent(step);
      Object.assign(context, { agent: text, last: text });
      return { output: { prompt, text }, durationMs };
    }
    default: {
      const { expression = '', label } = data;
      const searched = stringifyOutput(lastOutput).toLowerCase();
      const passed = searched.includes(expression.trim().toLowerCase());
      const output = { passed, expression };
      context.last = output;
      if (passed) return { output, handle: 'true' };
      return {
        output,
        handle: 'false',
        title: `${label} → false`,
        level: 'info',
        detail: `Output did not contain “${expression}” — taking false branch`,
      };
    }
  }
}

/** By name; of two inputs with one name the later counts. */
export function collectStartContext(inputs: readonly StartInput[] = []): RunContext {
  const named = inputs.map((input) => [input.name.trim(), typedValue(input)] as const);
  return Object.fromEntries(named.filter(([name]) => name));
}

function typedValue({ type, value }: StartInput): unknown {
  if (type === 'boolean') return value === 'true' || value === '1';
  const number = Number(value);
  return type === 'number' && Number.isFinite(number) ? number : value;
}

/** An edge that leaves a condition by neither of its branches belongs to the true one. */
export function outgoingTargets(
  edges: readonly WorkflowEdge[],
  blockId: string,
  handle: Handle,
  kind: BlockKind,
): string[] {
  const handleOf = ({ sourceHandle }: WorkflowEdge): string => {
    if (kind === 'condition') return sourceHandle === 'false' ? 'false' : 'true';
    return sourceHandle || 'source';
  };
  return edges
    .filter((edge) => edge.source === blockId && handleOf(edge) === handle)
    .map(({ target }) => target);
}
