/*
 * Walks through the page of one app, from its first sync to its removal, on the single page that
 * the tests share. The tests depend on their order: the first brings the figures, the last takes
 * the app away, and those between leave the page where the next can start. Expected sums are
 * computed from the demo company's own data, not read back from the app, so a wrong sum on the
 * screen can't confirm itself.
 */
import { beforeAll, expect, test } from 'vitest';
import { storeDay } from '../../demo/company.ts';
import { lastInstallsDay, playTotals } from '../../demo/google-play-reports.ts';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;
const [tidewatch, orchard] = company.apps;
// Also narrows both apps to defined values, so that the tests can use them without further checks.
if (!tidewatch || !orchard) throw new Error('The company has too few apps.');

// The hook runs after the whole module has been evaluated, so it may use `button` although that is
// declared below.
beforeAll(() => button(tidewatch.name).first().click());

const { button, main } = partsOf(() => running.instance.page);
/** The page's own: cards below have tabs too. */
const tab = (name: string) => main().getByRole('tab', { name, exact: true }).first();

/** Waits until a tile shows the sum over the newest days. */
async function tile(
  label: string,
  days: number,
  valueOn: (day: string) => number,
  known: readonly string[] = company.days,
) {
  // Takes the last entries, so `known` must run from oldest to newest. With fewer entries than
  // `days`, the sum covers what there is.
  const sum = known.slice(-days).reduce((total, day) => total + valueOn(day), 0);
  // 12345 becomes "12.3K" and 950 stays "950". The tile has to round in the same way.
  const figure = sum.toLocaleString('en-US', { notation: 'compact', maximumFractionDigits: 1 });
  // Both filters must hold for one tile, so a tile that still shows the former range is waited
  // out.
  await main().locator('.ui-stat', { hasText: label }).filter({ hasText: figure }).waitFor();
}

/**
 * Fixes the app and returns a function of the day, the shape that `tile` takes as `valueOn`. A
 * day's value is the sum over the company's countries.
 */
const downloadsOf = (app: typeof tidewatch) => (day: string) =>
  company.countries.reduce((sum, country) => sum + storeDay(app, country, day).downloads, 0);

test('an app without figures gets them at a press, in both stores and for each range', async () => {
  await main().getByRole('button', { name: 'Sync' }).click();
  // No range has been chosen yet, so this also pins 28 days as the one the page starts with.
  await tile('Downloads', 28, downloadsOf(tidewatch));
  await running.instance.page.getByRole('radio', { name: '7D' }).click();
  await tile('Downloads', 7, downloadsOf(tidewatch));
  await main().getByRole('button', { name: 'Impressions' }).click();
  await main().getByRole('img', { name: 'Impressions a day' }).waitFor();

  await button('Google Play').click();
  await main().getByRole('button', { name: 'Sync' }).click();
  // The range isn't chosen again, so 7D has to carry over from the other store. Installs are known
  // up to `lastInstallsDay`, so the seven days are counted back from there and not from the
  // company's last day. The filter compares days as text, which needs them written year first.
  await tile(
    'Installs',
    7,
    (day) => playTotals(company, tidewatch, day).installs,
    company.days.filter((day) => day <= lastInstallsDay(company)),
  );

  // Sync isn't pressed for this app: its downloads must have come already.
  await button(orchard.name).click();
  await tile('Downloads', 7, downloadsOf(orchard));
  // `count` answers at once without waiting, so it has to follow the tile, which shows that this
  // app's page is there.
  expect(await button('Google Play').count()).toBe(0);
  // The next tests expect the first app's page.
  await button(tidewatch.name).click();
});

test('charts, reviews and revenue have their place', async () => {
  await tab('Chart ranks').click();
  // Asks for a row whose name ends in a digit, so a heading row of plain words doesn't count as a
  // rank.
  await main().getByRole('row', { name: /\d$/ }).first().waitFor();
  await tab('Reviews').click();
  await main().getByRole('article').first().waitFor();
  await tab('RevenueCat').click();
  await main().getByText('No RevenueCat data yet').waitFor();
  await tab('Overview').click();
});

test('the listing follows the storefront whose reviews show', async () => {
  const { page } = running.instance;
  await tab('Reviews').click();
  await page.getByText(`Version ${tidewatch.version} · updated 13d ago`).waitFor();
  // The button carries the current storefront in its name, so `before` must be the country chosen
  // last. Typing goes to whatever the click has focused.
  const choose = async (before: string, country: string) => {
    await button(`Storefront: ${before}`).click();
    await page.keyboard.type(country);
    await page.keyboard.press('Enter');
  };
  await choose('United States', 'Germany');
  await page.getByText('Version 1.9.4 · updated 2mo ago').waitFor();
  // Going back shows that the listing follows in both directions, and leaves the storefront as it
  // was found.
  await choose('Germany', 'United States');
  await page.getByText(`Version ${tidewatch.version} · updated 13d ago`).waitFor();
});

test('a planned release keeps what was written, and is recorded once it is out', async () => {
  await tab('Releases').click();
  // Waits until the dialog has gone, so that later clicks and dialog lookups don't meet it while
  // it closes.
  const plan = async () => {
    await button('New release').click();
    await button('Create draft').click();
    await running.instance.page.getByRole('dialog').waitFor({ state: 'detached' });
  };
  const editor = running.instance.page.getByRole('dialog', { name: 'Metadata versions' });
  const subtitle = editor.getByRole('textbox', { name: 'subtitle' });
  await plan();
  // The middle of the name is left open; the start and the end tell the version and its state.
  await button(/^v1 .+ Draft$/).click();
  await subtitle.fill('Tides, surf and wind');
  await editor.getByRole('button', { name: 'Save draft' }).click();
  // This note goes once the draft is saved. Escape before that could close the editor on unsaved
  // text.
  await editor.getByText('Not saved yet').waitFor({ state: 'detached' });
  await running.instance.page.keyboard.press('Escape');
  // A second release is planned after the first was written, to see that v1 keeps its subtitle.
  await plan();
  await main().getByTitle('v1 · Draft').first().click();
  await button('Edit draft').click();
  // `inputValue` reads once and the editor may fill its fields late, hence the poll.
  await expect.poll(() => subtitle.inputValue()).toBe('Tides, surf and wind');
  await editor.getByRole('button', { name: 'Mark as released' }).click();
  // The opposite action appears once the release is recorded, so the editor isn't closed too
  // early.
  await editor.getByRole('button', { name: 'Revert to draft' }).waitFor();
  await running.instance.page.keyboard.press('Escape');
  await tab('Overview').click();
});

test('a language’s next texts go to the store, which shows the old ones until then', async () => {
  await tab('Localizations').click();
  await main().getByRole('row', { name: /en-US/ }).click();
  const editor = running.instance.page.getByRole('dialog', { name: 'Localizations' });
  await editor.getByRole('textbox', { name: 'Subtitle' }).fill('Tides for every coast');
  await editor.getByRole('button', { name: /^Send to App Store/ }).click();
  // The first press only asks; the text is sent after the confirmation in the alert dialog.
  await running.instance.page
    .getByRole('alertdialog')
    .getByRole('button', { name: 'Send' })
    .click();
  await editor.getByText(/^They go live with version .+: submit it/).waitFor();
  await editor.getByRole('button', { name: 'Close' }).click();
  // The space is optional, so the two labels may be joined or apart in the row's accessible name.
  await main()
    .getByRole('row', { name: /Live ?Next version/ })
    .waitFor();
  await tab('Overview').click();
});

test('a competitor’s ads stand there, of both networks', async () => {
  // Name and number come from the same outside data that the app is served, so the count of Apple
  // ads can be matched exactly. For Meta below, a digit is enough.
  const { name, ads } = running.outside.adRepository.largest;
  await tab('Competitors').click();
  await main().getByLabel('Find a competitor').fill(name);
  await running.instance.page.keyboard.press('Enter');
  await button('Add', main()).first().click();
  await tab('Ads').click();
  await main()
    .getByRole('radio', { name: `Apple ${ads}` })
    .click();
  await main().getByText(`${ads} ads`).waitFor();
  await main()
    .getByRole('button', { name: /Search results/ })
    .first()
    .click();
  await running.instance.page.getByRole('dialog').getByLabel('Language').waitFor();
  await running.instance.page.keyboard.press('Escape');
  await main()
    .getByRole('radio', { name: /^Meta \d/ })
    .click();
  await main()
    .getByRole('button', { name: /Active/ })
    .first()
    .waitFor();
});

test('a build, then the whole app leaves the list', async () => {
  // Works for a build and for the whole app, as both use the same menu and confirmation. The menu
  // item is looked up on the page, not within `main`.
  const remove = async (item: string) => {
    await button('App actions').click();
    await running.instance.page.getByRole('menuitem', { name: item }).click();
    await button('Remove').click();
  };
  // The build goes first: once the app is removed, its page no longer offers the actions.
  await remove('Remove Google Play build…');
  await button('Google Play').waitFor({ state: 'detached' });
  await remove('Remove app…');
  await main().getByText('Your apps').waitFor();
  // The list may follow late, so this is polled. The other app is counted afterwards, when the
  // list has settled.
  await expect.poll(() => button(tidewatch.name).count()).toBe(0);
  expect(await button(orchard.name).count()).toBe(1);
  expect(running.instance.problems).toEqual([]);
});
