import { beforeEach, expect, test, vi } from 'vitest';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import type { ActionProvider } from '../actions/executor-interface.ts';
import { PROVIDER_MAP } from '../actions/providers.ts';
import { getPatch, proposePatch } from '../knowledge/patches.ts';
import {
  type SignedDecisionLink,
  signedActionDecisionUrls,
  signedPatchDecisionUrls,
} from '../messaging/decision-links-and-slack.ts';
import { testApi } from './test-api.ts';

const { client, clear } = await testDatabase();
const ownerEmail = 'maya+apps@lanternrow.example';
const { open } = testApi('nobody@lanternrow.example');
const execute = vi.fn<ActionProvider['execute']>();

beforeEach(async () => {
  await clear();
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
  const { cofounder } = config;
  const settings = { ...cofounder };
  Object.assign(cofounder, { baseUrl: 'https://api.example', actionSigningSecret: 'secret' });
  execute.mockReset().mockResolvedValue({ success: true, externalId: 'LAN-7' });
  const linear = PROVIDER_MAP.get('linear');
  PROVIDER_MAP.set('linear', { execute });
  return () => {
    Object.assign(cofounder, settings);
    if (linear) PROVIDER_MAP.set('linear', linear);
    vi.unstubAllEnvs();
  };
});

/** Both links of a message, below the API's root. */
function pathsOf(links: SignedDecisionLink | null): [accept: string, reject: string] {
  if (!links) throw new Error('Nothing was signed.');
  const pathOf = (link: string) => link.split('/cofounder')[1] ?? '';
  return [pathOf(links.approveUrl), pathOf(links.rejectUrl)];
}

async function proposeIssue(): Promise<string> {
  const payload = { type: 'linear_issue', title: 'Fix <b>tides</b>', description: 'Off by one.' };
  const action = { action_type: payload.type, payload, fingerprint: crypto.randomUUID() };
  const { data } = await client
    .from('cofounder_actions')
    .insert({ owner_email: ownerEmail, app_id: '1', ...action })
    .select('id')
    .single();
  await client.from('cofounder_integrations').insert({
    owner_email: ownerEmail,
    provider: 'linear',
    encrypted_credentials: encryptCredentials({ token: 'lin_1' }),
  });
  return data.id;
}

test('a link shows what it would do, and only its button does it, once', async () => {
  const actionId = await proposeIssue();
  for (const channel of [undefined, 'email'] as const) {
    const [approve] = pathsOf(
      signedActionDecisionUrls({ actionId, ownerEmail, ...(channel && { channel }) }),
    );
    const { status, text } = await open(approve);
    expect(status).toBe(200);
    expect(text).toContain('Approve this action?');
    expect(text).toContain('Fix &lt;b&gt;tides&lt;/b&gt;');
    expect(text).toContain('Off by one.');
  }
  expect(execute).not.toHaveBeenCalled();

  const [approve, reject] = pathsOf(signedActionDecisionUrls({ actionId, ownerEmail }));
  expect((await open(approve, 'POST')).text).toContain('External id: LAN-7');
  expect(await open(approve, 'POST')).toMatchObject({
    status: 409,
    text: expect.stringContaining('Action already applied'),
  });
  expect((await open(reject)).text).toContain('This action is already applied.');
  expect(execute).toHaveBeenCalledOnce();
});

test('what the provider refuses stays approved, and what is rejected is never carried out', async () => {
  execute.mockResolvedValue({ success: false, error: 'Team is gone' });
  const failing = signedActionDecisionUrls({ actionId: await proposeIssue(), ownerEmail });
  const answer = await open(pathsOf(failing)[0], 'POST');
  expect(answer.text).toMatch(/Approved \(provider error\).*Team is gone/s);

  await client.from('cofounder_integrations').delete().eq('provider', 'linear');
  const unwanted = signedActionDecisionUrls({ actionId: await proposeIssue(), ownerEmail });
  const [approve, reject] = pathsOf(unwanted);
  expect((await open(reject, 'POST')).text).toContain('The agent will not perform this action.');
  expect((await open(approve, 'POST')).status).toBe(409);
  expect(execute).toHaveBeenCalledOnce();
});

test.each([
  ['no signature', (path: string) => path.replace(/\?.*/, ''), 400, 'Missing signature.'],
  [
    'another decision',
    (path: string) => path.replace('approve', 'apply'),
    400,
    'Unknown decision.',
  ],
  ['another owner', (path: string) => path.replace('maya', 'noa'), 401, 'Signature invalid'],
  ['another action', (path: string) => path.replace(/actions\/./, 'actions/x'), 401, 'Signature'],
])('a link with %s is refused', async (_, change, status, sentence) => {
  const actionId = await proposeIssue();
  const [approve] = pathsOf(signedActionDecisionUrls({ actionId, ownerEmail }));
  for (const method of ['GET', 'POST']) {
    const answer = await open(change(approve), method);
    expect(answer).toMatchObject({ status, text: expect.stringContaining(sentence) });
  }
  expect(execute).not.toHaveBeenCalled();
});

test('a suggestion is applied or dismissed by its link', async () => {
  const suggest = async (targetField: string, proposedValue: string) => {
    const outcome = await proposePatch(ownerEmail, {
      targetType: 'company_profile',
      targetField,
      proposedValue,
      rationale: 'You said so.',
      origin: 'chat',
    });
    if (!('patch' in outcome) || !outcome.patch) throw new Error('Nothing was suggested.');
    const { id: patchId } = outcome.patch;
    const statusOf = async () => (await getPatch(ownerEmail, patchId))?.status;
    return { statusOf, paths: pathsOf(signedPatchDecisionUrls({ patchId, ownerEmail })) };
  };
  const wanted = await suggest('mission', 'Tides for\neverybody');
  const [apply] = wanted.paths;
  expect((await open(apply)).text).toContain('Tides for\neverybody');
  expect(await wanted.statusOf()).toBe('pending');
  expect((await open(apply, 'POST')).text).toContain('uses the updated version');
  expect(await wanted.statusOf()).toBe('applied');
  expect((await open(apply, 'POST')).text).toContain('This suggestion is already applied.');

  const unwanted = await suggest('mission', 'Tides for surfers');
  expect((await open(unwanted.paths[1], 'POST')).text).toContain(
    'keep using what you have written',
  );
  expect(await unwanted.statusOf()).toBe('rejected');
  expect((await open(apply.replace(/suggestions\/./, 'suggestions/x'))).status).toBe(401);
});
