import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { sessionStorageKey } from '#bridge/hosted-service.ts';
import { type AppStoreLookupService, startAppStoreLookup } from '../demo/app-store-lookup.ts';
import { createCompany } from '../demo/company.ts';
import { type Instance, startInstance } from './harness.ts';
import { partsOf } from './screen.ts';
import { signIn } from './sign-in.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-window-'));
const company = createCompany({ days: 2 });
const [searched, linked] = company.apps;
if (!searched || !linked) throw new Error('The company has too few apps.');
let store: AppStoreLookupService;
let instance: Instance;

const start = () => startInstance({ folder, environment: store.variables });
const { button } = partsOf(() => instance.page);
const row = (name: string) => instance.page.getByRole('row', { name });

beforeAll(async () => {
  store = await startAppStoreLookup(company);
  instance = await start();
});
afterAll(async () => {
  await instance?.stop();
  await store?.close();
  rmSync(folder, { recursive: true, force: true });
});

test('a new user signs in, adds apps by search and by address, and finds them after a restart', async () => {
  // Whoever closes the sign-in page is not left waiting.
  const opened = instance.page.waitForEvent('popup');
  await button('Continue in your browser').click();
  await (await opened).close();
  await button('Start over').click();
  await signIn(instance);
  await instance.page.getByText('No apps yet').waitFor();

  // By keyboard alone.
  const { keyboard } = instance.page;
  await keyboard.press('Control+K');
  await instance.page.getByPlaceholder('Search pages, apps, tools…').waitFor();
  await keyboard.type('add');
  await keyboard.press('Enter');
  await instance.page.locator('button:focus', { hasText: 'Find my app' }).waitFor();
  await keyboard.press('Enter');
  await instance.page.getByLabel('App to add').waitFor();
  await keyboard.type(searched.name);
  await keyboard.press('Enter');
  await button(`Add ${searched.name}`).click();
  await button('Done').click();
  await row(searched.name).waitFor();

  await button('Add app').click();
  await button('Find my app').click();
  const field = instance.page.getByLabel('App to add');
  await field.fill(`https://apps.apple.com/us/app/x/id${linked.appleId}`);
  await field.press('Enter');
  await button(`Add ${linked.name}`).click();
  await button('Done').click();
  await row(linked.name).waitFor();

  await instance.stop();
  instance = await start();
  await row(searched.name).waitFor();
  await row(linked.name).waitFor();
  expect(instance.problems).toEqual([]);
});

test('an app that is listed can’t be added twice, and Google Play says why it finds nothing', async () => {
  await button('Add app').click();
  await button('Find my app').click();
  const field = instance.page.getByLabel('App to add');
  await field.fill(searched.appleId);
  await field.press('Enter');
  expect(await button(`${searched.name}: added`).isDisabled()).toBe(true);
  await instance.page.getByRole('button', { name: 'Google Play' }).click();
  await field.fill('tides');
  await field.press('Enter');
  await instance.page.getByRole('dialog').getByRole('alert').waitFor();
  await instance.page.keyboard.press('Escape');
  await instance.page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('the settings take the focus along and give it back', async () => {
  const { keyboard } = instance.page;
  await button('Settings').press('Enter');
  await button('Back').waitFor();
  await keyboard.press('Tab');
  await instance.page.locator('button:focus', { hasText: 'Back' }).waitFor();
  await keyboard.press('Escape');
  await instance.page.locator('button:focus[aria-label=Settings]').waitFor();
});

test('what the palette finds first is in sight', async () => {
  const { page } = instance;
  await page.keyboard.press('Control+k');
  await page.getByPlaceholder('Search pages, apps, tools…').pressSequentially('r');
  const found = page.getByRole('option', { name: 'Reviews', exact: true });
  await expect.poll(async () => (await found.boundingBox())?.y).toBeGreaterThan(0);
  await page.keyboard.press('Escape');
  await found.waitFor({ state: 'detached' });
});

test('a view whose code does not load says so, leaves the rest alive and can be tried again', async () => {
  const { page } = instance;
  const code = '**/assets/local-data-view-*.js';
  await page.route(code, (route) => route.abort());
  await page.reload();
  await button('Local Data').click();
  await page.getByText('The code of this page did not load.').waitFor();
  await button('Overview').click();
  await row(searched.name).waitFor();
  await button('Local Data').click();
  await button('Try again').waitFor();
  await page.unroute(code);
  await button('Try again').click();
  await page.getByText('No RevenueCat data yet').waitFor();
});

test('an expired session asks to sign in again and keeps what was typed', async () => {
  const { page, call } = instance;
  await page.clock.install();
  await page.reload();
  await button('Add app').click();
  await button('Describe my app').click();
  await page.getByLabel('App name').fill('Half an idea');

  const databaseUrl = await page.evaluate(() => window.orvantaDesktop?.hostedService.databaseUrl);
  const key = sessionStorageKey({ databaseUrl: databaseUrl ?? '' });
  const session = JSON.parse((await call('authStorageGet', key)) ?? '');
  const refused = { ...session, expires_at: 1, refresh_token: 'ended elsewhere' };
  await call('authStorageSet', key, JSON.stringify(refused));
  // The auth client looks at its session every half minute.
  await page.clock.fastForward(30_000);
  await page.getByRole('dialog', { name: 'Sign in again' }).waitFor();
  await signIn(instance);
  expect(await page.getByLabel('App name').inputValue()).toBe('Half an idea');
});
