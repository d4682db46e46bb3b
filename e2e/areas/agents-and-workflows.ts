import { beforeAll, expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;

beforeAll(() => button('Launchmate').click());

const { button, main, section } = partsOf(() => running.instance.page);

test('without a hosted service workflows run here, and say why they are not deployed', async () => {
  const { page } = running.instance;
  await section('Workflows');
  const log = main().getByRole('region', { name: 'Run log' });
  await button('Run').click();
  for (const { name } of company.apps) await log.getByText(`"${name}"`).first().waitFor();

  await page.getByRole('tab', { name: 'Chat' }).click();
  await button('Run an ASO audit on my app').click();
  await page.keyboard.press('Control+Enter');
  await log
    .getByText(/No store has an app "orvanta"/)
    .first()
    .waitFor();
  await page.getByLabel('Tool', { exact: true }).fill('search');
  await page.getByRole('option', { name: /^search_apps/ }).click();
  await page.getByLabel('Arguments').fill('{"q": 7}');
  await button('Run').click();
  await log
    .getByText(/search_apps can't use these arguments/)
    .first()
    .waitFor();

  await button('Deploy').click();
  await page.getByText(/^Production runs need the cloud co-founder/).waitFor();
  expect(await page.getByRole('dialog').getByRole('button', { name: 'Deploy' }).isDisabled()).toBe(
    true,
  );
  await page.keyboard.press('Escape');
  // The browser tells of refused requests itself.
  expect(running.instance.problems).toEqual([]);
});

test('an agent is installed, told what to do, asked, and switched off', async () => {
  const { page } = running.instance;
  await section('Agents');
  const card = main().getByRole('listitem').filter({ hasText: 'ASO Agent' });
  await button('Install', card).click();
  await page.getByLabel('Instructions').fill('Look after the German listing first.');
  await button('Save').click();
  await expect.poll(() => button('Save').isDisabled()).toBe(true);
  await page.getByRole('switch', { name: 'Enabled' }).click();
  await main().getByText('Switched off').waitFor();
  // What it prefers is no reason to switch it on again.
  await page.getByRole('checkbox', { name: 'Slack' }).click();
  await main().getByText('Preferred', { exact: true }).waitFor();
  await main().getByText('Switched off').waitFor();

  await page.getByLabel('Question').fill("What's pending in my action queue?");
  await page.keyboard.press('Enter');
  await main().getByRole('list', { name: 'Conversation' }).locator('time').waitFor();

  await section('Settings');
  const specialist = main().getByRole('listitem').filter({ hasText: 'ASO Agent' });
  await button('Install', specialist).click();
  await button('Save').click();
  await main().getByText('Saved', { exact: true }).waitFor();
  await section('Agents');
  await button('Open studio', card).click();
  await expect.poll(() => page.getByLabel('Instructions').inputValue()).toMatch(/^Look after/);
  expect(running.instance.problems).toEqual([]);
});

test('one approval brings an app’s store page into a new language', async () => {
  const { page } = running.instance;
  await section('Missions');
  await main().getByText('No missions yet').waitFor();
  await page.getByLabel('New languages').fill('de-DE');
  await button('Propose a mission').click();
  await button('Approve & run').click();
  await main()
    .getByText(/^Sent 1 locale\(s\) to App Store Connect: de-DE/)
    .waitFor();
  const texts = running.outside.appStoreConnect.resources.all('appInfoLocalizations');
  expect(texts.some(({ attributes }) => attributes.locale === 'de-DE')).toBe(true);
  expect(running.instance.problems).toEqual([]);
});
