/**
 * The part of the product's web application that carries out the blocks of workflows: single ones for the
 * page on which the owner draws them, and whole graphs for the co-founder's task service.
 */

import { Hono, type MiddlewareHandler } from 'hono';
import { registerWebApiRoutes } from '#cofounder/api/routes.ts';
import { normalizeEmail } from '#common/email.ts';
import { asRecord, fieldsOf, trimmedText } from '#common/loose-values.ts';
import type { WorkflowGraph } from '#common/workflow-graph.ts';
import { executeWorkflowGraph } from '#renderer/cofounder/workflows/graph-runner.ts';
import { applyWorkspaceContext } from '#server/auth/request-auth.ts';
import { error, jsonBody, type RequestUser, type ServerEnv } from '#server/http.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';

const MAX_BODY_BYTES = 8 * 1024 * 1024;

export function workflowRunner(
  secret: string,
  userOf: (authorization: string) => Promise<RequestUser | null>,
): Hono<ServerEnv> {
  const app = new Hono<ServerEnv>();
  const ownKey = `Bearer ${secret}`;
  app.use('/workflows/*', jsonBody(MAX_BODY_BYTES));
  app.use('/cron/*', jsonBody(MAX_BODY_BYTES));

  const authenticate: MiddlewareHandler<ServerEnv> = async (c, next) => {
    const authorization = c.req.header('authorization') ?? '';
    const user =
      authorization === ownKey
        ? await ownerNamed(c.req.header('x-act-as-email'))
        : await userOf(authorization);
    if (!user) return error(c, 'AUTH_REQUIRED', 'Please sign in again.', 401);
    const applied = await applyWorkspaceContext(c, user);
    return applied === true ? next() : applied;
  };
  registerWebApiRoutes(app, authenticate);

  app.post('/cron/run-workflow', async (c) => {
    if (c.req.header('authorization') !== ownKey) return c.json({ error: 'Unauthorized' }, 401);
    const { graph, ownerEmail } = c.get('body');
    const step = async (path: string, body: object) => {
      const headers = {
        authorization: ownKey,
        'x-act-as-email': String(ownerEmail),
        'content-type': 'application/json',
      };
      const request = { method: 'POST', headers, body: JSON.stringify(body) };
      const reply = fieldsOf(await (await app.request(path, request)).json());
      const refused = asRecord(reply.error);
      if (refused) throw new Error(String(refused.message));
      return fieldsOf(reply.data);
    };
    const { logs, lastOutput } = await executeWorkflowGraph({
      ...(graph as WorkflowGraph),
      hooks: {
        executeMcp: async (toolName, args) => ({
          result: (await step('/workflows/run', { toolName, args })).result,
        }),
        executeAgent: async (asked) => ({
          text: trimmedText((await step('/workflows/agent', asked)).text) ?? '',
        }),
      },
    });
    const last = logs.at(-1);
    const failure = last?.level === 'error' ? last.detail : undefined;
    return c.json({ ok: failure === undefined, logs, output: lastOutput, error: failure });
  });
  return app;
}

async function ownerNamed(email: string | undefined): Promise<RequestUser | null> {
  const id = email && (await resolveWebUserIdByEmail(email));
  return id ? { id, email: normalizeEmail(email) } : null;
}
