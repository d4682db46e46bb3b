import { expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { button, main } = partsOf(() => running.instance.page);

test('a set-up asks the assistants, and a gap leads to what can be done about it', async () => {
  const { page } = running.instance;
  await button('AI Visibility').click();
  await main().getByText("Where AI doesn't recommend you").waitFor();
  await button('Tidewatch').last().click();
  await page.getByRole('option', { name: 'Pocket Orchard' }).click();
  await button('Set up AI visibility').click();
  await main().getByText('Competitor leaderboard').waitFor();

  await button('How to get in').first().click();
  await button('Generate fixes').click();
  await button('Shipped — re-measure').first().click();
  await main().getByText('waiting for scan').waitFor();

  await main().getByRole('tab', { name: 'Scans' }).click();
  await main()
    .getByRole('button', { name: /Setup · \d+\/96/ })
    .waitFor();
  await button(/your app mentioned/)
    .first()
    .click();
  await page
    .getByRole('dialog', { name: 'Response details' })
    .getByText('Model response')
    .waitFor();
  expect(running.instance.problems).toEqual([]);
});
