/*
 * Runs two local syncs to success, then asks the chat about installs, reviews and revenue, and
 * looks for answers that carry the same figures as `call` returns. The syncs come first because
 * both sides of each comparison need data. Expected texts are formatted here as the chat should
 * write them, so a change of number or date format breaks the match.
 */
import { expect, test } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;

const { button, main } = partsOf(() => running.instance.page);

/**
 * Resolves at the first match in the main part, since the words may stand there more than once and
 * a strict locator would then throw.
 */
async function ask(question: string, answer: string | RegExp) {
  await running.instance.page.getByLabel('Question').fill(question);
  await running.instance.page.keyboard.press('Enter');
  await main().getByText(answer).first().waitFor();
}

test('the co-founder answers with the figures of the screens', async () => {
  const { call } = running.instance;
  // The entries are awaited in turn, so the second sync is asked for once the first call has
  // answered. An answer gives just a run, not its end, hence the ids for polling.
  const started = [
    await call('runLocalSync', { provider: 'google_play', capability: 'reports' }),
    await call('runLocalSync', { provider: 'revenuecat', capability: 'revenue' }),
  ].map(({ run }) => run.id);
  const states = async () => {
    const { syncRuns } = await call('getDesktopOverview');
    // Until both runs are listed and done, the array is shorter or holds other states, and the
    // poll goes on.
    return syncRuns.filter(({ id }) => started.includes(id)).map(({ status }) => status);
  };
  await expect.poll(states).toEqual(['success', 'success']);
  await button('Launchmate').click();
  await main().getByRole('button', { name: 'Chat' }).click();

  const packageName = company.apps[0]?.packageName ?? '';
  // Seven dates with both ends counted, from seven days ago up to yesterday; today is left out.
  const window = { from: isoDaysAgo(7), to: isoDaysAgo(1) };
  const { installs } = await call('getGooglePlayAnalytics', { packageName, days: 7 });
  expect(installs?.days).toBe(7);
  await ask('How many Android installs last week?', installs?.value?.toLocaleString('en') ?? '');

  const { reviews } = await call('getOwnedReviews', { platform: 'google', appId: packageName });
  // `find` takes the first one-star review in the order of the reply, so that order has to be
  // newest first.
  const worst = reviews.find(({ rating }) => rating === 1);
  await ask(
    'Show me the newest one-star reviews',
    `1 of 5 stars on ${worst?.createdAt?.slice(0, 10)}`,
  );

  // Without a project the reply serves for the list of projects; each one's figure is then fetched
  // by its id.
  const { projects } = await call('getRevenueCatRevenue', { ...window, projectId: null });
  await ask("What's my MRR?", 'as RevenueCat has it');
  for (const { projectId, projectName } of projects) {
    const { overviewMetrics } = await call('getRevenueCatRevenue', { ...window, projectId });
    const mrr = overviewMetrics.find(({ metricId }) => metricId === 'mrr')?.value ?? 0;
    // 1234.5 becomes "$1,234.50"; a project without the metric is expected as "$0.00".
    const inDollars = mrr.toLocaleString('en', { style: 'currency', currency: 'USD' });
    await main().getByText(`${projectName}: ${inDollars}`).waitFor();
  }
  expect(running.instance.problems).toEqual([]);
});
