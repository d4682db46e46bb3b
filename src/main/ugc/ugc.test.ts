import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type {
  PublicAsset,
  PublicClip,
  PublicMediaJob,
  PublicPersona,
  PublicStudioFile,
} from '#common/ugc.ts';
import { type ElevenLabsService, startElevenLabs } from '../../../demo/elevenlabs.ts';
import { type FalService, startFal } from '../../../demo/fal.ts';

const folder = mkdtempSync(path.join(tmpdir(), 'studio-'));
vi.stubEnv('HOME', folder);
vi.stubEnv('ORVANTA_USER_DATA', folder);
vi.stubEnv('ORVANTA_KEYCHAIN', 'file');

const { registerUgcLocal } = await import('./local-api/register.ts');
const { deleteSecret, saveSecret } = await import('#main/secrets/provider-secrets.ts');
const { getJob, updateJob } = await import('./job-records.ts');
const { runJob } = await import('./media-jobs.ts');
const { hasOpenWork, ugcDb } = await import('./ugc-database.ts');

let fal: FalService;
let elevenLabs: ElevenLabsService;
let chosenFiles: string[] = [];
const uploadedToCloud = vi.fn(async () => ({ ok: true, status: 200, data: {} }));

const studio = registerUgcLocal({
  hostedService: { coreApi: 'http://127.0.0.1:9' } as never,
  hostedApi: { callAuthenticatedWebApi: uploadedToCloud } as never,
  desktop: { showFile: async () => undefined } as never,
  emit: () => undefined,
  dialogs: () => ({ openFiles: async () => chosenFiles, saveFile: async () => null }),
  listLocalApps: () =>
    [
      { id: 'a', platform: 'ios', name: 'Tidewatch', appStoreId: '1600204000', iconUrl: null },
      { id: 'b', platform: 'android', name: 'Tidewatch', appStoreId: '1600204000', iconUrl: null },
      { id: 'c', platform: 'ios', name: 'Soon', appStoreId: null, iconUrl: null },
    ] as never,
});

const ask = (method: string, route: string, body?: object) =>
  studio.answer({ method, path: `/v1/${route}`, ...(body && { body: { ...body } }) });

async function get<Data>(method: string, route: string, body?: object): Promise<Data> {
  const { data, error } = await ask(method, route, body);
  if (error) throw new Error(`${error.code}: ${error.message}`);
  return data as Data;
}

const upload = (name: string, contentType: string, size = 1000, folderId: string | null = null) =>
  studio.takeUpload({
    ...{ name, contentType, folderId, sizeBytes: size },
    body: (async function* () {
      if (size > 0) yield new Uint8Array(size);
    })(),
  });

const jobsOf = async (personaId = '') =>
  (await get<{ jobs: PublicMediaJob[] }>('GET', `media/jobs?personaId=${personaId}`)).jobs;

beforeAll(async () => {
  [fal, elevenLabs] = [await startFal(), await startElevenLabs()];
  for (const [name, value] of Object.entries({ ...fal.variables, ...elevenLabs.variables })) {
    vi.stubEnv(name, value);
  }
});

beforeEach(async () => {
  await saveSecret('fal', 'api_key', fal.apiKey);
});

afterAll(async () => {
  await studio.end();
  await Promise.all([fal.close(), elevenLabs.close()]);
  rmSync(folder, { recursive: true });
  vi.unstubAllEnvs();
});

test('a creator gets a look, then says a line in a clip that waits for its review', async () => {
  const { persona } = await get<{ persona: PublicPersona }>('POST', 'ugc/personas', {
    ...{ name: 'Maya', appearance: 'Long red hair', voiceId: 'George', lane: 7 },
  });
  expect(persona).toMatchObject({ status: 'draft', coverUrl: null, lane: '' });
  const clips = `ugc/personas/${persona.id}/clips`;
  const line = { script: 'I tried it for a week, and it works!' };
  expect(await ask('POST', clips, line)).toMatchObject({ error: { code: 'PERSONA_NEEDS_LOOK' } });

  await get('POST', `ugc/personas/${persona.id}/looks`, { count: 2 });
  await expect.poll(async () => (await jobsOf(persona.id))[0]?.status).toBe('completed');
  const assetIds = (await jobsOf(persona.id))[0]?.assetIds ?? [];
  expect(assetIds).toHaveLength(2);
  const references = `ugc/personas/${persona.id}/references`;
  const twice = await get<{ persona: PublicPersona }>('PUT', references, {
    assetIds: [...assetIds, ...assetIds],
  });
  expect(twice.persona).toMatchObject({ status: 'active', referenceAssetIds: assetIds });
  expect(twice.persona.coverUrl).toBe(`/media/asset/${assetIds[0]}.png`);

  const veo = { ...line, videoModelId: 'veo-3.1-fast', dryRun: true };
  expect(await get('POST', clips, veo)).toEqual({ costUsd: 1.239 });
  const { costUsd } = await get<{ costUsd: number }>('POST', clips, { ...line, dryRun: true });
  expect(costUsd).toBeLessThan(0.3);
  expect(await ask('POST', clips, line)).toMatchObject({ status: 202 });
  const clip = async () =>
    (await get<{ clips: PublicClip[] }>('GET', `ugc/clips?personaId=${persona.id}`)).clips[0];
  await expect.poll(async () => (await clip())?.status, { timeout: 30_000 }).toBe('ready');
  const made = await clip();
  expect(made?.videoUrl).toMatch(/\.mp4$/);
  const kinds = (await jobsOf(persona.id)).map(({ kind, modelId }) => `${kind} ${modelId}`);
  expect(kinds.slice(0, 2)).toEqual(['video kling-avatar-v2', 'audio elevenlabs-tts']);

  const review = `ugc/clips/${made?.id}`;
  const { clip: approved } = await get<{ clip: PublicClip }>('PATCH', review, {
    ...{ status: 'approved', checklist: { face: true, speech: 'yes' } },
  });
  expect(approved.metadata.approval).toMatchObject({ checklist: { face: true, speech: false } });

  // From its own request: the old one is rejected, and a failure costs only what is missing.
  expect(await get('POST', `${review}/regenerate`, { dryRun: true })).toEqual({ costUsd });
  fal.fail({ on: '/fal-ai/kling-video', status: 422, body: '{"detail":"No face"}' });
  await get('POST', `${review}/regenerate`);
  await expect.poll(async () => (await clip())?.status, { timeout: 30_000 }).toBe('failed');
  const failed = await clip();
  const again = `ugc/clips/${failed?.id}/regenerate`;
  expect(failed).toMatchObject({ script: line.script, error: expect.stringContaining('No face') });
  const rest = await get<{ costUsd: number }>('POST', again, { dryRun: true });
  expect(rest.costUsd).toBeLessThan(costUsd);
  await get('POST', again);
  await expect.poll(async () => (await clip())?.status, { timeout: 30_000 }).toBe('ready');
  expect(await clip()).toMatchObject({ id: failed?.id, stillAssetId: failed?.stillAssetId });
});

test('speech comes from the own account where it has the voice, and from fal elsewhere', async () => {
  await saveSecret('elevenlabs', 'api_key', elevenLabs.apiKey);
  const spoken = async (voice: string) => {
    const request = { kind: 'audio', modelId: 'elevenlabs-tts', text: 'Hello there.', voice };
    const { jobId } = await get<PublicMediaJob>('POST', 'media/jobs', request);
    expect(await runJob(jobId)).toMatchObject({ ok: true });
    const { speechProvider = 'fal', wordTimings } = getJob(jobId)?.metadata ?? {};
    expect(wordTimings).toMatchObject([{ text: 'Hello', start: 0 }, { text: 'there.' }]);
    return speechProvider;
  };
  expect(await spoken('George')).toBe('elevenlabs');
  expect(await spoken('Rachel')).toBe('fal');
});

test('a shot that fails at its last step goes on with what was paid for, until it is changed', async () => {
  const { personas } = await get<{ personas: PublicPersona[] }>('GET', 'ugc/personas');
  const file = {
    templateId: 'talking-clip',
    personaId: personas.find(({ coverUrl }) => coverUrl)?.id,
  };
  const { id, graph } = (await get<{ file: PublicStudioFile }>('POST', 'ugc/studio/files', file))
    .file;
  const say = (text: string) => {
    for (const { kind, data } of graph.nodes) {
      if (kind === 'text' && data.role === 'script') data.text = text;
      if (kind === 'video') Object.assign(data, { voicePipeline: 'veo-lipsync' });
    }
    return get('PATCH', `ugc/studio/files/${id}`, { graph });
  };
  const nodeIds = graph.nodes.filter(({ kind }) => kind === 'video').map((node) => node.id);
  const run = (more = {}) =>
    get<{ costUsd: number }>('POST', `ugc/studio/files/${id}/runs`, { nodeIds, ...more });
  const price = async () => (await run({ dryRun: true })).costUsd;
  const shot = async () =>
    (await get<{ file: PublicStudioFile }>('GET', `ugc/studio/files/${id}`)).file.nodeResults[
      nodeIds[0] ?? ''
    ];

  await say('Low tide is at six.');
  fal.fail({ on: 'lipsync', status: 403 });
  await run();
  await expect.poll(async () => (await shot())?.status, { timeout: 30_000 }).toBe('failed');
  const paid = (await shot())?.costUsd ?? 0;
  expect(paid).toBeGreaterThan(0);
  const rest = await price();
  await say('High tide is at noon.');
  expect(await price()).toBeCloseTo(rest + paid);
  await say('Low tide is at six.');
  const sent = fal.jobs.length;
  await run();
  await expect.poll(async () => (await shot())?.status, { timeout: 30_000 }).toBe('completed');
  expect(fal.jobs).toHaveLength(sent + 1);
  expect(await shot()).toMatchObject({ costUsd: expect.closeTo(rest + paid) });
});

const photo = { kind: 'image', modelId: 'nano-banana', prompt: 'A cup of tea' };

test('a job that fal has taken is asked after until it is done, and never sent twice', async () => {
  fal.fail({ on: '/status', status: 503, times: 3 });
  const sent = fal.jobs.length;
  const { jobId } = await get<PublicMediaJob>('POST', 'media/jobs', photo);
  const [first, second] = await Promise.all([runJob(jobId), runJob(jobId)]);
  expect(first).toBe(second);
  expect(fal.jobs).toHaveLength(sent + 1);
  // As a quit leaves it behind.
  expect(hasOpenWork()).toBe(false);
  updateJob(jobId, { status: 'submitted' });
  expect(hasOpenWork()).toBe(true);
  expect(await runJob(jobId)).toMatchObject({ ok: true });
  // As a crash does before fal has answered.
  updateJob(jobId, { status: 'submitted', provider_status_url: '' });
  expect(await runJob(jobId)).toMatchObject({ reason: expect.stringContaining('may have been') });
  expect(fal.jobs).toHaveLength(sent + 1);
  fal.fail({ on: 'nano-banana', cut: true });
  const lost = await get<PublicMediaJob>('POST', 'media/jobs', photo);
  expect(await runJob(lost.jobId)).toMatchObject({
    reason: expect.stringMatching(/^It isn't known whether fal took this/),
  });
});

test('what fal refuses is told in its own words, and a missing key before anything is made', async () => {
  const { jobId } = await get<PublicMediaJob>('POST', 'media/jobs', photo);
  await runJob(jobId);
  fal.fail({ on: 'GET /requests', status: 422 });
  const refused = await get<PublicMediaJob>('POST', 'media/jobs', photo);
  expect(await runJob(refused.jobId)).toEqual({ ok: false, reason: 'fal 422: status 422' });
  await deleteSecret('fal', 'api_key');
  const before = (await jobsOf()).length;
  expect(await ask('POST', 'media/jobs', photo)).toMatchObject({
    error: { code: 'FAL_KEY_MISSING' },
  });
  expect(await get('POST', 'media/jobs', { ...photo, dryRun: true })).toMatchObject({
    costUsd: 0.039,
  });
  expect(await jobsOf()).toHaveLength(before);
});

test('a model that broke down ends its job, although fal answers as in troubles of its own', async () => {
  const { jobId } = await get<PublicMediaJob>('POST', 'media/jobs', photo);
  await runJob(jobId);
  updateJob(jobId, { status: 'submitted', provider_response_url: `${fal.address}/broken` });
  fal.fail({ on: '/broken', status: 500, times: 99 });
  expect(await runJob(jobId)).toEqual({ ok: false, reason: 'fal 500: status 500' });
});

test.each([
  ['get', 'ugc/personas', 200, undefined],
  ['PUT', 'ugc/studio/files/x', 405, 'METHOD_NOT_ALLOWED'],
  ['POST', 'ugc/clips/x/schedule', 404, 'LOCAL_UNSUPPORTED'],
  ['GET', 'ugc/studio/files/%zz', 500, 'LOCAL_ERROR'],
  ['GET', 'ugc/studio/files/x', 404, 'STUDIO_FILE_NOT_FOUND'],
  ['GET', 'ugc/studio/apps/12ab/screenshots', 400, 'INVALID_APP_ID'],
  ['GET', 'social/folders?parentId=root', 404, 'FOLDER_NOT_FOUND'],
  ['POST', 'ugc/studio/files', 200, undefined],
])('%s %s answers %i', async (method, route, status, code) => {
  const reply = await ask(method, route);
  expect([reply.status, reply.error?.code]).toEqual([status, code]);
});

test("a table that can't be read is told without the database's own words", async () => {
  const { jobId } = await get<PublicMediaJob>('POST', 'media/jobs', photo);
  await runJob(jobId);
  updateJob(jobId, { status: 'submitted' });
  ugcDb().exec('ALTER TABLE ugc_assets RENAME TO hidden_assets');
  try {
    const message = expect.stringContaining("data on this computer couldn't be read");
    expect(await ask('GET', 'social/media')).toMatchObject({ status: 500, error: { message } });
    expect(await runJob(jobId)).toEqual({ ok: false, reason: message });
  } finally {
    ugcDb().exec('ALTER TABLE hidden_assets RENAME TO ugc_assets');
  }
});

test('uploads go into a known folder under the extension of their type', async () => {
  const { id } = await get<{ id: string }>('POST', 'social/folders', { name: ' Trips ' });
  const stored = await upload('Clip.MOV', 'video/quicktime; codecs=avc1', 1000, id);
  expect(stored.data).toMatchObject({ name: 'Clip.mov', sizeBytes: 1000, folderId: id });
  const refusals = await Promise.all([
    upload('a.png', 'image/png', 10, '../..'),
    upload('a.txt', 'text/plain'),
    upload('a.png', 'image/png', 0),
    upload('a.mp4', 'video/mp4', 501 * 2 ** 20),
  ]);
  expect(refusals.map(({ error }) => error?.code)).toEqual([
    ...['FOLDER_NOT_FOUND', 'UNSUPPORTED_FILE', 'INVALID_UPLOAD', 'FILE_TOO_LARGE'],
  ]);
  const listed = await ask('GET', `social/media?folderId=${id}&limit=500&page=-3`);
  expect(listed.meta).toEqual({ page: 1, limit: 100, total: 1 });
  expect(listed.data).toHaveLength(1);
});

test('imported files that are unusable are left out, and say why when no other is left', async () => {
  chosenFiles = [import.meta.filename, path.resolve('src/renderer/public/icon.png')];
  const { assets } = await get<{ assets: PublicAsset[] }>('POST', 'ugc/local/import');
  expect(assets.map(({ name }) => name)).toEqual(['icon.png']);
  for (const unusable of [[import.meta.filename], [import.meta.filename, 'package.json']]) {
    chosenFiles = unusable;
    expect(await ask('POST', 'ugc/local/import')).toMatchObject({
      error: { code: 'UNSUPPORTED_FILE' },
    });
  }
});

test('without the account, apps are those of this machine that are in the App Store', async () => {
  const { apps } = await get<{ apps: { id: string }[] }>('GET', 'ugc/studio/apps');
  expect(apps.map(({ id }) => id)).toEqual(['a']);
});
