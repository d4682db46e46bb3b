import { beforeAll, expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

beforeAll(() => button('Launchmate').click());

const { button, main, section } = partsOf(() => running.instance.page);
const column = (name: string) => main().getByRole('region', { name });
const alarmIn = (name: string) =>
  column(name).getByRole('listitem').filter({ hasText: 'Fix the alarm' });
const filed = () => running.outside.linear.issues.map(({ title }) => title);

async function propose(question: string, title: string) {
  await section('Chat');
  await running.instance.page.getByLabel('Question').fill(question);
  await running.instance.page.keyboard.press('Enter');
  const proposals = main().getByRole('list', { name: 'Proposed actions' });
  await proposals.getByText(title).first().waitFor();
}

/** In the middle of what it is called by. */
async function drag(title: string, ...columns: string[]) {
  const { mouse } = running.instance.page;
  const middleOf = async (name: string) => {
    const { x = 0, width = 0 } = (await column(name).boundingBox()) ?? {};
    return x + width / 2;
  };
  const card = main().getByRole('button', { name: title });
  // Waits until the card stands still.
  await card.hover({ position: { x: 9, y: 9 } });
  await mouse.down();
  const { y = 0 } = (await card.boundingBox()) ?? {};
  for (const name of columns) {
    await mouse.move(await middleOf(name), y + 50, { steps: 10 });
    await column(name).getByRole('button', { name: title }).waitFor();
  }
  await mouse.up();
}

test('with a pasted key an approved issue is filed, and the log has its number', async () => {
  await section('Integrations');
  await button(/^Linear/).click();
  await running.instance.page.getByLabel('API key').fill(running.outside.linear.apiKey);
  await running.instance.page.getByLabel('Team').fill('ENG');
  await button('Connect Linear').click();
  await button('Disconnect').waitFor();
  expect(await main().innerHTML()).not.toContain(running.outside.linear.apiKey);

  const before = filed().length;
  await propose('Create an issue in Linear to fix the widget', 'Fix the widget');
  await button('Approve').click();
  await main().getByText('Done').waitFor();
  expect(filed().slice(before)).toEqual(['Fix the widget']);
  const { identifier } = running.outside.linear.issues.at(-1) ?? {};
  await section('Decisions');
  await main().getByText(`ref ${identifier}`).waitFor();
});

test('several proposals are approved at a stroke', async () => {
  const before = filed().length;
  await propose('Create an issue in Linear to fix the clock', 'Fix the clock');
  await propose('Create an issue in Linear to fix the chart', 'Fix the chart');
  await button(/2 pending$/, running.instance.page).click();
  await column('Pending').getByLabel('Choose all that wait').click();
  await button('Approve 2').click();
  await main().getByText('2 changes carried out.').waitFor();
  expect(filed().slice(before).sort()).toEqual(['Fix the chart', 'Fix the clock']);
});

test('a card dragged over Approved and dropped on Declined is not carried out', async () => {
  const before = filed();
  await propose('Create an issue in Linear to fix the alarm', 'Fix the alarm');
  await button(/1 pending$/, running.instance.page).click();
  await drag('Fix the alarm', 'Approved', 'Declined');
  await alarmIn('Declined').getByRole('button', { name: 'Restore' }).click();
  // Until that is done the card can't be dragged.
  await column('Pending').getByRole('button', { name: 'Approve' }).click({ trial: true });
  expect(filed()).toEqual(before);
});

test('a revoked key keeps the action, and a new one lets it be tried again', async () => {
  const newKey = running.outside.linear.revoke();
  await drag('Fix the alarm', 'Approved');
  const retry = alarmIn('Approved').getByRole('button', { name: 'Retry' });
  await retry.waitFor();
  await section('Integrations');
  await main().getByText('Connections need attention (1)').waitFor();
  await button('Reconnect').click();
  await button('Reconnect').click();
  await running.instance.page.getByLabel('API key').fill(newKey);
  await button('Connect Linear').click();
  await button('Disconnect').waitFor();
  await section('Integrations');
  await column('Connected').getByText('Linear').waitFor();
  await main()
    .getByText(/^Connections need/)
    .waitFor({ state: 'detached' });

  await section('Actions');
  await retry.click();
  await column('Applied').getByRole('button', { name: 'Fix the alarm' }).waitFor();
  expect(filed().filter((title) => title === 'Fix the alarm')).toHaveLength(1);
  expect(running.instance.problems).toEqual([]);
});

test('an issue for GitHub is opened in the repository that the owner picked for the app', async () => {
  const { page } = running.instance;
  await section('Integrations');
  await button(/^GitHub/).click();
  await page.getByLabel('Access token').fill(running.outside.github.token);
  await button('Connect GitHub').click();
  await main().getByText('3 repositories available').waitFor();
  await button('Add mapping').click();
  await button(/^Repository/).click();
  await page.getByPlaceholder('Search repositories…').fill('tidewatch');
  await page.keyboard.press('Enter');
  await button('Save').click();
  await main().getByRole('listitem').getByText('lanternrow/tidewatch').waitFor();

  await propose('Create an issue on GitHub to fix the calendar', 'Fix the calendar');
  await button('Approve').click();
  const [tidewatch] = running.outside.github.repositories;
  // Earlier proposals of the chat say "Done" already.
  await expect.poll(() => tidewatch?.issues.at(-1)?.title).toBe('Fix the calendar');
});

test('without a version to come a text is kept, and its owner reads how it gets into the store', async () => {
  await propose('Set What\'s New to "A quieter alarm"', "Update What's New");
  await button('Approve').click();
  await main()
    .getByText(/^Saved as a draft .+ open the app's Localizations, choose en-US/)
    .waitFor();
  const { page } = running.instance;
  await button('Tidewatch', page.getByRole('region', { name: 'My apps' })).click();
  await page.getByRole('tab', { name: 'Localizations' }).click();
  await main().getByText('English (U.S.)').first().click();
  await button('Send to App Store Connect…').click();
  await button('Send').click();
  await page.getByText('They go live with version 2.1.1').waitFor();
  const texts = running.outside.appStoreConnect.resources.all('appStoreVersionLocalizations');
  expect(texts.map(({ attributes }) => attributes.whatsNew)).toContain('A quieter alarm');
  await button('Close', page).click();
  await button('Launchmate').click();
});

test('an approved subtitle goes into the next version, and the owner reads which one', async () => {
  await propose('Change the subtitle to "Tides, surf and wind"', 'Update subtitle');
  await button('Approve').click();
  await main().getByText('in the App Store once version 2.1.1 is released').waitFor();
  const texts = running.outside.appStoreConnect.resources.all('appInfoLocalizations');
  const subtitles = texts.map(({ attributes }) => attributes.subtitle);
  expect(subtitles).toContain('Tides, surf and wind');
});
