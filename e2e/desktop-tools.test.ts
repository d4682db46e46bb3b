import { afterAll, beforeAll, expect, test } from 'vitest';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { type Instance, startInstance, workersOf } from './harness.ts';
import { partsOf } from './screen.ts';

let outside: OutsideServices;
let instance: Instance;

beforeAll(async () => {
  outside = await startOutsideServices();
  instance = await startInstance({ outside, environment: { SHELL: '/bin/sh' } });
  await button(/^Terminal/).waitFor();
});
afterAll(async () => {
  await instance?.stop();
  await outside?.close();
});

const { button } = partsOf(() => instance.page);
const terminal = () => instance.page.getByRole('region', { name: 'Terminal' });
const text = (words: string | RegExp) => instance.page.getByText(words).first();
const shells = () => workersOf(instance, 'sh').length;

test('a shell outlives a look at the settings, and ends with its page', async () => {
  const { page } = instance;
  await button(/^Terminal/).click();
  await expect.poll(shells).toBe(1);
  await terminal().locator('textarea:focus').waitFor();
  await page.keyboard.type('cd /; echo at $PWD:$((40+2))\n');
  await terminal().getByText('at /:42').waitFor();
  await button('Settings').click();
  await page.getByRole('searchbox', { name: 'Search settings' }).waitFor();
  await terminal().click();
  await page.keyboard.type('echo still at $PWD:$((40+3))\n');
  await terminal().getByText('still at /:43').waitFor();
  await button('Back').click();

  await page.reload();
  await expect.poll(shells).toBe(0);
});

test('from no model server to an answer about an app', async () => {
  const { page, problems } = instance;
  await button('Local Chat').click();
  await button('Start Ollama').click();
  await button(/^Pull qwen3/).click();
  await page.getByRole('combobox', { name: 'Model' }).waitFor();
  await button('Close terminal panel').click();

  const box = page.getByRole('textbox', { name: 'Message' });
  await box.pressSequentially('@tide');
  await box.press('Enter');
  await button('Detach local data').waitFor();
  await box.pressSequentially('Read me the App Store ID, please');
  await box.press('Enter');
  const [app] = outside.company.apps;
  await text(new RegExp(`stands at ${app?.appleId}`)).waitFor();
  await button('Reasoning').click();
  await text('I look through what I was given.').waitFor();
  await page.getByRole('list', { name: 'Chats' }).getByText('Read me the App Store ID').waitFor();
  expect(problems).toEqual([]);
});
