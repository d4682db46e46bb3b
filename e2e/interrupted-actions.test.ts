import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createCompany } from '../demo/company.ts';
import { type OutsideServices, startOutsideServices } from '../demo/outside-services.ts';
import { filesWith, type Instance, startInstance } from './harness.ts';
import { partsOf } from './screen.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'orvanta-actions-'));
let outside: OutsideServices;
let instance: Instance;

beforeAll(async () => {
  outside = await startOutsideServices({ company: createCompany({ days: 20 }) });
  instance = await startInstance({ folder, outside });
  await button('Launchmate').click();
});
afterAll(async () => {
  await instance?.stop();
  await outside?.close();
  rmSync(folder, { recursive: true, force: true });
});

const { button, main, section } = partsOf(() => instance.page);

async function connect(name: string, entries: Record<string, string>) {
  await section('Integrations');
  await button(new RegExp(`^${name}`)).click();
  for (const [label, value] of Object.entries(entries)) {
    await instance.page.getByLabel(label).fill(value);
  }
  await button(`Connect ${name}`).click();
  await button('Disconnect').waitFor();
}

test('an action that was approved just before the end is done once, and is known to be done', async () => {
  const { linear, cursor, notion } = outside;
  await connect('Linear', { 'API key': linear.apiKey, Team: 'ENG' });
  await connect('Cursor', { 'API key': cursor.apiKey });
  await connect('Notion', { 'Integration secret': notion.token });
  await section('Chat');
  await instance.page.getByLabel('Question').fill('Create an issue in Linear to fix the widget');
  await instance.page.keyboard.press('Enter');
  await button('Approve').waitFor();

  const asked = linear.requests.length;
  linear.fail({ delayMs: 700, times: 5 });
  await button('Approve').click();
  await expect.poll(() => linear.requests.length).toBeGreaterThan(asked);
  await instance.stop();
  linear.recover();

  const keys = [linear.apiKey, cursor.apiKey, notion.token];
  expect(filesWith(folder, keys)).toEqual([]);

  instance = await startInstance({ folder, environment: outside.variables });
  await button('Launchmate').click();
  await section('Actions');
  await main()
    .getByRole('region', { name: 'Applied' })
    .getByRole('button', { name: 'Fix the widget' })
    .waitFor();
  expect(linear.issues.filter(({ title }) => title === 'Fix the widget')).toHaveLength(1);
});
