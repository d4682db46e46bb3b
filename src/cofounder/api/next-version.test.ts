import { afterAll, expect, test, vi } from 'vitest';

// The configuration reads the key when it loads.
vi.hoisted(() => {
  process.env.OPENAI_API_KEY = 'lanternrow-model-key';
});

import type { StoreAccount } from '#common/store-accounts.ts';
import { ascRawFetch } from '#integrations/app-store-connect/client/request.ts';
import { NO_TEXTS } from '#integrations/growth/localization/drafts.ts';
import { importStorePages } from '#integrations/growth/localization/store-pages.ts';
import { publishStoreTexts } from '#integrations/growth/localization/store-texts.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { setCofounderJobRunner } from '#server/jobs.ts';
import { loadOwnerApps } from '#server/owner-apps.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import { startAppStoreConnect } from '../../../demo/app-store-connect.ts';
import { startAppStoreLookup } from '../../../demo/app-store-lookup.ts';
import { addNextVersion } from '../../../demo/app-store-versions.ts';
import { createCompany } from '../../../demo/company.ts';
import { startModelProviders } from '../../../demo/model-providers.ts';
import { reviewAction } from '../actions/action-review.ts';
import { executeAsoLocalizationMission } from '../agents/aso-localization-mission/run.ts';
import { queueChatProposal } from '../chat/ask-tools-proposals.ts';
import { testApi } from './test-api.ts';

const { client, db } = await testDatabase('hosted');
const company = createCompany({ days: 2 });
const services = await Promise.all([
  startModelProviders(),
  startAppStoreLookup(company),
  startAppStoreConnect(company),
]);
const [models, , connect] = services;
for (const [name, value] of services.flatMap((one) => Object.entries(one.variables))) {
  vi.stubEnv(name, value);
}
const account = { ...connect.credentials, savedAt: null, syncs: [] } as unknown as StoreAccount;
setStoreAccountSource({
  storeAccounts: async ({ provider }) => (provider === 'app_store_connect' ? [account] : []),
  storeConnections: async () => [{ provider: 'app_store_connect', savedAt: null }],
});
setCofounderJobRunner({
  kind: 'local',
  supports: () => true,
  trigger: async () => ({ id: 'job' }),
});
afterAll(() => Promise.all(services.map((service) => service.close())));

const ownerEmail = 'maya@lanternrow.example';
const { call } = testApi(ownerEmail);
const [app] = company.apps;
if (!app) throw new Error('The company has no app.');
const appId = app.appleId;
const { resources } = connect;

/** A version's own record, or that of the app's information beside it. */
const newest = (type: 'appStoreVersions' | 'appInfos') => {
  const record = resources.childrenOf({ type: 'apps', id: appId }, type).at(-1);
  if (!record) throw new Error(`The app has no ${type}.`);
  return record;
};
const pagesOf = (type: 'appStoreVersions' | 'appInfos') =>
  resources.childrenOf(newest(type), `${type.slice(0, -1)}Localizations`);

/** In three languages, of which the owner has written the notes of 2.2.0. */
function prepareNextVersion() {
  for (const type of ['appStoreVersions', 'appInfos'] as const) {
    const [english] = pagesOf(type);
    for (const locale of ['de-DE', 'ja']) {
      const attributes = { ...english?.attributes, locale };
      resources.add(`${type.slice(0, -1)}Localizations`, attributes, newest(type));
    }
  }
  const resource = resources.get('apps', appId);
  if (resource && app) addNextVersion(resources, resource, app);
  for (const { attributes } of pagesOf('appStoreVersions')) {
    attributes.whatsNew = `Faster charts, in ${attributes.locale}`;
  }
}

/** As the owner does it in App Store Connect. */
async function submitForReview() {
  const send = (path: string, data: object, method = 'POST') =>
    ascRawFetch<{ id: string }>(connect.credentials, path, { method, body: { data } });
  const related = (type: string, id = '') => ({ data: { type, id } });
  const { data: submission } = await send('/reviewSubmissions', {
    type: 'reviewSubmissions',
    relationships: { app: related('apps', appId) },
  });
  await send('/reviewSubmissionItems', {
    type: 'reviewSubmissionItems',
    relationships: {
      reviewSubmission: related('reviewSubmissions', submission?.id),
      appStoreVersion: related('appStoreVersions', newest('appStoreVersions').id),
    },
  });
  const attributes = { submitted: true };
  const change = { type: 'reviewSubmissions', id: submission?.id, attributes };
  await send(`/reviewSubmissions/${submission?.id}`, change, 'PATCH');
}

test('the next version is submitted with every text that the owner approved last', async () => {
  const userId = crypto.randomUUID();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, ownerEmail]);
  const row = { user_id: userId, app_id: Number(appId), app_name: app.name, platform: 'ios' };
  await client.from('user_apps').insert(row);
  prepareNextVersion();
  const [first = '', ...kept] = String(pagesOf('appStoreVersions')[0]?.attributes.keywords).split(
    ',',
  );

  const approve = async (actionId: string) => {
    const decision = { ownerEmail, actionId, appIds: [appId], decision: 'approved' as const };
    expect(await reviewAction(decision)).toMatchObject({ result: { status: 'applied' } });
  };
  const select = async (selection: object): Promise<string> => {
    const given = { appId, locale: 'en-US', ...selection };
    return (await call('POST', '/aso-review/apply', given)).results[0].actionId;
  };
  await approve(await select({ add: ['moon phase'], remove: [first] }));
  await select({ add: ['boat'] });
  await approve(await select({ add: ['sail'] }));
  // What was applied before is a change again once the field says something else.
  await approve(await select({ remove: ['sail'] }));
  await approve(await select({ add: ['sail'] }));

  models.rules.push(({ question }) => {
    const locale = /into the locale "(.+?)"/.exec(question)?.[1];
    const texts = { title: `Tides ${locale}`, subtitle: null, keywords: 'tide', description: null };
    const notes = question.includes('Faster charts') ? `Charts ${locale}` : null;
    const translated = { ...texts, promotional_text: null, whats_new: notes };
    return locale ? { text: JSON.stringify(translated) } : undefined;
  });
  const localize = async (targetLocales: string[]) => {
    const { mission } = await call('POST', '/missions', { appId, targetLocales });
    await call('POST', `/missions/${mission.id}/approve`);
    return (await executeAsoLocalizationMission(mission.id, 'job')).summary;
  };
  expect(await localize(['fr-FR', 'it'])).toBe(
    'Sent 2 locale(s) to App Store Connect: fr-FR, it (all verified there). They go live with version 2.2.0: submit it in App Store Connect.',
  );

  const [ownApp] = await loadOwnerApps(ownerEmail);
  if (!ownApp) throw new Error('The app is gone.');
  await client
    .from('app_localizations')
    .update({ title: 'Marées', status: 'draft', source: 'user' })
    .eq('locale', 'fr-FR');
  await publishStoreTexts(ownerEmail, ownApp, 'fr-FR');
  expect(await localize(['fr-FR', 'it'])).toMatch(/^All target locales are already on App Store/);

  const queued = await queueChatProposal({
    ownerEmail,
    appId,
    action: {
      type: 'asc_metadata_update',
      field: 'promotional_text',
      locale: 'en-US',
      proposedValue: 'Spring tides are here',
      rationale: '',
    },
  });
  await approve(queued.ok ? queued.actionId : '');

  await submitForReview();
  expect(newest('appStoreVersions').attributes).toMatchObject({
    versionString: '2.2.0',
    appStoreState: 'WAITING_FOR_REVIEW',
  });
  const texts = (type: 'appStoreVersions' | 'appInfos', name: string) =>
    Object.fromEntries(
      pagesOf(type).map(({ attributes }) => [attributes.locale, attributes[name]]),
    );
  expect(texts('appInfos', 'name')).toEqual({
    'en-US': app.name,
    'de-DE': app.name,
    ja: app.name,
    'fr-FR': 'Marées',
    it: 'Tides it',
  });
  expect(texts('appStoreVersions', 'keywords')['en-US']).toBe(
    [...kept, 'moon phase', 'boat', 'sail'].join(),
  );
  expect(texts('appStoreVersions', 'promotionalText')['en-US']).toBe('Spring tides are here');
  expect(texts('appStoreVersions', 'whatsNew')).toEqual({
    'en-US': 'Faster charts, in en-US',
    'de-DE': 'Faster charts, in de-DE',
    ja: 'Faster charts, in ja',
    'fr-FR': 'Charts fr-FR',
    it: 'Charts it',
  });

  // The tides are over.
  const draft = async (changed: object) => {
    const english = client.from('app_localizations').update({ ...NO_TEXTS, ...changed });
    await english.eq('locale', 'en-US');
    return publishStoreTexts(ownerEmail, ownApp, 'en-US');
  };
  const emptied = { promotional_text: '', status: 'draft', source: 'user' };
  await expect(draft({ ...emptied, keywords: '' })).rejects.toThrow('in each language: keywords');
  await draft(emptied);
  expect(texts('appStoreVersions', 'promotionalText')['en-US']).toBeNull();
  await importStorePages(ownerEmail, ownApp);
  const { data: rows } = await client.from('app_localizations').select().eq('locale', 'en-US');
  expect(rows).toMatchObject([{ promotional_text: null, status: 'published' }]);
});
