import { expect, test } from 'vitest';
import { running } from '../outside.ts';
import { partsOf } from '../screen.ts';

const { button, main } = partsOf(() => running.instance.page);
const tab = (name: string) => main().getByRole('tab', { name, exact: true });

async function openAnalytics(app: string) {
  await button(app).first().click();
  await tab('Analytics').click();
}

test('a row narrows every figure, and a user has a timeline', async () => {
  await openAnalytics('Tidewatch');
  await button(/^Germany/, main()).click();
  await main().getByText('Country: Germany (DE)').waitFor();
  await expect
    .poll(() => running.outside.analytics.requests.join('\n'))
    .toContain('/funnel?range=30d&filter=country%3ADE');

  await tab('Users').click();
  await main().getByText('Country: Germany (DE)').waitFor();
  await main()
    .getByRole('row', { name: /Germany/ })
    .first()
    .click();
  await running.instance.page.getByRole('dialog').getByText('First open').waitFor();
  await running.instance.page.keyboard.press('Escape');
});

test('unusual days that cannot be read are not none', async () => {
  running.outside.analytics.fail({ on: '/anomalies', status: 404, body: '{}' });
  await tab('Overview').last().click();
  await running.instance.page.getByRole('radio', { name: '7D' }).click();
  await main().getByText("Couldn't load unusual days").waitFor();
  await button('Try again', main()).click();
  await main()
    .getByText(/^\d+ unusual days?$/)
    .waitFor();
});

test('an app that is on the server already is linked to its store page', async () => {
  await openAnalytics('Pocket Orchard');
  await main().getByRole('combobox', { name: 'Existing app on your server' }).click();
  await running.instance.page.getByRole('option', { name: 'Pocket Orchard' }).click();
  await button('Link', main()).click();
  await tab('Acquisition').click();
  await main().getByText('Spring TikTok').waitFor();
});

test('the server is forgotten, refused with a wrong token and connected again', async () => {
  const { address, adminToken } = running.outside.analytics;
  await tab('Setup').click();
  await button('Forget server', main()).click();
  await button('Forget').click();
  await main().getByText('Connect your own analytics server to see this.').waitFor();

  await main().getByLabel('Server URL').fill(address);
  await main().getByLabel('Admin token').fill('wrong');
  await button('Connect', main()).click();
  await main().getByText('The server rejected the admin token.').waitFor();
  await main().getByLabel('Admin token').fill(adminToken);
  await button('Connect', main()).click();
  await main().getByText('Install locations').waitFor();
  expect(running.instance.problems).toEqual([]);
});
