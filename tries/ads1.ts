import { startInstance } from '../e2e/harness.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { createCompany, campaignsOf } from '../demo/company.ts';
import { partsOf } from '../e2e/screen.ts';
import { sleep } from './common.ts';
const company = createCompany({ days: 40 });
const outside = await startOutsideServices({ company, customersPerProject: 5 });
const i = await startInstance({ outside });
const { page } = i; page.setDefaultTimeout(12000);
const { button, main, section } = partsOf(() => page);
const log = (...a: unknown[]) => console.log(new Date().toISOString().slice(11, 19), ...a);
const step = async (name: string, run: () => Promise<unknown>) => { try { await run(); } catch (e) { log('FAILED', name, String(e).slice(0, 300)); await i.picture(`h8-ads-fail-${name.replace(/\W+/g, '-')}`); } };
const { metaAds, tiktokAds, appleAds } = outside;
const rows = async () => (await main().getByRole('row').allInnerTexts()).map((t) => t.replace(/\s+/g, ' ').slice(0, 150));
await step('connect', async () => {
  await button('Ads Intelligence').click(); await main().getByRole('button', { name: 'Sync' }).click(); await sleep(8000);
  await page.getByRole('tab', { name: 'Meta Ads' }).click(); await button(/Connect Meta/, main()).click();
  const token = page.getByLabel('Access token'); await token.first().fill(metaAds.accessToken); await button('Connect Meta Ads').click(); await page.getByText('Ad accounts to work with').waitFor();
  await page.getByLabel('Lantern Row Japan').check(); await button('Save selection').click(); await sleep(1500);
  await token.fill(tiktokAds.accessToken); await page.getByLabel('Advertiser ID').fill(tiktokAds.advertiser.id); await button('Connect TikTok Ads').click(); await sleep(2500); await i.picture('h8-ads-settings'); await button('Back').click();
});
const openMeta = async () => { await button('Ads Intelligence').click(); await page.getByRole('tab', { name: 'Meta Ads' }).click(); await sleep(2500); };
const meta = metaAds.accounts[0]!.campaigns[0]!;
await step('meta states', async () => {
  meta.status = 'PAUSED'; await page.reload(); await sleep(2500); await openMeta(); await i.picture('h8-meta-campaigns'); log('campaigns', await rows());
  for (const tab of ['Ad sets', 'Ad Sets', 'Ads']) { const b = main().getByText(tab, { exact: true }); if (await b.count()) { await b.first().click(); await sleep(2500); log(tab, await rows()); } }
  await i.picture('h8-meta-ads');
});
await step('one account refuses', async () => {
  metaAds.fail({ on: `act_${metaAds.accounts[1]!.id}`, status: 403, times: 50, retryAfter: null }); await page.reload(); await sleep(2500); await openMeta(); log('one refused', (await main().innerText()).replace(/\s+/g, ' ').slice(0, 700)); await i.picture('h8-meta-one-refuses'); metaAds.recover();
});
await step('too large', async () => {
  const n = metaAds.requests.length; metaAds.fail({ on: 'limit=500', status: 500, times: 6, retryAfter: null, body: '{"error":{"code":1,"message":"Please reduce the amount of data you\'re asking for, then retry your request"}}' });
  await page.reload(); await sleep(2500); await openMeta(); log('too large', metaAds.requests.slice(n).filter((r) => /limit/.test(r)).map((r) => r.replace(/access_token=[^&]*/, '').slice(0, 140)).slice(0, 12)); log((await rows()).slice(0, 4)); metaAds.recover();
});
await step('network away', async () => {
  metaAds.fail({ cut: true, times: 60 }); await page.reload(); await sleep(2500); await openMeta(); await sleep(5000); log('away', (await main().innerText()).replace(/\s+/g, ' ').slice(0, 500)); await i.picture('h8-meta-away'); metaAds.recover();
});
meta.status = 'ACTIVE';
const ask = async (q: string) => { await page.getByLabel('Question').fill(q); await page.keyboard.press('Enter'); await button('Approve').last().click(); await sleep(2500); };
const chatEnd = async () => (await main().innerText()).replace(/\s+/g, ' ').slice(-700);
await step('chat', async () => { await button('Launchmate').click(); await section('Chat'); });
const first = campaignsOf(company)[1]!; const apple = () => appleAds.campaigns.find((c) => c.id === first.id)!;
await step('apple pause cut', async () => {
  appleAds.fail({ on: 'campaigns/', cut: true, times: 1 }); const before = appleAds.requests.length;
  await ask('Pause Tidewatch · Discovery'); await sleep(4000); log('pause, answer lost: Apple has', apple().status, '| app says', await chatEnd()); log(appleAds.requests.slice(before)); appleAds.recover(); await i.picture('h8-apple-pause-lost');
});
await step('meta budget slow', async () => {
  metaAds.fail({ on: `POST`, delayMs: 33000, times: 1 }); const b = meta.budget;
  await ask(`Set the daily budget of ${meta.name} to 900`); await sleep(36000); log('budget, slow: Meta had', b, 'has', meta.budget, '| app says', await chatEnd()); metaAds.recover(); await i.picture('h8-meta-budget-slow');
});
await step('meta budget refused', async () => {
  metaAds.fail({ on: `POST`, status: 403, times: 1, retryAfter: null, body: '{"error":{"code":200,"message":"(#200) Ad account owner has NOT grant ads_management permission"}}' }); const b = meta.budget;
  await ask(`Set the daily budget of ${meta.name} to 500`); await sleep(4000); log('budget, refused: Meta had', b, 'has', meta.budget, '| app says', await chatEnd()); metaAds.recover();
});
await step('actions', async () => { await section('Actions'); await sleep(2500); await i.picture('h8-ads-actions'); log('actions', (await main().innerText()).replace(/\s+/g, ' ').slice(0, 1800)); });
await step('apple screen', async () => { await button('Ads Intelligence').click(); await page.getByRole('tab', { name: /Apple/ }).click(); await sleep(2500); log('apple rows', (await rows()).slice(0, 7)); await i.picture('h8-apple-ads'); });
log('problems', i.problems.slice(0, 6));
await i.stop(); await outside.close(); process.exit(0);
