/** Cursor's cloud agents: each works on its task for as long as the test or the demo wants, then opens a pull request. */

import { randomUUID } from 'node:crypto';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { addressVariables } from '#node/service-addresses.ts';
import type { GitHubRepository } from './github.ts';
import { type DemoService, startService } from './service.ts';

type RunStatus = 'CREATING' | 'RUNNING' | 'FINISHED' | 'ERROR' | 'CANCELLED' | 'EXPIRED';

type CursorAgent = {
  id: string;
  runId: string;
  name: string;
  prompt: string;
  repository: string;
  startingRef: string;
  status: RunStatus;
};

export type CursorService = DemoService & {
  variables: Record<string, string>;
  apiKey: string;
  agents: CursorAgent[];
};

/** An agent has begun by the first time that it is asked, and is done by this one. */
const FINISHED_AT_QUESTION = 3;

const MODELS = ['composer-2', 'claude-4.5-sonnet'];

/** It reaches the repositories that GitHub has. */
export async function startCursor(
  repositories: readonly Pick<GitHubRepository, 'owner' | 'name'>[],
): Promise<CursorService> {
  const apiKey = 'crsr_lanternrow0123456789';
  const agents: CursorAgent[] = [];
  const questions = new Map<string, number>();

  const app = new Hono<{ Bindings: HttpBindings }>();
  app.use((c, next) => {
    const [scheme, given = ''] = (c.req.header('authorization') ?? '').split(' ');
    const key = scheme === 'Basic' ? Buffer.from(given, 'base64').toString() : `${given}:`;
    return key === `${apiKey}:`
      ? next()
      : Promise.resolve(refuse(c, 401, 'unauthorized', 'Invalid API key'));
  });
  app.get('/v1/models', (c) => c.json({ items: MODELS.map((id) => ({ id, displayName: id })) }));
  app.post('/v1/agents', async (c) => {
    const { name, prompt, repos, model } = fieldsOf(await c.req.json());
    const { text } = fieldsOf(prompt);
    if (typeof text !== 'string' || !text.trim()) {
      return refuse(c, 400, 'validation_error', 'prompt.text is required');
    }
    if (String(name ?? '').length > 100) {
      return refuse(c, 400, 'validation_error', 'name must be at most 100 characters');
    }
    if (model && !MODELS.includes(String(fieldsOf(model).id))) {
      return refuse(c, 400, 'invalid_model', `Model ${fieldsOf(model).id} is not available`);
    }
    const { url, startingRef = 'main' } = fieldsOf(asArray(repos)[0]);
    const repository = String(url).replace('https://github.com/', '');
    if (!repositories.some((one) => `${one.owner}/${one.name}` === repository)) {
      return refuse(c, 400, 'repository_not_accessible', `No access to repository ${url}`);
    }
    if (startingRef !== 'main') {
      return refuse(c, 400, 'invalid_ref', `Branch ${startingRef} does not exist`);
    }
    const agent: CursorAgent = {
      id: `bc-${randomUUID()}`,
      runId: `run-${randomUUID()}`,
      name: String(name),
      prompt: text,
      repository,
      startingRef: String(startingRef),
      status: 'CREATING',
    };
    agents.push(agent);
    const createdAt = new Date().toISOString();
    return c.json(
      {
        agent: { id: agent.id, name, status: 'ACTIVE', latestRunId: agent.runId, createdAt },
        run: { id: agent.runId, agentId: agent.id, status: agent.status, createdAt },
      },
      201,
    );
  });
  app.get('/v1/agents/:id/runs/:runId', (c) => {
    const { id, runId } = c.req.param();
    const agent = agents.find((one) => one.id === id && one.runId === runId);
    if (!agent) return refuse(c, 404, 'run_not_found', 'Run not found');
    const asked = (questions.get(id) ?? 0) + 1;
    questions.set(id, asked);
    if (agent.status === 'CREATING') agent.status = 'RUNNING';
    else if (agent.status === 'RUNNING' && asked >= FINISHED_AT_QUESTION) agent.status = 'FINISHED';
    return c.json(runRecord(agent, agents.indexOf(agent)));
  });

  const service = await startService(app, (status) => ({
    error: { code: 'internal_error', message: `Failed with ${status}` },
  }));
  return { ...service, variables: addressVariables({ cursor: service.address }), apiKey, agents };
}

const refuse = (c: Context, status: ContentfulStatusCode, code: string, message: string) =>
  c.json({ error: { code, message } }, status);

function runRecord({ id, runId, repository, status }: CursorAgent, place: number) {
  const repoUrl = `https://github.com/${repository}`;
  const isFinished = status === 'FINISHED';
  return {
    id: runId,
    agentId: id,
    status,
    ...(isFinished && {
      result:
        'The widget now follows the chosen place, and redraws at midnight.\n\nTests and linter pass.',
      git: {
        branches: [{ repoUrl, branch: 'cursor/widget', prUrl: `${repoUrl}/pull/${place + 41}` }],
      },
    }),
  };
}
