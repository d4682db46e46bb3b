/**
 * The steps of a workflow that its page can't do itself. The product's web API serves them; without a
 * hosted service the co-founder on this machine does, beside its own routes.
 */

import type { WorkflowTool } from '../workflow-graph.ts';
import { webRoute } from './route.ts';

export const workflowStepRoutes = {
  listWorkflowTools: webRoute<object, { tools?: WorkflowTool[] }>()('GET', '/workflows/tools'),
  runWorkflowTool: webRoute<
    { toolName: string; args: Record<string, unknown> },
    { result?: unknown; durationMs?: number }
  >()('POST', '/workflows/run'),
  runWorkflowAgent: webRoute<
    { prompt: string; context: unknown },
    { text?: string; durationMs?: number }
  >()('POST', '/workflows/agent'),
};
