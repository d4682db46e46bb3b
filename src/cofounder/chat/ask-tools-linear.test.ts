import { asSchema, type ToolSet } from 'ai';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { createCompany } from '../../../demo/company.ts';
import { type LinearService, startLinear } from '../../../demo/linear.ts';
import { buildLinearReadTools, buildLinearWriteTools } from './ask-tools-linear.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'ida@example.com';
const tools: ToolSet = {
  ...buildLinearReadTools({ ownerEmail }),
  ...buildLinearWriteTools({ ownerEmail }),
};
let linear: LinearService;

beforeAll(async () => {
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
  linear = await startLinear(createCompany({ days: 1 }));
  for (const [name, value] of Object.entries(linear.variables)) vi.stubEnv(name, value);
});
afterAll(async () => {
  vi.unstubAllEnvs();
  await linear.close();
});
beforeEach(clear);

async function connect(config: object = {}, more: object = {}) {
  const encrypted_credentials = encryptCredentials({ apiKey: linear.apiKey });
  const row = { owner_email: ownerEmail, provider: 'linear', encrypted_credentials, config };
  await client
    .from('cofounder_integrations')
    .upsert({ ...row, ...more }, { onConflict: 'owner_email,provider' });
}

async function call(name: string, given: object = {}) {
  const tool = tools[name];
  const input = await asSchema(tool?.inputSchema).validate?.(given);
  if (!input?.success) throw new Error(`${name} refuses ${JSON.stringify(given)}`);
  return tool?.execute?.(input.value, { toolCallId: '1', messages: [], context: undefined });
}

test('the agent finds issues, files them, and works on them', async () => {
  const [eng] = linear.issues.map(({ team }) => team);
  await connect({ teamId: 'eng' });
  expect(await call('linear_list_teams')).toMatchObject({
    defaultTeamId: 'eng',
    teams: expect.arrayContaining([{ ...eng }]),
  });
  expect(await call('linear_search_issues')).toMatchObject({ count: 2 });
  expect(await call('linear_search_issues', { query: 'csv', stateName: 'backlog' })).toMatchObject({
    issues: [{ identifier: 'ENG-2', team: 'ENG (Engineering)', assignee: null }],
  });

  const wish = { title: 'Larger widget', priority: 'urgent', labelNames: ['feature', 'Missing'] };
  expect(await call('linear_create_issue', wish)).toMatchObject({ ok: true, identifier: 'ENG-3' });
  expect(linear.issues.at(-1)).toMatchObject({ priority: 1, labelIds: [expect.any(String)] });
  const issue = { issueIdentifier: 'ENG-3' };
  expect(await call('linear_add_comment', { ...issue, body: 'Asked for twice.' })).toMatchObject({
    ok: true,
  });
  expect(await call('linear_update_issue_state', { ...issue, stateName: 'done' })).toEqual({
    ok: true,
    newState: 'Done',
  });
  expect(await call('linear_get_issue', { identifier: 'ENG-3' })).toMatchObject({
    state: 'Done',
    labels: ['Feature'],
    comments: [{ body: 'Asked for twice.', author: expect.any(String) }],
  });
});

test('what goes wrong is told in words', async () => {
  const error = 'Linear not connected for this account.';
  expect(await call('linear_list_teams')).toEqual({ error });
  await connect({}, { enabled: false });
  expect(await call('linear_list_teams')).toEqual({ error });
  await connect({}, { enabled: true });
  expect(await call('linear_create_issue', { title: 'x' })).toEqual({
    error: expect.stringMatching(/^No teamId provided/),
  });
  expect(await call('linear_create_issue', { title: 'x', teamId: 'OPS' })).toEqual({
    error: expect.stringMatching(/^Linear has no team "OPS"/),
  });
  expect(await call('linear_get_issue', { identifier: 'ENG-99' })).toEqual({
    error: 'Issue ENG-99 not found.',
  });
  const change = { issueIdentifier: 'ENG-1', stateName: 'Shipped' };
  expect(await call('linear_update_issue_state', change)).toEqual({
    error: expect.stringMatching(/^State "Shipped" not found in this team. Available: .*Done/),
  });
  await connect({}, { encrypted_credentials: encryptCredentials({ accessToken: 'gone' }) });
  expect(await call('linear_list_teams')).toEqual({
    error: 'Authentication required, not authenticated',
  });
});
