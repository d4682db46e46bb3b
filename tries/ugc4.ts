import { mkdtempSync, readdirSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { startInstance, instanceEnvironment, type Instance } from '../e2e/harness.ts';
import { fillOwnerAccount } from '../demo/owner-account.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { createCompany } from '../demo/company.ts';
import { partsOf } from '../e2e/screen.ts';
import { price, sleep, studio } from './common.ts';
const outside = await startOutsideServices({ company: createCompany({ days: 10 }), customersPerProject: 5 });
const folder = mkdtempSync('/tmp/h8-ugc-');
await fillOwnerAccount(outside, await instanceEnvironment(folder, { outside }), { hasStudio: true });
let i: Instance = await startInstance({ folder, environment: outside.variables });
const { fal, elevenLabs } = outside; const ask = studio(() => i);
const log = (...a: unknown[]) => console.log(new Date().toISOString().slice(11, 19), ...a);
const step = async (name: string, run: () => Promise<unknown>) => { try { await run(); } catch (e) { log('FAILED', name, String(e).slice(0, 300)); await i.picture(`h8-ugc-fail-${name.replace(/\W+/g, '-')}`); } };
const { personas } = await ask('GET', 'ugc/personas'); const nora = personas.find((p: any) => p.name === 'Nora'); log('personas', personas.map((p: any) => [p.name, p.voiceId]));
const clips = async () => (await ask('GET', `ugc/clips?personaId=${nora.id}&limit=100`)).clips;
const until = async (look: () => Promise<any>, ms = 60000) => { const end = Date.now() + ms; for (;;) { const r = await look(); if (r) return r; if (Date.now() > end) return null; await sleep(400); } };
let mark = fal.jobs.length; const charged = () => { const j = fal.jobs.slice(mark); mark = fal.jobs.length; return j.map((x) => `${x.endpoint.split('/').slice(-2).join('/')}$${price(x, 5).toFixed(3)}`).join(' '); };
const speeches = () => elevenLabs.requests.filter((r) => r.startsWith('POST /v1/text')).length;

const { button } = partsOf(() => i.page); i.page.setDefaultTimeout(10000); const main = () => i.page.getByRole('main'); const text = async () => (await main().innerText()).replace(/\s+/g, ' ');
const apps = outside.company.apps.filter((x) => x.appleId).map((x) => ({ id: x.appleId, name: x.name, iconUrl: x.iconUrl }));
await step('final edit', async () => {
  const { file } = await ask('POST', 'ugc/studio/files', { templateId: 'voiceover-tutorial', personaId: nora.id, name: 'Voiceover' });
  for (const n of file.graph.nodes) if (n.kind === 'app') { const shots = await ask('GET', `ugc/studio/apps/${apps[0]!.id}/screenshots?country=us`); n.data = { ...n.data, appId: apps[0]!.id, appName: apps[0]!.name, iconUrl: apps[0]!.iconUrl, screenshotUrls: shots.screenshotUrls }; }
  await ask('PATCH', `ugc/studio/files/${file.id}`, { graph: file.graph }); const ids = file.graph.nodes.filter((n: any) => n.kind === 'output').map((n: any) => n.id);
  const r = await ask('POST', `ugc/studio/files/${file.id}/runs`, { nodeIds: ids }); const run = await until(async () => { const { run } = await ask('GET', `ugc/studio/runs/${r.run.id}`); return ['completed', 'failed'].includes(run.status) && run; }, 120000); log('edit', run?.status, run?.error, charged());
});
const open = async () => { await i.page.reload(); await sleep(2000); await button('UGC').click(); await i.page.getByRole('tab', { name: 'Creators' }).click(); await sleep(2000); };
await step('shots', async () => { await open(); log('page', (await text()).slice(200, 1100)); await main().getByRole('link', { name: /Change its shots/ }).or(button(/Change its shots/)).first().click(); await sleep(3000); await i.picture('h8-ugc-change-shots'); const t = await text(); log('voice told', /.{60}ElevenLabs.{60}/.exec(t)?.[0], /.{30}on fal.{20}/g[Symbol.match](t)?.slice(0, 5)); });
await step('regenerate fails', async () => { await open(); fal.fail({ on: 'POST /fal-ai', status: 403, times: 5, retryAfter: null, body: '{"detail":"User is locked. Reason: Exhausted balance."}' }); await button(/Regenerate this shot/).first().click(); await sleep(6000); log('regenerating without credit', (await text()).match(/The tide .{0,500}/)?.[0]); await i.picture('h8-ugc-regen-failed'); fal.recover();
  await button(/Try again/).first().click(); await sleep(1200); log('again, at once', (await text()).match(/The tide .{0,260}/)?.[0]); await sleep(12000); log('after', (await text()).match(/Clips .{0,500}/)?.[0], charged()); });
await step('heic', async () => { log('heic', await i.page.evaluate(async () => { const r = await fetch('/media/asset?name=a.heic', { method: 'POST', headers: { 'content-type': 'image/heic' }, body: new Uint8Array(100) }); return r.status + ' ' + (await r.text()); })); });
await step('edit creator', async () => { await open(); await button('Edit creator').click(); await sleep(800); await i.picture('h8-ugc-edit-creator'); log('fields', await i.page.getByRole('dialog').locator('label, legend').allInnerTexts()); });
log('problems', i.problems.slice(0, 5)); await i.stop(); await outside.close(); process.exit(0);
