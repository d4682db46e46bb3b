/*
 * Sets up one app through the wizard, then opens a report on another that isn't the owner's. In
 * the first test the keywords and competitors are waited for without any sync being pressed, since
 * setup has to start that work. The second leaves the search and comes back to find both the
 * search and the saved report listed. Its closing check on problems covers both tests.
 */
import { expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { button, main } = partsOf(() => running.instance.page);

test('a new app is set up, and its keywords and competitors come by themselves', async () => {
  await button('Launchmate').click();
  await button('Get started').click();
  const wizard = running.instance.page.getByRole('dialog', { name: 'Launchmate setup wizard' });
  await wizard.getByRole('button', { name: 'Choose another' }).click();
  await wizard.getByRole('textbox').fill('harbor tides');
  await running.instance.page.keyboard.press('Enter');
  await wizard.getByRole('button', { name: 'Choose Harbor Tides' }).click();
  await wizard.getByRole('button', { name: 'Set up my co-founder' }).click();
  // Discovery goes on in the background, so the wizard can be left now; the waits on the app's
  // tabs below allow for results that come later.
  await wizard.getByText('Discovering keywords in the background.').waitFor();
  await wizard.getByRole('button', { name: 'Go to co-founder' }).click();

  await button('Harbor Tides').click();
  await main().getByRole('tab', { name: 'ASO', exact: true }).click();
  await main().getByRole('table', { name: 'Ranked keywords' }).waitFor();
  await main().getByRole('tab', { name: 'Competitors', exact: true }).click();
  // Matches "1 event" as well as "12 events", but nothing that goes on after the word.
  await main()
    .getByText(/\d events?$/)
    .first()
    .waitFor();
});

test('a stranger’s app shows what its store tells, and is found again', async () => {
  await button('App Intelligence').click();
  await running.instance.page.getByRole('searchbox').fill('swell almanac');
  await main().getByRole('button', { name: 'Open' }).first().click();
  await main().getByRole('heading', { name: 'Swell Almanac' }).waitFor();
  const downloads = main().locator('.ui-stat', { hasText: 'Downloads' });
  // The dash stands in place of a figure, as downloads aren't known for this app.
  expect(await downloads.textContent()).toContain('—');
  await button('View all ads').first().click();
  await main()
    .getByRole('radio', { name: /^Meta \d/ })
    .waitFor();
  await button('Save Report').click();
  // The button goes once the report is saved; leaving earlier could miss that.
  await button('Save Report').waitFor({ state: 'detached' });
  await button('App Intelligence').first().click();
  // Whoever comes back finds the search as it was.
  await running.instance.page.getByRole('searchbox').fill('');
  // Both counts are exact, so this needs an instance in which nothing else was searched or saved
  // before.
  await main().getByText('Recent (1)').waitFor();
  await main().getByText('Reports (1)').waitFor();
  expect(running.instance.problems).toEqual([]);
});
