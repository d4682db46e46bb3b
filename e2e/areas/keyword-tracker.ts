import { expect, test } from 'vitest';
import { searchListings } from '../../demo/app-store-listings.ts';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;
const [tidewatch] = company.apps;
if (!tidewatch) throw new Error('The company has no app.');

const { button, main } = partsOf(() => running.instance.page);

test('a tracked keyword shows the place that its app has in the store', async () => {
  await button('Local Keyword').click();
  await button('App', main()).click();
  await running.instance.page.getByRole('option', { name: `${tidewatch.name} iOS` }).click();
  for (const keyword of ['Tide chart', 'plant care']) {
    await main().getByRole('textbox', { name: 'Keyword' }).fill(keyword);
    await button('Track').click();
    await main().getByRole('cell', { name: keyword.toLowerCase() }).waitFor();
  }
  await button('Local Keyword 2').waitFor();
  await button('Refresh all').click();
  const order = searchListings(running.outside.appStore.listings, 'tide chart').map(({ id }) => id);
  const rank = `#${order.indexOf(tidewatch.appleId) + 1}`;
  await main().getByRole('row', { name: 'tide chart' }).getByText(rank).waitFor();
  await main().getByRole('row', { name: 'plant care' }).getByText('Not in top 200').waitFor();

  const isSearchOffered = running.instance.page.evaluate(async () => {
    const field = '[aria-label="Find a keyword or app"]';
    let isSeen = false;
    const look = () => {
      isSeen ||= document.querySelector(field) !== null;
    };
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true });
    const head = [...document.querySelectorAll('th button')].find(
      ({ textContent }) => textContent === 'Keyword',
    );
    for (let click = 0; click < 2; click += 1) {
      (head as HTMLElement).click();
      await new Promise((resolve) => setTimeout(resolve, 500));
    }
    return isSeen;
  });
  expect(await isSearchOffered).toBe(false);

  await main().getByRole('cell', { name: 'tide chart' }).click();
  await main().getByText('Refresh again to build rank history').waitFor();
  await main().getByRole('row').filter({ hasText: tidewatch.name }).getByText('You').waitFor();
  await button('Local Keyword').click();
  await main().getByRole('row', { name: 'plant care' }).getByRole('button').last().click();
  await button('Remove keyword', running.instance.page.getByRole('alertdialog')).click();
  await button('Local Keyword 1').waitFor();
  expect(running.instance.problems).toEqual([]);
});
