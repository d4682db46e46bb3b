import { expect, test } from 'vitest';
import { ModelFailure } from '../../demo/models/conversation.ts';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { company } = running;
const [app] = company.apps;
if (!app) throw new Error('The company has no app.');

const { button, main, section } = partsOf(() => running.instance.page);

const written = {
  schemaVersion: 1,
  metricPath: 'asc.downloads',
  observation: 'Downloads fell by a fifth from the third day on.',
  candidateCauses: [
    {
      summary: 'The new subtitle no longer names the tides.',
      evidenceFor: ['The subtitle changed on the day of the drop.'],
      evidenceAgainst: ['Page views held steady.'],
      likelihood: 'very_likely',
    },
  ],
  topPick: {
    summary: 'The new subtitle no longer names the tides.',
    confidence: 0.857,
    nextStep: 'Compare the ranks of "tide times" before and after.',
    openHypothesisId: null,
  },
};

test('asked behind a briefing an analysis says that it waits, then opens its report', async () => {
  const { page } = running.instance;
  await button('Launchmate').click();
  await section('Settings');
  await page.getByRole('tab', { name: 'Models' }).click();
  await page.getByLabel('DeepSeek API key', { exact: true }).fill(running.outside.models.apiKey);
  await button('Save').click();
  await main()
    .getByText(/^Saved$/)
    .waitFor();
  // The briefing isn't written before the page has said that the analysis waits for it.
  const isWaiting = Promise.withResolvers<void>();
  running.outside.models.rules.push(async ({ schema }) => {
    if (JSON.stringify(schema ?? '').includes('candidateCauses')) {
      return { text: JSON.stringify(written) };
    }
    await isWaiting.promise;
    return undefined;
  });

  await section('Overview');
  await button('Run analysis').first().click();
  await page.getByRole('option', { name: app.name }).click();
  await section('Why');
  await page.getByRole('combobox', { name: 'Metric' }).click();
  await page.getByRole('option', { name: 'Downloads' }).click();
  await page.getByLabel('Question').fill('Why did downloads drop?');
  await button('Run analysis').click();
  await main()
    .getByText(/^The co-founder is busy/)
    .waitFor();
  isWaiting.resolve();
  await main().getByText('Most likely (86% confidence)').waitFor();
  await running.instance.picture('why');

  // The same question within minutes has its answer already.
  await button('Run analysis').click();
  await expect.poll(() => button('Run analysis').isEnabled()).toBe(true);
  expect(await main().getByRole('list', { name: 'Analyses' }).getByRole('time').count()).toBe(1);
  expect(running.instance.problems).toEqual([]);
});

test('a refused key is named within seconds', async () => {
  running.outside.models.rules.unshift(() => {
    throw new ModelFailure(401, 'Incorrect API key provided.');
  });
  await running.instance.page.getByLabel('Question').fill('And in Japan?');
  await button('Run analysis').click();
  await main()
    .getByText(/DeepSeek.* key/)
    .waitFor({ timeout: 15_000 });
  await running.instance.picture('why-refused');
});
