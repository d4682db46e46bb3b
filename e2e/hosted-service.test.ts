import { readdirSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, onTestFinished, test } from 'vitest';
import type { SomeRoute } from '#common/api/route.ts';
import { asArray, asRecord, fieldsOf } from '#common/loose-values.ts';
import { pMap } from '#common/p-map.ts';
import { createCompany } from '../demo/company.ts';
import { openBrowser } from './harness.ts';
import { besideHostedService } from './hosted.ts';
import { partsOf } from './screen.ts';

const company = createCompany({ days: 10 });
const [app, other] = company.apps;
if (!app || !other) throw new Error('The company has too few apps.');
const running = besideHostedService(company);

const { button, main, section } = partsOf(() => running.instance.page);

async function ownerHeaders(): Promise<Record<string, string>> {
  const session = await running.instance.call('authStorageGet', 'sb-127-auth-token');
  const { access_token: token } = JSON.parse(session ?? '');
  return { authorization: `Bearer ${token}`, 'content-type': 'application/json' };
}

// The service would write briefings of its own while these tests run in the morning.
beforeAll(async () => {
  const hour = (new Date().getUTCHours() + 12) % 24;
  const saved = await fetch(`${running.hosted.address}/v1/cofounder/preferences`, {
    method: 'PUT',
    headers: await ownerHeaders(),
    body: JSON.stringify({ timezone: 'UTC', scheduleCrons: [`0 ${hour} * * *`] }),
  });
  expect(saved.status).toBe(200);
});

test('Slack is connected by signing in there', async () => {
  const { page } = running.instance;
  await button('Launchmate').click();
  await section('Integrations');
  await main()
    .getByRole('button', { name: /^Slack/ })
    .click();
  const opened = page.waitForEvent('popup');
  await button('Connect Slack').click();
  const tab = await opened;
  await tab.getByRole('link', { name: 'Allow' }).click();
  await tab.getByText(`Connect Slack to ${company.ownerEmail}?`).waitFor();
  await tab.getByRole('button', { name: 'Connect Slack' }).click();
  await tab.getByText('Linked as Lantern Row').waitFor();
  await tab.close();
  // The page notices by itself.
  await page.getByLabel('Channel').fill('#launchmate');
  await button('Save changes').click();
  await main().getByText('Saved', { exact: true }).waitFor();
});

/** Where the button of the newest message in Slack with one of that name leads. */
function linkInSlack(name: string): string | undefined {
  return running.outside.slack.messages
    .toReversed()
    .flatMap(({ blocks }) => blocks.flatMap(({ elements }) => asArray(elements).map(fieldsOf)))
    .flatMap(({ text, url }) => (fieldsOf(text).text === name ? String(url) : []))[0];
}

test('an action is approved by the link in its message, once, and not by a preview', async () => {
  const { page } = running.instance;
  await section('Overview');
  await button('Run analysis').first().click();
  await page.getByRole('option', { name: app.name }).click();
  const waiting = main().getByRole('list', { name: 'Waiting for you' });
  await waiting.getByText('Approve').waitFor();
  await expect.poll(() => linkInSlack('Approve')).toBeTruthy();
  const link = linkInSlack('Approve') ?? '';
  // The service has a mail account of its own.
  const mail = running.outside.resend.emails.find(({ to }) => to.includes(company.ownerEmail));
  const [picture = ''] = /http[^"]+brief-hero[^"]+/.exec(mail?.html ?? '') ?? [];
  expect((await fetch(picture)).ok).toBe(true);

  expect(await (await fetch(link)).text()).toContain('Approve this action?');
  const changes = () =>
    running.outside.appStoreConnect.requests.filter((request) => request.startsWith('PATCH '));
  expect(changes()).toEqual([]);
  // In another browser, where nobody is signed in.
  const browser = await openBrowser();
  onTestFinished(() => browser.close());
  const tab = await browser.newPage();
  await tab.goto(link);
  await tab.getByRole('button', { name: 'Approve & apply' }).click();
  await tab.getByText('Approved & applied').waitFor();
  expect(changes()).toHaveLength(1);

  expect((await fetch(link, { method: 'POST' })).status).toBe(409);
  await tab.goto(link);
  await tab.getByText('This action is already applied.').waitFor();
  expect(changes()).toHaveLength(1);
  expect(running.instance.problems).toEqual([]);
});

test('the service’s mails are switched off, and on again', async () => {
  const { page } = running.instance;
  await section('Integrations');
  await main()
    .getByRole('button', { name: /^Email/ })
    .click();
  await button('Disconnect').click();
  await page.getByRole('alertdialog').getByRole('button', { name: 'Disconnect' }).click();
  await button('Connect Email').click();
  await button('Disconnect').waitFor();
});

test('Telegram is paired with the service’s own bot', async () => {
  const { page } = running.instance;
  await section('Integrations');
  await main()
    .getByRole('button', { name: /^Telegram/ })
    .click();
  const opened = page.waitForEvent('popup');
  await button('Pair with Telegram').click();
  const tab = await opened;
  await tab.getByText(`Connected to ${company.ownerEmail}`).waitFor();
  await tab.close();
});

test('a post goes out to an account that was connected by its consent page', async () => {
  const { page } = running.instance;
  const consent = new URLSearchParams({ state: `twitter ${company.ownerEmail}`, code: 'given' });
  await fetch(`${running.hosted.address}/social/callback?${consent}`);
  await button('Social Media').click();
  await button('New post').first().click();
  await main().getByRole('textbox', { name: 'Post', exact: true }).fill('Low tide is at six');
  await button(/@lanternrow/).click();
  await button('Publish now').click();
  await main().getByRole('article').getByText('Published').waitFor();
  expect(running.outside.x.posts).toMatchObject([{ text: 'Low tide is at six' }]);
  await button('Launchmate', page.getByRole('navigation')).click();
});

test('a deployed workflow runs without the application', async () => {
  const { page } = running.instance;
  await section('Workflows');
  await button('Deploy').click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Name').fill('Morning list');
  await dialog.getByLabel('App Store ID').fill(app.appleId);
  await dialog.getByRole('button', { name: 'Every morning (08:00)' }).click();
  await dialog.getByRole('button', { name: 'Deploy' }).click();
  await button('Deployed').waitFor();

  const { environment, address } = running.hosted;
  const headers = {
    apikey: environment.SUPABASE_SERVICE_ROLE_KEY ?? '',
    authorization: `Bearer ${environment.TRIGGER_SECRET_KEY}`,
    'content-type': 'application/json',
  };
  const rows = await fetch(`${address}/rest/v1/cofounder_workflows?select=id`, { headers });
  const [{ id: workflowId }] = await rows.json();
  await fetch(`${address}/trigger-dev/api/v1/tasks/cofounder-workflow-run/trigger`, {
    method: 'POST',
    headers,
    body: JSON.stringify({ payload: { workflowId, triggerSource: 'schedule' } }),
  });
  await section('Signals');
  const update = main().getByText('Workflow “Morning list” completed');
  await expect
    .poll(async () => {
      await button('Refresh').click();
      return update.count();
    })
    .toBe(1);
  await section('Workflows');
  await button('Deployed').click();
  const run = dialog.getByRole('region', { name: 'Last run' });
  await run.getByText(/^Last run: completed/).waitFor();
  await run.getByText(app.name).waitFor();
  await running.instance.picture('deployed-workflow');
  await page.keyboard.press('Escape');
});

test('a briefing stands in the public diary, without its amounts', async () => {
  const { page } = running.instance;
  await section('Settings');
  await page.getByRole('tab', { name: 'Briefings' }).click();
  await page.getByRole('switch', { name: 'Public diary' }).click();
  await button('Save').click();
  const shown = main().getByText(/\/cofounder\/diary\//);
  await shown.waitFor();
  await running.instance.picture('public-diary');
  const diary = (await shown.textContent()) ?? '';
  expect((await fetch(diary)).status).toBe(404);

  await section('Overview');
  await button('Run analysis').first().click();
  await page.getByRole('option', { name: other.name }).click();
  await expect.poll(async () => (await fetch(diary)).status).toBe(200);
  const { data } = await (await fetch(diary)).json();
  expect(data.entries).toMatchObject([{ appName: other.name }]);
  expect(data.entries[0].briefing).not.toMatch(/\$ ?\d/);
  expect(running.instance.problems).toEqual([]);
});

/** What pages, main process and co-founder ask a service for, from the records that they all use. */
async function askedRoutes(): Promise<[name: string, route: SomeRoute][]> {
  const folder = path.resolve('src/common/api');
  const files = readdirSync(folder).map((file) => import(path.join(folder, file)));
  const areas = (await Promise.all(files)).flatMap((file) => Object.values(file).map(asRecord));
  return areas.flatMap((routes) =>
    Object.entries(routes ?? {}).flatMap(([name, route]) => {
      const { apiBase } = fieldsOf(route);
      return apiBase === 'web' || apiBase === 'api' ? [[name, route as SomeRoute]] : [];
    }),
  );
}

test('no route is asked for that the service doesn’t serve', async () => {
  const headers = await ownerHeaders();
  const unserved = await pMap(await askedRoutes(), 4, async ([name, { apiBase, method, path }]) => {
    const asked = path
      .replace(/\?.*/, '')
      .replace(':appId', app.appleId)
      .replace(/:\w+/g, crypto.randomUUID());
    // A workspace that is none is refused before anything is done, but here even where nothing is served.
    const isGuarded = /^\/(?:connect|social)\//.test(asked);
    const reply = await fetch(
      `${running.hosted.address}/${apiBase === 'web' ? 'api' : 'v1'}${asked}`,
      {
        ...{ method, redirect: 'manual', body: method === 'GET' ? null : '{}' },
        headers: isGuarded ? headers : { ...headers, 'x-workspace-id': 'none' },
      },
    );
    const isServed = !/NOT_AVAILABLE_LOCALLY|UNKNOWN_ROUTE/.test(await reply.text());
    return isServed ? [] : [`${name}: ${method} ${path}`];
  });
  expect(unserved.length).toBeGreaterThan(100);
  expect(unserved.flat()).toEqual([]);
});
