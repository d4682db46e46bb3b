import { startInstance, type Instance } from '../e2e/harness.ts';
import { startOutsideServices } from '../demo/outside-services.ts';
import { createCompany } from '../demo/company.ts';
import { mkdtempSync } from 'node:fs';
import { price, sleep, studio } from './common.ts';
const outside = await startOutsideServices({ company: createCompany({ days: 10 }), customersPerProject: 5 });
const folder = mkdtempSync('/tmp/h8-studio-');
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
const f0 = await talking();
{ const r = await runFile(f0.id, all(f0)); const run = await ended(r.runId); log('plain', JSON.stringify(r.quote), run.status, run.error, await told(f0.id), charged()); }
await scenario('credit at video', () => fal.fail({ on: 'POST /fal-ai/kling-video', status: 403, body: '{"detail":"User is locked. Reason: Exhausted balance. Top up your balance at fal.ai/dashboard/billing."}' }));
await scenario('answer cut at photo', () => fal.fail({ on: 'POST /fal-ai/nano', cut: true }));
await scenario('elevenlabs answer cut', () => elevenLabs.fail({ on: 'POST /v1/text', cut: true }));
await scenario('elevenlabs out of credit', () => elevenLabs.fail({ on: 'POST /v1/text', status: 401, body: '{"detail":{"status":"quota_exceeded","message":"This request exceeds your quota of 10000. You have 12 credits remaining, while 80 credits are required for this request."}}' }));
await scenario('fal 503 at video', () => fal.fail({ on: 'POST /fal-ai/kling-video', status: 503 }));
// Quit and kill in the middle
for (const how of ['quit', 'kill'] as const) {
  const file = await talking();
  elevenLabs.fail({ on: 'POST /v1/text', delayMs: 3000 });
  const { runId } = await runFile(file.id, all(file));
  const before = speeches();
  await until(async () => speeches() > before);
  if (how === 'quit') await instance.stop(); else { instance.process.kill('SIGKILL'); await sleep(4000); await instance.stop().catch(() => 0); }
  log(how, 'ended', charged());
  instance = await startInstance({ outside: undefined as never, folder, environment: outside.variables });
  const run = await ended(runId!);
  log(how, 'resumed', run.status, run.error, await told(file.id), charged());
}
const { jobs } = await ask('GET', 'media/jobs?limit=200');
log('jobs told', jobs.length, 'sum', jobs.reduce((s: number, j: any) => s + (j.status === 'completed' ? j.costUsd : 0), 0), jobs.map((j: any) => `${j.modelId}:${j.status}:${j.costUsd}`).join(' '));
log('output tail', instance.output().slice(-1500));
await instance.stop(); await outside.close(); process.exit(0);
