import { beforeAll, expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

beforeAll(() => button('Launchmate').click());

const { button, main, section } = partsOf(() => running.instance.page);
const field = (label: string) => running.instance.page.getByLabel(label, { exact: true });

async function openBusiness() {
  await section('Settings');
  await running.instance.page.getByRole('tab', { name: 'Business' }).click();
}

test('the chat holds to what the owner has ruled out', async () => {
  await openBusiness();
  await field('Constraints').fill('Never localize to Japan');
  await field('Mission').fill('Half a thought');
  const rules = main()
    .locator('form')
    .filter({ has: field('Constraints') });
  await button('Save', rules).click();
  await rules.getByText('Saved').waitFor();

  await section('Chat');
  await field('Question').fill('Write the store texts in Japanese');
  await running.instance.page.keyboard.press('Enter');
  await main().getByText('your rules say "Never localize to Japan"').waitFor();

  // What wasn't saved is still there, and went nowhere.
  await openBusiness();
  await expect.poll(() => field('Mission').inputValue()).toBe('Half a thought');
  await running.instance.page.reload();
  await button('Launchmate').first().click();
  await openBusiness();
  await expect.poll(() => field('Constraints').inputValue()).toBe('Never localize to Japan');
  expect(await field('Mission').inputValue()).toBe('');
  expect(running.instance.problems).toEqual([]);
});

test('what the chat writes into a document and what the owner adds are both there', async () => {
  await section('Settings');
  await running.instance.page.getByRole('tab', { name: 'General' }).click();
  await button(/^Do what I say/).click();
  await button('Save').click();
  await main().getByText('Saved').waitFor();

  await section('Library');
  await button('New document').click();
  await field('Name').fill('Surf season');
  await running.instance.page.keyboard.press('Enter');
  const text = field('Document body');
  await text.click();
  await running.instance.page.keyboard.type('Begins in December');
  await main().getByText('Saved').waitFor();

  await section('Chat');
  await field('Question').fill('Write "Begins in March" into research/surf-season.md');
  await running.instance.page.keyboard.press('Enter');
  await main().getByText('content: Begins in March').waitFor();
  await button('Do it').click();
  await main().getByText('Done, exactly so.').waitFor();

  await section('Library');
  await text.getByText('Begins in March').click();
  await running.instance.page.keyboard.press('End');
  await running.instance.page.keyboard.type('!');
  // Whoever leaves at once loses nothing.
  await section('Signals');
  await section('Library');
  await text.getByText('Begins in March!').waitFor();
  await main().getByText('revision 4').waitFor();
  expect(running.instance.problems).toEqual([]);
});

test('what a text teaches stands in the vault until the text is taken back', async () => {
  await section('Vault');
  await button('Teach').click();
  await field('Text').fill('Surfers open the app at six. Yearly plans are kept twice as long.');
  await button('Read it').click();
  const { page } = running.instance;
  await page.getByText('2 facts learned').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await main().locator('canvas').first().waitFor();
  await button('Open Global').press('Enter');
  await main().getByText('2 records for all apps').waitFor();
  await field('Search the memory').fill('plans for a year');
  await main().getByText('1 record for all apps').waitFor();
  await field('Search the memory').fill('');
  await main().getByText('2 records for all apps').waitFor();

  await button('Teach').click();
  await button('Remove').click();
  await button('Remove', page.getByRole('alertdialog')).click();
  await page.getByText('What it has read').waitFor({ state: 'detached' });
  await page.keyboard.press('Escape');
  await main().getByText('2 records for all apps').waitFor({ state: 'detached' });
  expect(running.instance.problems).toEqual([]);
});
