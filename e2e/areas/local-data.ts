import { beforeAll, expect, test } from 'vitest';
import { addDays } from '#common/days.ts';
import { storeDay } from '../../demo/company.ts';
import { lastInstallsDay, playTotals } from '../../demo/google-play-reports.ts';
import { CHARTS } from '../../demo/revenuecat-figures.ts';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;
const [tidewatch, orchard] = company.apps;
if (!tidewatch || !orchard) throw new Error('The company has too few apps.');

beforeAll(() => button('Local Data').click());

const { button, main } = partsOf(() => running.instance.page);
/** A control of the page's header. */
const control = (name: string) => button(name, running.instance.page.getByRole('banner'));

/** The sum over the newest days, as a tile writes it. */
function summed(
  days: number,
  valueOn: (day: string) => number,
  known: readonly string[] = company.days,
): string {
  const sum = known.slice(-days).reduce((total, day) => total + valueOn(day), 0);
  return sum.toLocaleString('en-US', { notation: 'compact', maximumFractionDigits: 1 });
}

/** Waits until the tile shows the figure. */
const tile = (label: string, figure: string) =>
  main().locator('.ui-stat', { hasText: label }).filter({ hasText: figure }).first().waitFor();

async function choose(picker: string, choice: string) {
  await control(picker).click();
  await running.instance.page.getByRole('option', { name: choice }).click();
}

test('RevenueCat: an empty store fills at a press, for every project and range', async () => {
  await main().getByText('No RevenueCat data yet').waitFor();
  await main().getByRole('button', { name: 'Sync' }).click();
  const revenue = (days: number, apps = company.apps) =>
    summed(
      days,
      (day) =>
        apps.reduce((sum, app) => sum + (CHARTS.revenue?.valueOn(company, app, day) ?? 0), 0),
      company.days,
    );
  await tile('Revenue', `$${revenue(28)}`);
  await choose('RevenueCat project', orchard.name);
  await tile('Revenue', `$${revenue(28, [orchard])}`);
  await running.instance.page.getByRole('radio', { name: '7D' }).click();
  await tile('Revenue', `$${revenue(7, [orchard])}`);
});

test('a sync that ends redraws the figures in place; one that fails says why and leaves them', async () => {
  await main().evaluate((element) => {
    const placeholders: string[] = [];
    Object.assign(window, { placeholders });
    new MutationObserver(() => {
      const shown = element.querySelector('.ui-skeleton, .ui-loading, .ui-state');
      if (shown) placeholders.push(shown.outerHTML);
    }).observe(element, { childList: true, subtree: true });
  });
  const before = await main().locator('.ui-stat').allInnerTexts();
  running.outside.revenueCat.fail({ delayMs: 60_000 });
  await control('Sync').click();
  await button('Stop').waitFor();
  running.outside.revenueCat.recover();
  await button('Stop').waitFor({ state: 'detached' });

  running.outside.revenueCat.fail({ on: '/projects', status: 503, times: 100 });
  await control('Sync').click();
  await main().getByText('could not be synced').waitFor();
  running.outside.revenueCat.recover();
  expect(await main().locator('.ui-stat').allInnerTexts()).toEqual(before);
  expect(await running.instance.page.evaluate(() => Reflect.get(window, 'placeholders'))).toEqual(
    [],
  );
});

test('both stores: each shows its own builds, and says which days it lacks', async () => {
  await button(/^ASC Store Analytics/).click();
  const lacking = `reportDate%5D=${addDays(company.lastDay, -3)}`;
  running.outside.appStoreConnect.fail({ on: lacking, status: 500, times: 100 });
  await main().getByRole('button', { name: 'Sync' }).click();
  await main()
    .getByText(/^Downloads and proceeds.+ could not be read/)
    .waitFor();
  await main()
    .getByText(/^Sales of 1 day: /)
    .waitFor();
  running.outside.appStoreConnect.recover();
  await control('Sync').click();
  await main().getByText('could not be read').waitFor({ state: 'detached' });
  const downloads = (app = tidewatch) =>
    summed(28, (day) =>
      company.countries.reduce((sum, country) => sum + storeDay(app, country, day).downloads, 0),
    );
  await tile('Downloads', downloads());
  await choose(tidewatch.name, orchard.name);
  await tile('Downloads', downloads(orchard));

  await main().evaluate((element) => element.scrollTo(0, 500));
  await button(/^Google Play/).click();
  await expect.poll(() => main().evaluate((element) => element.scrollTop)).toBe(0);
  await main().getByRole('button', { name: 'Sync' }).click();
  await tile(
    'Device installs',
    summed(
      28,
      (day) => playTotals(company, tidewatch, day).installs,
      company.days.filter((day) => day <= lastInstallsDay(company)),
    ),
  );
  await tile('Crash rate', '—');
  expect(running.instance.problems).toEqual([]);
});
