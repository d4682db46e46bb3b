/** The steps of a run that are done elsewhere, and the tools that there are for them. */

import type { Route } from '#common/api/route.ts';
import { workflowStepRoutes } from '#common/api/workflow-steps.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import type { WorkflowTool } from '#common/workflow-graph.ts';
import { callApi } from '#renderer/data/api/call.ts';
import type { RunHooks } from './graph-runner.ts';

/** Some refusals come as an answer. */
async function ask<Input extends object, Reply extends object>(
  route: Route<Input, Reply>,
  input: Input,
): Promise<Reply> {
  const reply = await callApi(route, input);
  const failure = trimmedText(fieldsOf(reply).error);
  if (failure) throw new Error(failure);
  return reply;
}

export async function fetchWorkflowTools(): Promise<WorkflowTool[]> {
  return (await ask(workflowStepRoutes.listWorkflowTools, {})).tools ?? [];
}

export const runWorkflowMcpTool: RunHooks['executeMcp'] = async (toolName, args) => {
  const { result = null, durationMs } = await ask(workflowStepRoutes.runWorkflowTool, {
    toolName,
    args,
  });
  return { result, durationMs };
};

export const runWorkflowAgent: RunHooks['executeAgent'] = async (step) => {
  const { text = '', durationMs } = await ask(workflowStepRoutes.runWorkflowAgent, step);
  return { text, durationMs };
};
