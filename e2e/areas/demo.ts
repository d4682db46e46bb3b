/*
 * Checks the state in which the demo starts, before anything is pressed: the apps are listed, the
 * expected providers connected and no problems gathered.
 */
import { expect, test } from 'vitest';
import { running } from '../outside.ts';

const { company } = running;

test('the demo starts with its owner signed in, the apps listed and every key saved', async () => {
  const { page, call } = running.instance;
  for (const app of company.apps) await page.getByRole('row', { name: app.name }).waitFor();
  const { connections } = await call('getDesktopOverview');
  const connected = connections.filter(({ status }) => status === 'connected');
  // Sorted, so the order of the reply doesn't matter. Equality also rules out any further
  // connected provider.
  expect(connected.map(({ provider }) => provider).sort()).toEqual([
    'app_store_connect',
    'apple_search_ads',
    'dataforseo',
    'elevenlabs',
    'fal',
    'google_play',
    'revenuecat',
    'superwall',
  ]);
  expect(running.instance.problems).toEqual([]);
});
