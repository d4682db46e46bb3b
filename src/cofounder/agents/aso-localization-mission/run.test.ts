import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import type { Mission } from '#common/missions.ts';
import type { StoreAccount } from '#common/store-accounts.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { startAppStoreConnect } from '../../../../demo/app-store-connect.ts';
import { startAppStoreLookup } from '../../../../demo/app-store-lookup.ts';
import { createCompany } from '../../../../demo/company.ts';
import { startModelProviders } from '../../../../demo/model-providers.ts';
import { testApi } from '../../api/test-api.ts';
import { fitKeywords } from './keyword-choice.ts';
import { executeAsoLocalizationMission } from './run.ts';

const { client, db, clear } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const models = await startModelProviders();
const store = await startAppStoreLookup(company);
const connect = await startAppStoreConnect(company);
vi.stubEnv('HOME', mkdtempSync(path.join(tmpdir(), 'missions-')));
const services = [models, store, connect];
for (const [name, value] of services.flatMap((one) => Object.entries(one.variables))) {
  vi.stubEnv(name, value);
}
const account = { ...connect.credentials, savedAt: null, syncs: [] } as unknown as StoreAccount;
setStoreAccountSource({ storeAccounts: async () => [account], storeConnections: async () => [] });
afterAll(() => Promise.all(services.map((service) => service.close())));

const ownerEmail = 'maya@lanternrow.example';
const { caller, call } = testApi(ownerEmail);
const appId = company.apps[1]?.appleId ?? '';
const userId = crypto.randomUUID();

/** What the route has started; nothing runs by itself. */
const started: string[] = [];
let refusal: Error | null = null;
setCofounderJobRunner({
  kind: 'local',
  supports: () => true,
  trigger: async (_, { missionId }) => {
    if (refusal) throw refusal;
    started.push(String(missionId));
    return { id: 'job' };
  },
});

const NOTHING = { promotional_text: null, description: null, whats_new: null };
/** The languages that the model doesn't know. */
const unknown = new Set<string>();
const asked: string[] = [];

beforeEach(async () => {
  await clear();
  Object.assign(caller, { email: ownerEmail, seat: null });
  for (const type of ['appInfoLocalizations', 'appStoreVersionLocalizations']) {
    const added = connect.resources.all(type).filter((one) => one.attributes.locale !== 'en-US');
    for (const one of added) connect.resources.remove(one);
  }
  refusal = null;
  for (const list of [started, asked]) list.length = 0;
  unknown.clear();
  models.rules.splice(0, models.rules.length, ({ question }) => {
    const locale = /into the locale "(.+?)"/.exec(question)?.[1];
    if (!locale) return undefined;
    asked.push(locale);
    if (unknown.has(locale)) return { text: 'I do not speak that.' };
    const texts = { title: `Garten ${locale}`, subtitle: null, keywords: 'pflanzen,ruhe' };
    return { text: JSON.stringify({ ...NOTHING, ...texts }) };
  });
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  await client.from('user_apps').insert({
    user_id: userId,
    app_id: Number(appId),
    app_name: 'Pocket Orchard',
    platform: 'ios',
  });
});

const create = (more: object = {}) =>
  call('POST', '/missions', { appId, targetLocales: ['de-DE', 'fr-FR', 'en-US'], ...more });
const listed = async (): Promise<Mission> => (await call('GET', '/missions')).missions[0];

test('a mission is proposed once, approved, and its failures are made up for by a retry', async () => {
  const { mission, created } = await create();
  expect(created).toBe(true);
  expect(await create()).toMatchObject({ status: 409, details: { missionId: mission.id } });

  refusal = new Error('No room');
  const approve = () => call('POST', `/missions/${mission.id}/approve`);
  expect(await approve()).toMatchObject({ code: 'TRIGGER_ERROR', message: 'No room' });
  expect((await listed()).status).toBe('proposed');
  refusal = null;
  expect(await approve()).toMatchObject({ triggerRunId: 'job', mission: { status: 'approved' } });
  expect(await approve()).toMatchObject({ status: 409, code: 'NOT_APPROVABLE' });
  expect(started).toEqual([mission.id]);

  unknown.add('de-DE').add('fr-FR');
  expect(await executeAsoLocalizationMission(mission.id, 'job')).toMatchObject({
    status: 'failed',
    summary: expect.stringMatching(/^Failed: de-DE \(.+\); fr-FR/),
  });
  expect((await listed()).lastError).toMatch('de-DE');

  unknown.delete('de-DE');
  await approve();
  const half = await executeAsoLocalizationMission(mission.id, 'job');
  expect(half).toMatchObject({
    status: 'completed',
    summary: expect.stringMatching(
      /^Sent 1 .+: de-DE \(all verified there\)\. They go live with version 3\.3\.0: .+ Failed: fr/,
    ),
  });
  const { data: drafts } = await client
    .from('app_localizations')
    .select('locale, title, status')
    .order('locale');
  expect(drafts).toMatchObject([
    { locale: 'de-DE', title: 'Garten de-DE', status: 'waiting' },
    { locale: 'en-US', status: 'published' },
  ]);
  const { data: signals } = await client.from('cofounder_signals').select('severity');
  expect(signals).toEqual([{ severity: 'medium' }, { severity: 'low' }]);
});

test('a mission that could publish nothing has failed, and a retry publishes', async () => {
  const { mission } = await create({ targetLocales: ['de-DE'] });
  const run = async () => {
    await call('POST', `/missions/${mission.id}/approve`);
    return executeAsoLocalizationMission(mission.id, 'job');
  };
  connect.fail({ on: 'POST /v1/appStoreVersionLocalizations', status: 409 });
  expect(await run()).toMatchObject({ status: 'failed', summary: expect.stringMatching('drafts') });
  expect(await run()).toMatchObject({
    status: 'completed',
    summary: expect.stringMatching('Sent'),
  });
});

test('a run that was cut off goes on where it stopped', async () => {
  const { mission } = await create({ publish: false });
  await call('POST', `/missions/${mission.id}/approve`);
  await executeAsoLocalizationMission(mission.id, 'job');
  const { steps } = await listed();
  const [analyze, localize] = steps as [Mission['steps'][0], Mission['steps'][0]];
  const { results } = localize.result as { results: object[] };
  const cut = { ...localize, status: 'running', result: { results: results.slice(0, 1) } };
  await client
    .from('cofounder_missions')
    .update({ status: 'running', steps: [analyze, cut, { ...steps[2], status: 'pending' }] });
  asked.length = 0;
  expect(await executeAsoLocalizationMission(mission.id, 'job')).toEqual({
    status: 'completed',
    summary: 'Saved as drafts (not published): de-DE, fr-FR.',
  });
  expect(asked).toEqual(['fr-FR']);
});

test('a cancelled mission does nothing more', async () => {
  const { mission } = await create();
  await call('POST', `/missions/${mission.id}/approve`);
  models.rules.unshift(() => {
    void client.from('cofounder_missions').update({ status: 'cancelled' }).then();
    return undefined;
  });
  expect((await executeAsoLocalizationMission(mission.id, 'job')).status).toBe('skipped');
  expect(asked).toEqual(['de-DE']);
  expect(await call('POST', `/missions/${mission.id}/cancel`)).toMatchObject({ status: 409 });
});

test.each([
  ['a package name', { appId: 'com.lanternrow.orchard' }, 'numeric'],
  ['another kind', { kind: 'pricing' }, 'Only asc_localization'],
  ['no languages, and no market for one', { targetLocales: ['?'] }, 'No target locales'],
])('no mission for %s', async (_, given, message) => {
  expect((await create(given)).message).toContain(message);
});

test('missions of other owners and of apps outside the seat stay out of reach', async () => {
  const { mission } = await create();
  const missing = { status: 404 };
  caller.seat = ['1'];
  expect(await call('GET', '/missions')).toMatchObject({ count: 0 });
  expect(await call('POST', `/missions/${mission.id}/approve`)).toMatchObject(missing);
  Object.assign(caller, { email: 'else@example.com', seat: null });
  expect(await call('POST', `/missions/${mission.id}/approve`)).toMatchObject(missing);
});

test('a keyword field repeats no word, and is filled as far as it goes', () => {
  const long = 'x'.repeat(80);
  const terms = ['photo editor', 'photo collage', long, 'y'.repeat(10), 'z'];
  expect(fitKeywords(terms, 'Photo Editor Fast filters')).toEqual(['photo collage', long, 'z']);
});
