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

const { button } = partsOf(() => i.page); i.page.setDefaultTimeout(10000);
await step('away', async () => { const made = await ask('POST', `ugc/personas/${nora.id}/clips`, { script: 'The network leaves while fal works.' }); const n = fal.requests.length;
  await until(async () => fal.requests.slice(n).some((r) => r.includes('/status'))); fal.fail({ on: '/requests/', cut: true, times: 12 }); const t = Date.now();
  const c = await until(async () => (await clips()).find((x: any) => x.id === made.clip.id && x.status !== 'generating'), 150000); log('network away while fal works', c?.status, c?.error, charged(), Date.now() - t); fal.recover(); });
// Many
await i.stop(); const dir = folder; const file = 'home/.orvanta/ugc.db'; log('db', file);
await step('many clips', async () => {
  const db = new DatabaseSync(`${dir}/${file}`); const table = (db.prepare("select name from sqlite_master where type='table' and name like '%clip%'").get() as any).name;
  const row = db.prepare(`select * from ${table} where status in ('ready','approved') order by created_at limit 1`).get() as any;
  for (let n = 0; n < 58; n += 1) { const id = crypto.randomUUID(); const at = new Date(Date.now() - (n + 2) * 864e5).toISOString(); const status = n === 57 ? 'approved' : 'ready'; const c = { ...JSON.parse(row.clip_json), id, title: `Old clip ${n}`, status, createdAt: at };
 db.prepare('insert into ugc_clips values (?,?,?,?,?,?)').run(id, row.persona_id, status, JSON.stringify(c), at, at); }
  db.close(); i = await startInstance({ folder, environment: outside.variables }); i.page.setDefaultTimeout(10000); await sleep(2500);
  await button('UGC').click(); await i.page.getByRole('tab', { name: 'Creators' }).click(); await sleep(2500); await i.picture('h8-ugc-many');
  for (let n = 0; n < 4 && (await button('Show more').count()); n += 1) { await button('Show more').click(); await sleep(1200); } log('shown', await i.page.getByRole('main').getByRole('listitem').filter({ hasText: 'Old clip' }).count(), 'more', await button('Show more').count());
  const y = await i.page.getByRole('heading', { name: /Clips/ }).first().boundingBox(); log('clips begin at', y?.y);
});
log('problems', i.problems.slice(0, 5)); await i.stop(); await outside.close(); process.exit(0);
