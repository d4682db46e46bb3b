import { mkdtempSync } from 'node:fs';
import { startInstance } from '../e2e/harness.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { startHostedService } from '../demo/hosted-service.ts';
import { createCompany } from '../demo/company.ts';
import { partsOf } from '../e2e/screen.ts';
import { sleep } from './common.ts';
const company = createCompany({ days: 20 }); const outside = await startOutsideServices({ company, customersPerProject: 5 });
const hosted = await startHostedService(mkdtempSync('/tmp/h8-hosted-'), outside);
const i = await startInstance({ outside, environment: hosted.variables }); i.page.setDefaultTimeout(10000);
const log = (...a: unknown[]) => console.log(new Date().toISOString().slice(11, 19), ...a);
const step = async (name: string, run: () => Promise<unknown>) => { try { await run(); } catch (e) { log('FAILED', name, String(e).slice(0, 400)); await i.picture(`h8-hosted-fail-${name.replace(/\W+/g, '-')}`); } };
const api = async (method: string, path: string, body?: object): Promise<any> => { const r: any = await i.page.evaluate(async ([method, path, body]: any) => { const d = (window as any).orvantaDesktop; let token = ''; for (const k of ['sb-127-auth-token', 'sb-localhost-auth-token']) { const v = await d.authStorageGet(k); if (v) token = JSON.parse(v).access_token; } return d.callAuthenticatedApi({ method, path, body, accessToken: token, apiBase: 'api' }); }, [method, path, body] as any); return r.ok ? (r.data?.data ?? r.data) : { refused: r.data?.error ?? r }; };
await sleep(2500);
await step('tiktok', async () => {
  const start = await api('GET', '/connect/tiktok-ads/oauth/start'); log('start', JSON.stringify(start).slice(0, 200));
  const html = await (await fetch(start.authorizeUrl)).text(); const allow = /href="([^"]+)">Allow/.exec(html)![1]!.replaceAll('&amp;', '&'); const back = await fetch(allow); log('back', back.status, (await back.text()).replace(/<[^>]+>/g, ' ').replace(/\s+/g, ' ').slice(0, 120));
  const list = await api('GET', '/connect/tiktok-ads/advertisers'); log('advertisers', JSON.stringify(list).slice(0, 400)); log('status', JSON.stringify(await api('GET', '/connect/tiktok-ads/credentials/status')).slice(0, 400));
  const { button } = partsOf(() => i.page); await i.page.reload(); await sleep(2000); await button('Settings').click(); await button('Ads integrations').click(); await sleep(2500); await i.picture('h8-tiktok-advertisers');
  const other = list.at(-1).advertiser_id; log('chosen', JSON.stringify(await api('PUT', '/connect/tiktok-ads/advertisers/selection', { advertiserId: other })).slice(0, 300));
  const days = { from: company.days.at(-10), to: company.days.at(-1) }; const p = await api('GET', `/connect/tiktok-ads/performance?level=campaign&from=${days.from}&to=${days.to}`); log('performance', JSON.stringify(p).slice(0, 300)); await button('Back').click();
});
await step('play app', async () => {
  const pkg = company.apps.find((a) => a.packageName)!; const r: any = await i.page.evaluate((path) => (window as any).orvantaDesktop.fetchWebApi(path), `/apps/${pkg.packageName}/meta-ads?country=us&status=ALL`); log('play', pkg.packageName, JSON.stringify(r).slice(0, 500));
});
await step('posts', async () => {
  for (const p of ['tiktok', 'pinterest', 'instagram']) await fetch(`${hosted.address}/social/callback?${new URLSearchParams({ state: `${p} ${company.ownerEmail}`, code: 'given' })}`);
  const accounts = await api('GET', '/connect/social/accounts'); log('accounts', accounts.map((a: any) => a.platform));
  const media = (await api('GET', '/social/media?page=1&limit=5')); log('media', JSON.stringify(media).slice(0, 150));
  const post = await api('POST', '/social/posts', { intent: 'schedule', content: 'Everywhere at once', scheduled_for: new Date(Date.now() + 8000).toISOString(), account_ids: accounts.map((a: any) => a.id), media_ids: (media.data ?? media).slice?.(0, 1).map((m: any) => m.id) }); log('planned', post.status ?? JSON.stringify(post));
  await sleep(26000); const p = await api('GET', `/social/posts/${post.id}`); log('out', p.status, p.social_media_platform_posts.map((d: any) => `${d.platform}:${d.status}:${d.error ?? ''}`));
});
log('problems', i.problems.slice(0, 4)); await i.stop(); await hosted.close(); await outside.close(); process.exit(0);
