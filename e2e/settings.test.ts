import { afterAll, beforeAll, expect, test } from 'vitest';
import { type AppleAdsService, startAppleAds } from '../demo/apple-ads.ts';
import { createCompany } from '../demo/company.ts';
import { type RevenueCatService, startRevenueCat } from '../demo/revenuecat.ts';
import { type Instance, startInstance } from './harness.ts';
import { partsOf } from './screen.ts';
import { signIn } from './sign-in.ts';

const company = createCompany({ days: 40 });
let appleAds: AppleAdsService;
let revenueCat: RevenueCatService;
let instance: Instance;

beforeAll(async () => {
  appleAds = await startAppleAds(company);
  revenueCat = await startRevenueCat(company, 5);
  instance = await startInstance({
    environment: { ...appleAds.variables, ...revenueCat.variables },
  });
  await signIn(instance);
  await button('Settings').click();
});
afterAll(async () => {
  await instance?.stop();
  await Promise.all([appleAds, revenueCat].map((service) => service?.close()));
});

const { button } = partsOf(() => instance.page);
const section = (name: string) =>
  button(name, instance.page.getByRole('navigation', { name: 'Sections' })).click();
const text = (words: string | RegExp) => instance.page.getByText(words).first();

test('a key is checked, shown as a preview only, and kept when the rest changes', async () => {
  const { page } = instance;
  const { clientId, keyId, privateKey } = appleAds.credentials;
  await section('Connections');
  await button(/^Apple Search Ads/).click();
  await page.getByLabel('Client ID').fill(clientId);
  await page.getByLabel('Key ID').fill(keyId);
  await button('Save').click();
  await text('Client ID, Key ID, and private key are required.').waitFor();

  await page.getByLabel('Private key').fill(privateKey);
  await button('Save').click();
  await text('Saved on this computer.').waitFor();
  await expect.poll(() => page.getByLabel('Private key').inputValue()).toBe('');
  await expect.poll(() => page.getByLabel('Org ID').inputValue()).toBe(appleAds.accounts[0]?.id);
  await button('Save').click();
  await text('Nothing has changed.').waitFor();
  const [, keyLine = ''] = privateKey.split('\n');
  expect(await page.content()).not.toContain(keyLine);
});

test('from a RevenueCat key to its data: refused, added, synced, seen', async () => {
  const { page } = instance;
  const [project] = revenueCat.projects;
  await button(/^RevenueCat/).click();
  const field = page.getByLabel('RevenueCat secret key');
  await field.fill('sk_unknown');
  await field.press('Enter');
  await text('Invalid API key.').waitFor();
  await field.fill(project?.secretKey ?? '');
  await button('Add key').click();
  await text(project?.name ?? '').waitFor();

  await section('Sync');
  await page.getByRole('tab', { name: 'RevenueCat' }).click();
  revenueCat.fail({ on: '/charts/', delayMs: 60_000 });
  await page.getByRole('tabpanel').getByRole('button', { name: 'Sync' }).click();
  await button('Stop').waitFor();
  expect(await button('Syncing…').isDisabled()).toBe(true);
  revenueCat.recover();
  await page.getByRole('status').getByText('Synced RevenueCat (1 project').waitFor();
  await page.getByRole('tab', { name: 'App Store Connect' }).click();
  const unconnected = { provider: 'app_store_connect', capability: 'analytics' };
  expect((await instance.call('runLocalSync', unconnected)).run.message).toBe(
    "Save this provider's local credentials before running sync.",
  );
  await button('Connect App Store Connect').click();
  await page.getByLabel('Issuer ID').waitFor();

  await section('Storage');
  await text('Revenue by keyword').waitFor();
  await section('Connections');
  await button(/^RevenueCat/).click();
  await button('Remove key').click();
  await button('Remove key', page.getByRole('alertdialog')).click();
  await text('No RevenueCat keys yet').waitFor();
  await button('RevenueCat Not connected').waitFor();
});

test('a new pairing code replaces the old one', async () => {
  const { page } = instance;
  await page.getByPlaceholder('Search settings…').fill(' PAIR ');
  expect(await page.getByRole('navigation', { name: 'Sections' }).innerText()).not.toMatch(/Sync/);
  await section('Pairing');
  const code = text(/^[A-Z0-9]{4}-[A-Z0-9]{4}$/);
  const before = await code.innerText();
  await button('New pairing code').click();
  await expect.poll(() => code.innerText()).not.toBe(before);
  const shown = await code.innerText();
  const address = await text(/^http:\/\/127\.0\.0\.1:/).innerText();
  await fetch(`${address}/v1/pair`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ code: shown }),
  });
  await text('This connector is paired').waitFor();
  await expect.poll(() => code.innerText()).not.toBe(shown);
  await page.keyboard.press('Escape');
});

test('with a hosted service its owner chooses where data come from, and the choice holds', async () => {
  const { page } = instance;
  await button('Settings').click();
  await button('General').waitFor();
  expect(await button('Routing').count()).toBe(0);

  await page.addInitScript(() => {
    const { freeze } = Object;
    Object.freeze = (value: { hostedService?: object }) =>
      freeze(
        value.hostedService
          ? { ...value, hostedService: { ...value.hostedService, isLocal: false } }
          : value,
      );
  });
  const choice = page.getByRole('radio', { name: 'Cloud' }).first();
  for (const isChosen of [false, true]) {
    // It comes back to the settings.
    await page.reload();
    await section('Routing');
    await expect.poll(() => choice.getAttribute('aria-checked')).toBe(String(isChosen));
    await choice.click();
    await expect.poll(() => choice.getAttribute('aria-checked')).toBe('true');
  }
});
