import { expect, test } from 'vitest';
import { type Review, reviewsOf } from '../../demo/company.ts';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;
const [tidewatch] = company.apps;
if (!tidewatch) throw new Error('The company has no app.');

const { button, main } = partsOf(() => running.instance.page);
const reviews = () => main().getByRole('article');

test("reviews come with the owner's key alone, and a refused key says why", async () => {
  running.outside.appStoreConnect.fail({ on: 'customerReviews', status: 401, times: 30 });
  await button('Reviews').click();
  await main().getByText('Your reviews did not load').waitFor();
  await main()
    .getByText(/Apple did not accept your App Store Connect API key/)
    .waitFor();
  running.outside.appStoreConnect.recover();
  await button('Try again').click();
  await reviews().first().waitFor();
  const ofApps = company.apps.map((app) => reviewsOf(company, app, 'apple'));
  // As far back as those of every app are known.
  const ends = ofApps.map((all) => Date.parse(all[49]?.writtenAt ?? ''));
  const isKnown = ({ writtenAt }: Review) => Date.parse(writtenAt) >= Math.max(...ends);
  const newest = ofApps.flatMap((all) => all.slice(0, 50).filter(isKnown));
  // Only those in sight are drawn, and the keyboard reaches them all.
  const places = main().getByRole('list', { name: 'Reviews' }).getByRole('listitem');
  expect(await places.first().getAttribute('aria-setsize')).toBe(String(newest.length));
  expect(await reviews().count()).toBeLessThan(30);
  await button('Reply').first().focus();
  const last = main().locator(`[aria-posinset="${newest.length}"]`);
  // Heights are guessed until they are drawn, so the end may move on.
  await expect
    .poll(async () => {
      await running.instance.page.keyboard.press('End');
      return last.count();
    })
    .toBe(1);
  await expect.poll(() => main().locator('[aria-posinset] :focus').count()).toBe(1);

  await button('Older reviews').click();
  const count = () => places.first().getAttribute('aria-setsize').then(Number);
  await expect.poll(count).toBeGreaterThan(2 * newest.length - 50);
});

test('an answer stands in the store', async () => {
  await button('All apps').click();
  await running.instance.page.getByRole('option', { name: tidewatch.name }).click();
  await main().getByRole('button', { name: 'Reply', exact: true }).first().click();
  await running.instance.page.keyboard.type('Thank you. It is mended in 2.2.');
  await button('Send reply').click();
  await reviews().filter({ hasText: 'It is mended in 2.2.' }).getByText('Replied').waitFor();
  const stored = await running.instance.call('getOwnedReviews', {
    platform: 'apple',
    appId: tidewatch.appleId,
    mode: 'local',
  });
  expect(stored.reviews.map(({ replyText }) => replyText)).toContain(
    'Thank you. It is mended in 2.2.',
  );

  await running.instance.page
    .getByRole('group', { name: 'Store' })
    .getByText('Google Play')
    .click();
  await running.instance.page.getByText(/from live API \(last 7 days\)/).waitFor();
  await main().getByRole('button', { name: 'Edit reply' }).first().click();
  await running.instance.page.getByRole('textbox', { name: 'Your reply' }).fill('x'.repeat(351));
  expect(await button('Update reply').isDisabled()).toBe(true);
  await running.instance.page.getByRole('textbox', { name: 'Your reply' }).fill('Thanks again');
  await button('Update reply').click();
  await main().getByText('Thanks again').waitFor();
  expect(running.instance.problems).toEqual([]);
});
