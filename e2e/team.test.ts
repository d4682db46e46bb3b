import { expect, test } from 'vitest';
import { sessionStorageKey } from '#bridge/hosted-service.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { createCompany, reviewsOf } from '../demo/company.ts';
import { besideHostedService } from './hosted.ts';
import { partsOf } from './screen.ts';
import { signIn } from './sign-in.ts';

const company = createCompany({ days: 10 });
const [app, other] = company.apps;
if (!app || !other) throw new Error('The company has too few apps.');
const VIEWER = 'ada@studio.example';
const EDITOR = 'ben@studio.example';
const running = besideHostedService(company);

const { button, main } = partsOf(() => running.instance.page);
const openTeam = async () => {
  await button('Settings').click();
  await button('Team').click();
};

/** Sends a request as whoever is signed in. */
async function ask(method: string, place: string, body?: object): Promise<Response> {
  const key = sessionStorageKey({ databaseUrl: running.hosted.address });
  const session = JSON.parse((await running.instance.call('authStorageGet', key)) ?? '{}');
  const headers = {
    authorization: `Bearer ${session.access_token}`,
    apikey: running.hosted.variables.SUPABASE_PUBLISHABLE_KEY ?? '',
    'x-workspace-id': await workspaceId(),
    'content-type': 'application/json',
  };
  const request = { method, headers, ...(body && { body: JSON.stringify(body) }) };
  return fetch(running.hosted.address + place, request);
}

const send = async (...request: Parameters<typeof ask>) => (await ask(...request)).status;

/** The owner's, as far as whoever is signed in sees them. */
const reports = async () =>
  (await ask('GET', '/rest/v1/reports?select=title&report_type=eq.team')).json();
const reportOf = async (title: string, more = {}) => {
  const [owned] = await rows('user_apps?limit=1');
  return { report_type: 'team', title, user_id: owned?.user_id, ...more };
};

/** What the hosted service itself finds in its tables. */
const rows = async (query: string): Promise<Record<string, unknown>[]> =>
  (await askTables(query)).json();

const askTables = (query: string, row?: object) =>
  fetch(`${running.hosted.address}/rest/v1/${query}`, {
    headers: {
      apikey: running.hosted.environment.SUPABASE_SERVICE_ROLE_KEY ?? '',
      'content-type': 'application/json',
    },
    ...(row && { method: 'POST', body: JSON.stringify(row) }),
  });

const workspaceId = async () => {
  const [workspace] = await rows(`workspaces?owner_email=eq.${company.ownerEmail}`);
  return String(fieldsOf(workspace).id);
};

/** Signs in, and works in the owner's workspace. */
const enter = async (email: string) => {
  // A second try begins wherever the first one ended.
  const [settings, general, wayIn] = [button('Settings'), button('General'), button(/^Continue /)];
  await settings.or(general).or(wayIn).first().waitFor();
  if (await settings.isVisible()) await settings.click();
  if ((await wayIn.count()) === 0) {
    await general.click();
    await button('Sign out').click();
  }
  await signIn(running.instance, email);
  await button(/^Workspace: /).click();
  await running.instance.page.getByRole('menuitem', { name: company.ownerEmail }).click();
  await main()
    .getByText(company.apps[0]?.name ?? '')
    .waitFor();
  const hasOther = (await main().getByText(other.name).count()) > 0;
  await openTeam();
  await main().getByText('Only the owner can rename the workspace.').waitFor();
  return { hasOther };
};

test('invited teammates join with the role and the apps that they were given', async () => {
  const { page } = running.instance;
  expect(await send('POST', '/rest/v1/reports', await reportOf('Rivals'))).toBe(201);
  await openTeam();
  for (const [email, role] of [
    [VIEWER, 'Viewer'],
    [EDITOR, 'Editor'],
  ] as const) {
    await page.getByLabel('Email').fill(` ${email.toUpperCase()} `);
    await page.getByRole('combobox', { name: 'Role' }).click();
    await page.getByRole('option', { name: role }).click();
    if (role === 'Editor') {
      await page.getByRole('radio', { name: 'Only selected apps' }).click();
      await page.getByRole('checkbox', { name: app.name, exact: true }).click();
    }
    await button('Send invite').click();
    await main().getByText(`Invite sent to ${email}.`).waitFor();
    const link = /http\S+\/invitations\/\S+/.exec(running.outside.resend.emails.at(-1)?.text ?? '');
    const name = new URLSearchParams({ name: role });
    await fetch(link?.[0] ?? '', { method: 'POST', body: name });
  }
  await button('General').click();
  await button('Team').click();
  await page.getByRole('combobox', { name: 'Role of Editor' }).waitFor();
  await main().getByText(`${EDITOR} joined as Editor`).waitFor();
  await running.instance.picture('team');
});

test("an editor of one app sees no other, and can't remove the owner", async () => {
  expect(await enter(EDITOR)).toEqual({ hasOther: false });
  expect(await button(/^Remove/).count()).toBe(0);
  const team = await workspaceId();
  const [owner] = await rows(`workspace_members?role=eq.owner&workspace_id=eq.${team}`);
  const seat = `/v1/workspaces/${team}/members/${owner?.user_id}`;
  expect(await send('DELETE', seat)).toBe(403);
  expect(await send('PATCH', seat, { role: 'viewer' })).toBe(403);

  expect(await reports()).toEqual([]);
  const [own] = await rows(`user_apps?store_app_id=eq.${app.appleId}`);
  const saved = await reportOf('Mine', { user_app_id: own?.id });
  expect(await send('POST', '/rest/v1/reports', saved)).toBe(201);
  expect(await reports()).toEqual([{ title: 'Mine' }]);

  // What is open to them stays the owner's, and leads to no other app.
  const thief = { user_id: (await rows(`workspace_members?role=eq.editor`))[0]?.user_id };
  expect(await send('PATCH', `/rest/v1/user_apps?id=eq.${own?.id}`, thief)).toBe(400);
  const market = '/rest/v1/app_store_keyword_ranks?rank=gt.0';
  expect(await send('PATCH', market, { rank: 1 })).toBe(400);
  const step = (appId: string) =>
    send('POST', '/api/workflows/run', { toolName: 'get_country_breakdown', args: { appId } });
  expect(await Promise.all([app.appleId, other.appleId].map(step))).toEqual([200, 422]);
  const answer = (of: typeof app) =>
    send('POST', '/v1/connect/customer-reviews/response', {
      ...{ appId: app.appleId, reviewId: reviewsOf(company, of, 'apple')[0]?.id },
      responseBody: 'Thank you!',
    });
  expect([await answer(app), await answer(other)]).toEqual([200, 404]);
});

test('a viewer changes nothing and can leave', async () => {
  const { page } = running.instance;
  expect(await enter(VIEWER)).toEqual({ hasOther: true });
  const team = await workspaceId();
  const before = await rows('user_apps?order=id');
  expect(await send('PATCH', `/v1/workspaces/${team}`, { name: 'Mine' })).toBe(403);
  expect(await send('POST', `/v1/workspaces/${team}/invites`, { email: 'a@b.example' })).toBe(403);
  expect(await send('POST', '/v1/cofounder/ask', { message: 'Hello' })).toBe(403);
  await send('PATCH', `/rest/v1/user_apps?id=eq.${before[0]?.id}`, { app_name: 'Mine' });
  await send('DELETE', `/rest/v1/user_apps?id=eq.${before[0]?.id}`);
  expect(await rows('user_apps?order=id')).toEqual(before);
  expect(await reports()).toHaveLength(2);
  expect(await send('POST', '/rest/v1/reports', await reportOf('No'))).toBeGreaterThanOrEqual(400);

  const [seat] = await rows(`workspace_members?role=eq.viewer&workspace_id=eq.${team}`);
  await button('Leave workspace').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Leave' }).click();
  await main().getByText('No apps yet').waitFor();
  expect(await rows(`workspace_members?workspace_id=eq.${team}`)).toHaveLength(2);
  await button(/^Workspace: /).click();
  await expect.poll(() => page.getByRole('menuitem').count()).toBe(1);
  await page.keyboard.press('Escape');
  // Another invitation, which is accepted in a browser.
  await askTables('workspace_members', seat);
  await button(/^Workspace: /).click();
  await expect.poll(() => page.getByRole('menuitem').count()).toBe(2);
  expect(running.instance.problems).toEqual([]);
});
