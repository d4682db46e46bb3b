/*
 * Follows one task from a briefing's proposal to a pull request. GitHub is connected and the app
 * mapped to a repository, then Cursor is connected, all before the analysis that proposes the
 * task. Approval moves the card from one column to the other, and its state is then followed by
 * pressing Refresh.
 */
import { beforeAll, expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

beforeAll(() => button('Launchmate').click());

const { button, main, section } = partsOf(() => running.instance.page);

/**
 * Leaves the page on Integrations with the service connected: "Disconnect" appears only then. The
 * name goes into a pattern unescaped, so it must hold no special characters; the open end allows
 * for more words on the button.
 */
async function connect(name: string, label: string, key: string) {
  await section('Integrations');
  await button(new RegExp(`^${name}`)).click();
  await running.instance.page.getByLabel(label).fill(key);
  await button(`Connect ${name}`).click();
  await button('Disconnect').waitFor();
}

test('a task that a briefing proposes is built by Cursor, and its pull request is on the card', async () => {
  const { page } = running.instance;
  await connect('GitHub', 'Access token', running.outside.github.token);
  await main().getByText('3 repositories available').waitFor();
  await button('Add mapping').click();
  await button(/^Repository/).click();
  await page.getByPlaceholder('Search repositories…').fill('tidewatch');
  await page.keyboard.press('Enter');
  await button('Save').click();
  await main().getByRole('listitem').getByText('lanternrow/tidewatch').waitFor();
  await connect('Cursor', 'API key', running.outside.cursor.apiKey);

  await section('Overview');
  await button('Run analysis').first().click();
  await page.getByRole('option', { name: 'Tidewatch' }).click();
  await main().getByText('Tidewatch · On request').first().waitFor();

  await section('Actions');
  // Must match the proposed title, as cards are found by it. The app's name is needed too, since
  // another app's card could have the same title.
  const title = 'Let the widget follow the chosen place';
  // Other apps are briefed meanwhile.
  const card = (column: string) =>
    main()
      .getByRole('region', { name: column })
      .getByRole('listitem')
      .filter({ hasText: title })
      .filter({ hasText: 'Tidewatch' });
  await card('Pending').getByRole('button', { name: 'Approve' }).click();
  await card('Applied').getByText('cursor run').waitFor();
  // An array is matched with its length, so exactly one agent may have been started.
  expect(running.outside.cursor.agents).toMatchObject([{ repository: 'lanternrow/tidewatch' }]);
  // Two refreshes are expected to find the run still going and the third to find it done.
  for (const state of ['Running', 'Running', 'Completed']) {
    await card('Applied').getByRole('button', { name: 'Refresh' }).click();
    await card('Applied').getByText(state).waitFor();
  }
  // The number is left open, as a string matches any text that contains it.
  await card('Applied').getByText('PR: https://github.com/lanternrow/tidewatch/pull/').waitFor();
  expect(running.instance.problems).toEqual([]);
});
