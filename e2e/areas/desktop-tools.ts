/*
 * Tries the terminal and the local chat in the running instance. The first test types into a real
 * shell and counts its processes, to see that it survives a change of screen and ends with a
 * reload. The second starts a model server, pulls a model and asks about an app whose data is
 * attached to the message.
 */
import { beforeAll, expect, test } from 'vitest';
import { workersOf } from '../harness.ts';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

beforeAll(() => button(/^Terminal/).waitFor());

const { button } = partsOf(() => running.instance.page);
const terminal = () => running.instance.page.getByRole('region', { name: 'Terminal' });
const text = (words: string | RegExp) => running.instance.page.getByText(words).first();
/**
 * Counts processes and not what the page shows, so a shell left behind would be noticed.
 */
const shells = () => workersOf(running.instance, 'sh').length;

test('a shell outlives a look at the settings, and ends with its page', async () => {
  const { page } = running.instance;
  await button(/^Terminal/).click();
  await expect.poll(shells).toBe(1);
  // Keys go to whatever has the focus, so typing earlier would be lost.
  await terminal().locator('textarea:focus').waitFor();
  // The typed line holds `$((40+2))`; "at /:42" can only come from a shell that has worked it out.
  await page.keyboard.type('cd /; echo at $PWD:$((40+2))\n');
  await terminal().getByText('at /:42').waitFor();
  await button('Settings').click();
  await page.getByRole('searchbox', { name: 'Search settings' }).waitFor();
  await terminal().click();
  // There is no second `cd`, so the "/" shows that it is the same shell and not a new one.
  await page.keyboard.type('echo still at $PWD:$((40+3))\n');
  await terminal().getByText('still at /:43').waitFor();
  await button('Back').click();

  await page.reload();
  await expect.poll(shells).toBe(0);
});

test('from no model server to an answer about an app', async () => {
  const { page, problems } = running.instance;
  await button('Local Chat').click();
  await button('Start Ollama').click();
  await button(/^Pull qwen3/).click();
  // The model box serves as the sign that the pull is done.
  await page.getByRole('combobox', { name: 'Model' }).waitFor();
  await button('Close terminal panel').click();

  const box = page.getByRole('textbox', { name: 'Message' });
  // Typed key by key, so the page can offer apps after the "@". The first Enter takes the offered
  // app, the later one sends the message.
  await box.pressSequentially('@tidewatch');
  await box.press('Enter');
  await button('Detach local data').waitFor();
  await box.pressSequentially('Read me the App Store ID, please');
  await box.press('Enter');
  const [app] = running.company.apps;
  await text(new RegExp(`stands at ${app?.appleId}`)).waitFor();
  await button('Reasoning').click();
  await text('I look through what I was given.').waitFor();
  await page.getByRole('list', { name: 'Chats' }).getByText('Read me the App Store ID').waitFor();
  expect(problems).toEqual([]);
});
