import { startInstance, type Instance } from '../e2e/harness.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { createCompany } from '../demo/company.ts';
import { mkdtempSync } from 'node:fs';
import { price, sleep, studio } from './common.ts';
const outside = await startOutsideServices({ company: createCompany({ days: 10 }), customersPerProject: 5 });
const folder = mkdtempSync('/tmp/h8-studio3-');
let instance: Instance = await startInstance({ outside, folder });
const ask = studio(() => instance);
const { fal, elevenLabs } = outside;
const log = (...a: unknown[]) => console.log(new Date().toISOString().slice(11, 19), ...a);
let mark = 0, markE = 0;
const speeches = () => elevenLabs.requests.filter((r) => r.startsWith('POST /v1/text')).length;
const charged = () => { const made = fal.jobs.slice(mark); mark = fal.jobs.length; const e = speeches() - markE; markE = speeches();
  return { jobs: made.map((j) => j.endpoint.split('/').slice(-2).join('/')), usdWithoutSpeechDriven: +made.reduce((s, j) => s + price(j), 0).toFixed(4), elevenLabsSpeeches: e }; };
const until = async (look: () => Promise<any>, ms = 120000) => { const end = Date.now() + ms; for (;;) { const r = await look(); if (r) return r; if (Date.now() > end) return 'TIMEOUT'; await sleep(400); } };
const { persona } = await ask('POST', 'ugc/personas', { name: 'Nora', appearance: 'Long brown hair', voiceId: 'Sarah' });
await ask('POST', `ugc/personas/${persona.id}/looks`, { count: 2 });
const look = await until(async () => (await ask('GET', `media/jobs?personaId=${persona.id}`)).jobs.find((j: any) => j.status === 'completed'));
await ask('PUT', `ugc/personas/${persona.id}/references`, { assetIds: look.assetIds });
log('look', look.costUsd, charged());

const runFile = async (fileId: string, nodeIds: string[]) => {
  const quote = await ask('POST', `ugc/studio/files/${fileId}/runs`, { nodeIds, dryRun: true });
  const started = await ask('POST', `ugc/studio/files/${fileId}/runs`, { nodeIds });
  if (started.refused) return { quote, started };
  return { quote, runId: started.run.id };
};
const ended = (runId: string) => until(async () => { const { run } = await ask('GET', `ugc/studio/runs/${runId}`); return ['completed', 'failed'].includes(run.status) && run; });
const told = async (fileId: string) => { const { file } = await ask('GET', `ugc/studio/files/${fileId}`); return Object.entries(file.nodeResults).map(([id, r]: any) => `${id.split('-')[0]}:${r.status}:${r.costUsd ?? ''}${r.error ? ':' + r.error : ''}`); };
const talking = async () => { const { file } = await ask('POST', 'ugc/studio/files', { templateId: 'talking-clip', personaId: persona.id });
  for (const n of file.graph.nodes) { if (n.kind === 'text' && n.data.role === 'script') n.data.text = 'Low tide is at six, and I would have missed it.'; if (n.kind === 'video') n.data.voiceMode = 'elevenlabs'; }
  await ask('PATCH', `ugc/studio/files/${file.id}`, { graph: file.graph }); return file; };
const all = (f: any) => f.graph.nodes.filter((n: any) => ['image', 'video', 'output', 'sequence', 'voiceover', 'music'].includes(n.kind)).map((n: any) => n.id);
const last = (f: any) => f.graph.nodes.filter((n: any) => n.kind === 'output').map((n: any) => n.id);

async function scenario(name: string, before: () => void, after = () => { fal.recover(); elevenLabs.recover(); }) {
  const file = await talking();
  before();
  const first = await runFile(file.id, all(file));
  const run = first.runId && (await ended(first.runId));
  log(name, 'FIRST', JSON.stringify(first.quote), run?.status, run?.error, await told(file.id), charged());
  after();
  const second = await runFile(file.id, last(file));
  const run2 = second.runId && (await ended(second.runId));
  log(name, 'SECOND', JSON.stringify(second.quote ?? second.started), run2?.status, run2?.error, await told(file.id), charged());
  return file;
}

const pipe = async () => { const file = await talking(); for (const n of file.graph.nodes) if (n.kind === 'video') { n.data.voicePipeline = 'veo-lipsync'; n.data.pipeline = 'veo-lipsync'; } await ask('PATCH', `ugc/studio/files/${file.id}`, { graph: file.graph }); return file; };
// Ready-made flows, whole, told against charged
const apps = outside.company.apps.filter((x) => x.appleId).map((x) => ({ id: x.appleId, name: x.name, iconUrl: x.iconUrl })); log('apps', JSON.stringify(apps).slice(0, 300));
const { templates } = await ask('GET', 'ugc/studio/templates');
for (const t of templates.filter((t: any) => t.id !== 'blank' && t.id !== 'talking-clip')) {
  const { file } = await ask('POST', 'ugc/studio/files', { templateId: t.id, personaId: persona.id });
  for (const n of file.graph.nodes) if (n.kind === 'app') { const app = apps[0]; const shots = await ask('GET', `ugc/studio/apps/${app.id}/screenshots?country=us`); n.data = { ...n.data, appId: app.id, appName: app.name, iconUrl: app.iconUrl, screenshotUrls: shots.screenshotUrls ?? shots.urls ?? shots.screenshots?.map((s: any) => s.url ?? s) ?? [] }; }
  await ask('PATCH', `ugc/studio/files/${file.id}`, { graph: file.graph });
  const before = fal.jobs.length; const a = await runFile(file.id, all(file)); if (!a.runId) { log(t.id, JSON.stringify(a)); continue; }
  const r = await ended(a.runId); const { jobs } = await ask('GET', 'media/jobs?limit=200');
  const { file: f } = await ask('GET', `ugc/studio/files/${file.id}`); const sum = Object.values(f.nodeResults).reduce((s: number, x: any) => s + (x.costUsd ?? 0), 0);
  log(t.id, 'card', t.costUsd ?? t.estimatedUsd ?? JSON.stringify(t).slice(0, 250), 'quote', a.quote.costUsd, r.status, r.error, 'told', sum, 'charged', JSON.stringify(charged()));
}
await instance.stop(); await outside.close(); process.exit(0);
