import { startInstance } from '../e2e/harness.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { createCompany, campaignsOf } from '../demo/company.ts';
import { partsOf } from '../e2e/screen.ts';
import { sleep } from './common.ts';
const company = createCompany({ days: 40 });
const outside = await startOutsideServices({ company, customersPerProject: 5 });
const i = await startInstance({ outside });
const { page } = i; page.setDefaultTimeout(15000);
const { button, main, section } = partsOf(() => page);
const log = (...a: unknown[]) => console.log(new Date().toISOString().slice(11, 19), ...a);
const step = async (name: string, run: () => Promise<unknown>) => { try { await run(); } catch (e) { log('FAILED', name, String(e).slice(0, 300)); await i.picture(`h8-ads-fail-${name.replace(/\W+/g, '-')}`); } };
const { metaAds, tiktokAds, appleAds } = outside;
await step('connect', async () => {
  await button('Ads Intelligence').click(); await main().getByRole('button', { name: 'Sync' }).click(); await sleep(8000);
  await page.getByRole('tab', { name: 'Meta Ads' }).click(); await button(/Connect Meta/, main()).click();
  const token = page.getByLabel('Access token'); await token.first().fill(metaAds.accessToken); await button('Connect Meta Ads').click(); await page.getByText('Ad accounts to work with').waitFor();
  await page.getByLabel('Lantern Row Japan').check(); await button('Save selection').click(); await sleep(1500); await button('Back').click();
});
const meta = metaAds.accounts[0]!.campaigns[0]!;
const ask = async (q: string) => { await page.getByLabel('Question').fill(q); await page.keyboard.press('Enter'); await button('Approve').last().click(); await sleep(2500); };
const chatEnd = async () => (await main().innerText()).replace(/\s+/g, ' ').slice(-600);
await step('chat', async () => { await button('Launchmate').click(); await section('Chat'); });
const first = campaignsOf(company)[1]!; const apple = () => appleAds.campaigns.find((c) => c.id === first.id)!;
await step('apple pause cut', async () => {
  appleAds.fail({ on: 'campaigns/', cut: true, times: 1 });
  await ask('Pause Tidewatch · Discovery'); await sleep(4000); log('pause, answer lost: Apple has', apple().status, '| app says', await chatEnd()); appleAds.recover(); await i.picture('h8-apple-pause-lost');
});
await step('meta budget slow', async () => {
  metaAds.fail({ on: `POST`, delayMs: 33000, times: 1 }); const b = meta.budget;
  await ask(`Set the daily budget of ${meta.name} to 900`); await sleep(36000); log('budget, slow: Meta had', b, 'has', meta.budget, '| app says', await chatEnd()); metaAds.recover();
});
await step('meta budget refused', async () => {
  metaAds.fail({ on: `POST`, status: 403, times: 1, retryAfter: null, body: '{"error":{"code":200,"message":"(#200) Ad account owner has NOT grant ads_management permission"}}' }); const b = meta.budget;
  await ask(`Set the daily budget of ${meta.name} to 500`); await sleep(4000); log('budget, refused: Meta had', b, 'has', meta.budget, '| app says', await chatEnd()); metaAds.recover();
});
await step('actions', async () => { await section('Actions'); await sleep(2500); await i.picture('h8-ads-actions'); log('actions', (await main().innerText()).replace(/\s+/g, ' ').slice(0, 1800)); });
log('problems', i.problems.slice(0, 6));
await i.stop(); await outside.close(); process.exit(0);
