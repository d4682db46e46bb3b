/*
 * Saves a model key, installs three agents and asks for an analysis of the first app, then checks
 * the finished briefing against the store's figures. The key and agents must be in place before
 * the run starts. The store's sales reports are held up on purpose, so that the page's waiting
 * message stays long enough to be seen.
 */
import { expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;
const [app] = company.apps;
if (!app) throw new Error('The company has no app.');

const { button, main, section } = partsOf(() => running.instance.page);

test('with a model key the first briefing is a click away, and has the store’s figures', async () => {
  await button('Launchmate').click();
  await button('Manual setup').click();
  await running.instance.page
    .getByLabel('DeepSeek API key', { exact: true })
    .fill(running.outside.models.apiKey);
  await button('Save').click();
  await main()
    .getByText(/^Saved$/)
    .waitFor();

  await section('Overview');
  await section('Settings');
  for (const name of ['ASO Agent', 'Ads Agent', 'Engineering Intelligence Agent']) {
    // Each agent has its own Install button, so the search is narrowed to the list item with that
    // name.
    await button('Install', main().getByRole('listitem').filter({ hasText: name })).click();
  }
  await button('Save').click();
  await main().getByText('Saved', { exact: true }).waitFor();

  await section('Overview');
  // The store answers once the page has said what it waits for.
  running.outside.appStoreConnect.fail({ on: 'salesReports', delayMs: 60_000 });
  await button('Run analysis').first().click();
  await running.instance.page.getByRole('option', { name: app.name }).click();
  await main().getByText("Fetching the stores' newest figures…").waitFor();
  // Must follow the wait above: with the store answering promptly, the message could be gone
  // before it is looked for.
  running.outside.appStoreConnect.recover();
  await main().getByText(`${app.name} · On request`).first().click();

  // Asked once the briefing stands on the page, so that the sales reports it waited for have been
  // fetched.
  const { downloads } = await running.instance.call('getStoreAnalytics', {
    appId: app.appleId,
    days: 7,
  });
  // 12345 is sought as "12,345 in 7 days". A missing value would turn into "undefined" and fail
  // the wait.
  await main()
    .getByText(`${downloads?.value?.toLocaleString('en-US')} in 7 days`)
    .waitFor();
  await main().getByText('Engineering Intelligence Agent').waitFor();
  const waiting = main().getByRole('list', { name: 'Waiting for you' });
  await button('Approve', waiting).first().waitFor();
  expect(running.instance.problems).toEqual([]);
});
