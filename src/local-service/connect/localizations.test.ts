import { Hono } from 'hono';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { StoreAccount } from '#common/store-accounts.ts';
import { saveLocalizationDraft } from '#integrations/growth/localization/drafts.ts';
import type { WorkspaceContext } from '#server/auth/workspace.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { jsonBody, type ServerEnv } from '#server/http.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../demo/app-store-connect.ts';
import { createCompany } from '../../../demo/company.ts';
import { connectApi } from './routes.ts';

const { client, db } = await testDatabase('hosted');
const owner = 'maya@lanternrow.example';
const userId = crypto.randomUUID();
const company = createCompany({ days: 2 });
/** Its next version is in preparation. */
const app = company.apps[1];
if (!app) throw new Error('The company has too few apps.');

let service: AppStoreConnectService;
let accounts: StoreAccount[] = [];
let userAppId = '';
beforeAll(async () => {
  service = await startAppStoreConnect(company);
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  setStoreAccountSource({
    storeAccounts: async () => accounts,
    storeConnections: async () => [],
  });
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, owner]);
  const row = { user_id: userId, app_id: Number(app.appleId), app_name: app.name, platform: 'ios' };
  const { data } = await client.from('user_apps').insert(row).select('id').single();
  userAppId = data.id;
});
afterAll(() => service.close());

const api = new Hono<ServerEnv>()
  .use(jsonBody(10_000))
  .use(async (c, next) => {
    c.set('orvantaWebUser', { id: userId, email: owner });
    c.set('workspace', { storeAppIds: null } as WorkspaceContext);
    await next();
  })
  .route('/', connectApi);

async function call(what: string, body: object = {}) {
  const reply = await api.request(`/connect/localizations/${what}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ userAppId, ...body }),
  });
  const { data, error } = await reply.json();
  return error ?? data;
}
const stored = async () => {
  const { data } = await client.from('app_localizations').select().eq('locale', 'en-US').single();
  return data;
};
const change = (changes: object) =>
  client.from('app_localizations').update(changes).eq('locale', 'en-US');

test('a draft stays one until the store shows its texts', async () => {
  expect(await call('pull')).toMatchObject({ code: 'STORE_NOT_CONNECTED' });
  accounts = [{ ...service.credentials, savedAt: null, syncs: [] } as unknown as StoreAccount];
  expect(await call('pull', { userAppId: 'other' })).toMatchObject({ code: 'NOT_FOUND' });

  const { localizations } = await call('pull');
  const live = await stored();
  expect(localizations).toContainEqual(
    expect.objectContaining({ locale: 'en-US', title: live.title }),
  );
  expect(live).toMatchObject({ status: 'published', source: 'import' });
  expect(live.published_at).not.toBeNull();

  const draft = { status: 'draft', source: 'user', subtitle: 'Counts what falls' };
  await change({ ...draft, published_at: null });
  expect(await call('publish', { locale: 'en-US' })).toMatchObject({
    detail: expect.stringMatching(
      /^They go live with version 3\.3\.0: submit it in App Store Connect\. https:/,
    ),
  });
  await call('pull');
  expect(await stored()).toMatchObject({ ...draft, status: 'waiting' });
  expect((await stored()).published_at).not.toBeNull();

  await change({ subtitle: live.subtitle, keywords: null });
  await call('pull');
  expect(await stored()).toMatchObject({ status: 'published', keywords: live.keywords });

  await change({ subtitle: 'An older one' });
  await call('pull');
  expect(await stored()).toMatchObject({ subtitle: live.subtitle });

  expect(await call('publish', { locale: 'en-US' })).toMatchObject({ code: 'NOT_FOUND' });
  await change({ status: 'draft', title: 'x'.repeat(31) });
  expect(await call('publish', { locale: 'en-US' })).toMatchObject({ code: 'TEXT_TOO_LONG' });
});

test('a draft leaves what was approved after it, can bring back a live text, and waiting changes follow', async () => {
  await change({ status: 'published' });
  const live = (await call('pull')).localizations[0];
  const [userApp] = await loadOwnerApps(owner);
  if (!userApp) throw new Error('The app is gone.');
  const nextTexts = (type: string) => {
    const [record] = service.resources
      .childrenOf({ type: 'apps', id: app.appleId }, type)
      .slice(-1);
    const [texts] = record
      ? service.resources.childrenOf(record, `${type.slice(0, -1)}Localizations`)
      : [];
    return texts?.attributes ?? {};
  };
  const send = async (subtitle: string) => {
    const fields = { subtitle };
    await saveLocalizationDraft({ userApp, locale: 'en-US', sourceLocale: 'en-US', fields });
    nextTexts('appStoreVersions').keywords = `approved,before,${subtitle}`;
    await call('pull');
    expect(await stored()).toMatchObject({ status: 'draft', subtitle, keywords: null });
    await call('publish', { locale: 'en-US' });
    expect(nextTexts('appInfos').subtitle).toBe(subtitle);
    expect(nextTexts('appStoreVersions').keywords).toBe(`approved,before,${subtitle}`);
    await call('pull');
  };
  const payload = { type: 'asc_metadata_update', field: 'subtitle', locale: 'en-US' };
  await client.from('cofounder_actions').insert({
    owner_email: owner,
    app_id: app.appleId,
    fingerprint: 'waits',
    action_type: payload.type,
    payload: { ...payload, currentValue: 'Older', proposedValue: 'Other', rationale: '' },
  });
  await send('Counts all that falls');
  const { data: waiting } = await client.from('cofounder_actions').select('payload').single();
  expect(waiting.payload).toMatchObject({ currentValue: 'Counts all that falls' });
  await send(live.subtitle);
});
