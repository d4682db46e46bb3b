/*
 * Runs the listing changes against a demo App Store Connect service and then reads that service's
 * records to see what was really written. The service is started anew before each test and serves
 * the demo company's apps: one has only a released version, the other also has one in preparation.
 * Tests bring about reviews, refusals and outages by editing records or by telling the service to
 * fail a request. The last cases check version numbering and text lengths without the service.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ActionOf } from '#common/action-schemas.ts';
import type { StoreAccount } from '#common/store-accounts.ts';
import { clampAtWordBoundary, findLocalizationLimitViolations } from '#common/store-text-check.ts';
import { safePublicFetch } from '#server/safe-public-fetch.ts';
import { setStoreAccountSource } from '#server/store-accounts.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../../demo/app-store-connect.ts';
import { createCompany } from '../../../../demo/company.ts';
import {
  analyzeNeedsEditableVersion,
  executeAscMetadataUpdate,
  executeAscPpoExperimentCreateAction,
  executeAscVersionCreate,
  publishAscLocalization,
} from './changes.ts';
import { pullAppPages } from './pages.ts';
import { nextAscVersionString } from './versions.ts';

// With `spy`, the real function stays in place until a test sets an implementation, as the two
// experiment tests do to supply pictures.
vi.mock('#server/safe-public-fetch.ts', { spy: true });

const OWNER = 'maya@lanternrow.example';
const company = createCompany({ days: 2 });
/** Of the second the next version is in preparation. */
const [released = '', prepared = ''] = company.apps.map((app) => app.appleId);

let service: AppStoreConnectService;
// The stubbed variables and the stored account both come from the service just started, so they
// have to be set again for each test. The function returned at the end is run by Vitest as the
// cleanup.
beforeEach(async () => {
  service = await startAppStoreConnect(company);
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
  // Only the members needed here are filled in, hence the cast by way of unknown.
  const account = { ...service.credentials, savedAt: null, syncs: [] } as unknown as StoreAccount;
  setStoreAccountSource({ storeAccounts: async () => [account], storeConnections: async () => [] });
  return () => service.close();
});

/** Each version's texts as "en-US: text", the live one's first. */
function texts(appId: string, type: 'appInfos' | 'appStoreVersions', attribute: string) {
  const parts = service.resources.childrenOf({ type: 'apps', id: appId }, type);
  const below = type === 'appInfos' ? 'appInfoLocalizations' : 'appStoreVersionLocalizations';
  // One inner list per app information or version, so the length of the result also tells how many
  // versions exist.
  return parts.map((part) =>
    service.resources
      .childrenOf(part, below)
      .map(({ attributes }) => `${attributes.locale}: ${attributes[attribute]}`),
  );
}

/**
 * Passes no locale, so these writes rely on the default, en-US.
 */
const write = (appId: string, field: 'subtitle' | 'keywords' | 'promotional_text', text: string) =>
  executeAscMetadataUpdate(OWNER, appId, { field, proposedValue: text });

test('a subtitle goes into the next version, which is made when there is none', async () => {
  const { detail, previousValue } = await write(released, 'subtitle', 'Tides at a glance');
  expect(detail).toMatch(
    /^Created iOS version 2\.1\.1 .+ once version 2\.1\.1 is released\. https:/,
  );
  expect(previousValue).toBe(company.apps[0]?.subtitle);
  // The live app information keeps its subtitle, and the new text stands only in the second
  // record, which came with the new version.
  expect(texts(released, 'appInfos', 'subtitle')).toEqual([
    [`en-US: ${company.apps[0]?.subtitle}`],
    ['en-US: Tides at a glance'],
  ]);

  // The whole sentence is compared, which also shows that no "Created iOS version" stands before
  // it: 3.3.0 existed already.
  expect((await write(prepared, 'subtitle', 'Calm plants')).detail).toBe(
    `It shows in the App Store once version 3.3.0 is released. https://appstoreconnect.apple.com/apps/${prepared}/distribution/ios/version/inflight`,
  );
  expect(texts(prepared, 'appInfos', 'subtitle')[1]).toEqual(['en-US: Calm plants']);
});

test('the next version is found behind hundreds of earlier ones', async () => {
  const app = { type: 'apps', id: released };
  // Adds versions 1.0.0 to 1.0.209, enough that reading just the beginning of a long list could
  // miss the one in preparation.
  for (const patch of Array(210).keys()) {
    const appStoreState = 'REPLACED_WITH_NEW_VERSION';
    const version = { appStoreState, platform: 'IOS', versionString: `1.0.${patch}` };
    service.resources.add('appStoreVersions', version, app);
  }
  // The first write creates 2.1.1 behind all the others; the second has to find it again and still
  // name the same number.
  await write(released, 'subtitle', 'Tides');
  expect((await write(released, 'subtitle', 'Tides at a glance')).detail).toContain(
    'It shows in the App Store once version 2.1.1 is released.',
  );
});

test('a language that the app lacks is added as a whole, and never by one text', async () => {
  const german = { proposedValue: 'pflanzen,garten', locale: 'de-DE' };
  // Each field takes another way to the same refusal: keywords fail at the version, the subtitle
  // at the app information, and the promotional text falls back from the live version to the next
  // one.
  for (const field of ['keywords', 'subtitle', 'promotional_text'] as const) {
    const update = executeAscMetadataUpdate(OWNER, prepared, { field, ...german });
    await expect(update).rejects.toThrow("one text alone can't add a language");
  }
  // Only keywords are given. The checks below show that the support address and the app's name
  // come along, and that the live version gets no German.
  await publishAscLocalization(OWNER, prepared, 'de-DE', { keywords: 'pflanzen,garten' });
  const [english = ''] = texts(prepared, 'appStoreVersions', 'keywords')[0] ?? [];
  expect(texts(prepared, 'appStoreVersions', 'keywords')).toEqual([
    [english],
    [english, 'de-DE: pflanzen,garten'],
  ]);
  expect(texts(prepared, 'appStoreVersions', 'supportUrl')[1]?.at(-1)).toMatch(/^de-DE: https:/);
  expect(texts(prepared, 'appInfos', 'name')[1]?.at(-1)).toBe('de-DE: Pocket Orchard');
  // "de" means the same language.
  await publishAscLocalization(OWNER, prepared, 'de', { keywords: 'blumen' });
  expect(texts(prepared, 'appStoreVersions', 'keywords')[1]?.at(-1)).toBe('de-DE: blumen');
});

test('only the promotional text shows without a release', async () => {
  // Unlike a subtitle, keywords don't create a version when none is in preparation.
  await expect(write(released, 'keywords', 'tide')).rejects.toThrow('Create a new version draft');
  // The same app gives a different error here, because the length is checked before any version is
  // looked up: 101 characters are one over the limit of 100.
  await expect(write(released, 'keywords', 'x'.repeat(101))).rejects.toThrow(
    "keywords is 101 characters — Apple's limit is 100 (1 over)",
  );
  const { detail } = await write(prepared, 'promotional_text', 'Spring is here');
  expect(detail).toBe('It shows in the App Store now.');
  // The live version and the one in preparation both get the text; otherwise the next release
  // would bring back the old one.
  const all = [['en-US: Spring is here'], ['en-US: Spring is here']];
  expect(texts(prepared, 'appStoreVersions', 'promotionalText')).toEqual(all);

  // Even with this option on, a promotional text alone creates no version: the list at the end
  // still has a single entry.
  const ensureEditableVersion = true;
  const promotion = publishAscLocalization(
    OWNER,
    released,
    'en-US',
    { promotionalText: 'Sail on' },
    { ensureEditableVersion },
  );
  expect(await promotion).toMatchObject({ detail });
  expect(texts(released, 'appStoreVersions', 'promotionalText')).toEqual([['en-US: Sail on']]);
});

test('while a version is in review only the promotional text changes, there too', async () => {
  const app = { type: 'apps', id: prepared };
  for (const type of ['appInfos', 'appStoreVersions']) {
    const next = service.resources.childrenOf(app, type).at(-1);
    // App information and versions are handled by one loop, so both attributes are set on either
    // kind of record. The last record is the one in preparation, as the live one comes first.
    if (next) next.attributes.appStoreState = next.attributes.state = 'WAITING_FOR_REVIEW';
  }
  await write(prepared, 'promotional_text', 'Spring is here');
  const both = [['en-US: Spring is here'], ['en-US: Spring is here']];
  expect(texts(prepared, 'appStoreVersions', 'promotionalText')).toEqual(both);
  const reason = /^Version 3.3.0 is in review/;
  await expect(write(prepared, 'keywords', 'tide')).rejects.toThrow(reason);
  await expect(write(prepared, 'subtitle', 'Tides')).rejects.toThrow(reason);
  // Mixing in keywords makes the publication need the version, which is locked. The refusal has to
  // come before the promotional text goes live, so "Spring is here" must still be there
  // afterwards.
  const page = { promotionalText: 'Too early', keywords: 'tide' };
  const options = { ensureEditableVersion: true };
  const published = publishAscLocalization(OWNER, prepared, 'en-US', page, options);
  await expect(published).rejects.toThrow(reason);
  expect(texts(prepared, 'appStoreVersions', 'promotionalText')).toEqual(both);
  expect(await pullAppPages(OWNER, prepared)).toMatchObject({ nextStep: 'it is in review' });
});

test('a version that App Review has refused says so, and takes other texts', async () => {
  const app = { type: 'apps', id: prepared };
  for (const type of ['appInfos', 'appStoreVersions']) {
    const next = service.resources.childrenOf(app, type).at(-1);
    // A refused version counts as editable, unlike one in review, so the publication below works
    // without asking for a version to be ensured.
    if (next) next.attributes.appStoreState = next.attributes.state = 'REJECTED';
  }
  const nextStep = expect.stringContaining('refused it, so see why');
  expect(await pullAppPages(OWNER, prepared)).toMatchObject({ nextVersion: '3.3.0', nextStep });
  const changed = { title: 'Orchard', keywords: 'plants' };
  const { detail } = await publishAscLocalization(OWNER, prepared, 'en-US', changed);
  expect(detail).toMatch(/version 3.3.0: App Review has refused it/);
});

test('a new version stands even when its notes are refused', async () => {
  const version = { versionString: '2.5', whatsNew: ' Wind. ' };
  // A 409 is a lasting refusal, so the call succeeds and tells about the notes in its detail. The
  // outage in the next test throws instead.
  service.fail({ on: 'appStoreVersionLocalizations', status: 409 });
  const { detail } = await executeAscVersionCreate(OWNER, released, version);
  expect(detail).toMatch(/^The version is there, but its What's New text isn't: /);
  // Two entries: the released version and the new one, which was kept.
  expect(texts(released, 'appStoreVersions', 'whatsNew')).toHaveLength(2);
});

test('notes that an outage kept back follow when the version is approved again', async () => {
  const approve = (whatsNew: string) =>
    executeAscVersionCreate(OWNER, released, { versionString: '2.5', whatsNew });
  // Only the change of the notes fails, so version 2.5 has been created by the time the call
  // throws.
  service.fail({ on: 'PATCH /v1/appStoreVersionLocalizations', status: 503 });
  await expect(approve('Wind.')).rejects.toThrow();
  // The same approval finds 2.5 without notes and fills them in, rather than creating the version
  // a second time.
  await approve('Wind.');
  expect(texts(released, 'appStoreVersions', 'whatsNew')[1]).toEqual(['en-US: Wind.']);
  // With "Wind." in place, other notes don't match, so the call tries to create 2.5 anew and is
  // refused. The count stays at two.
  await expect(approve('Other notes.')).rejects.toThrow();
  expect(texts(released, 'appStoreVersions', 'whatsNew')).toHaveLength(2);
});

test('a language is published as a whole, and the live texts stay what they are', async () => {
  // The title belongs to the app information and the keywords to the version, so both records are
  // involved. The blank notes count as not given.
  const french = { title: 'Marées', keywords: 'marée', whatsNew: ' ' };
  const need = analyzeNeedsEditableVersion(service.credentials, released, 'fr-FR', french);
  expect(await need).toMatchObject({ suggestedVersionString: '2.1.1' });
  // Without ensuring a version both parts fail, and the message joins the two reasons with a bar,
  // the app information first.
  const refusal = publishAscLocalization(OWNER, released, 'fr-FR', french);
  await expect(refusal).rejects.toThrow(/^app info \(fr-FR\): .+ \| version \(fr-FR\): /);

  const ensureEditableVersion = true;
  const published = publishAscLocalization(OWNER, released, 'fr-FR', french, {
    ensureEditableVersion,
  });
  expect(await published).toMatchObject({ createdVersionString: '2.1.1' });
  expect(texts(released, 'appInfos', 'name')[1]).toContain('fr-FR: Marées');
  const { name: title, subtitle } = company.apps[0] ?? {};
  const english = { locale: 'en-US', title, subtitle };
  // French appears only in the latest texts. The live page still has English alone, with its own
  // notes, while the new version's English notes are empty.
  expect(await pullAppPages(OWNER, released)).toMatchObject({
    live: [{ ...english, whatsNew: 'Small improvements.' }],
    latest: [
      { ...english, whatsNew: null },
      { locale: 'fr-FR', title: 'Marées', keywords: 'marée' },
    ],
    nextVersion: '2.1.1',
  });
});

test('an experiment gets its pictures and waits for App Review', async () => {
  const picture = Buffer.from('a picture in two parts');
  // Makes a new Response for each call, since a body can be read only once.
  vi.mocked(safePublicFetch).mockImplementation(async () => new Response(picture));
  const action: ActionOf<'ppo_experiment_create'> = {
    type: 'ppo_experiment_create',
    name: 'Wind first',
    assetType: 'screenshots',
    trafficProportion: 50,
    hypothesis: 'Wind sells.',
    treatments: [
      { name: 'Plain' },
      {
        name: 'Wind',
        screenshots: [
          { locale: 'en-US', displayType: 'APP_IPHONE_67', imageUrls: ['https://a.example/1.png'] },
        ],
      },
    ],
  };
  const { externalId, detail } = await executeAscPpoExperimentCreateAction(OWNER, released, action);
  // The start is refused until App Review has approved the experiment, yet the call succeeds and
  // says what to do next.
  expect(detail).toMatch(
    /^Created PPO experiment "Wind first" with 2 treatment\(s\)\. It can start/,
  );
  expect(service.resources.get('appStoreVersionExperiments', externalId)).toBeDefined();
  expect(service.resources.all('appScreenshots')[0]?.attributes).toMatchObject({
    fileName: expect.stringMatching(/^treatment-.+-1\.png$/),
    assetDeliveryState: { state: 'COMPLETE' },
  });
});

test('another try of an experiment goes on where the first ended', async () => {
  const picture = Buffer.from('a picture');
  const screenshots = { locale: 'en-US', displayType: 'APP_IPHONE_67' };
  const imageUrls = ['https://a.example/1.png', 'https://a.example/2.png'];
  const action: ActionOf<'ppo_experiment_create'> = {
    type: 'ppo_experiment_create',
    name: 'Wind first',
    assetType: 'screenshots',
    trafficProportion: 50,
    hypothesis: 'Wind sells.',
    treatments: [{ name: 'Wind', screenshots: [{ ...screenshots, imageUrls }] }],
  };
  const attempt = () => executeAscPpoExperimentCreateAction(OWNER, released, action);
  const count = (type: string) => service.resources.all(type).length;

  // When a picture can't be fetched, no experiment may be left behind.
  vi.mocked(safePublicFetch).mockImplementation(async () => new Response(null, { status: 404 }));
  await expect(attempt()).rejects.toThrow('Could not fetch variant image (404)');
  expect(count('appStoreVersionExperiments')).toBe(0);

  vi.mocked(safePublicFetch).mockImplementation(async () => new Response(picture));
  // Here the failure comes after the experiment was created, so the error has to say that a draft
  // remains.
  service.fail({ on: 'appScreenshotSets', status: 409 });
  await expect(attempt()).rejects.toThrow(/\(experiment .+ left as a draft\)$/);
  // The first of these calls continues the draft, and the second finds everything done. One
  // experiment, one treatment and two pictures, one for each address, show that neither made
  // duplicates.
  await attempt();
  await attempt();
  expect(count('appStoreVersionExperiments')).toBe(1);
  expect(count('appStoreVersionExperimentTreatments')).toBe(1);
  expect(count('appScreenshots')).toBe(2);
});

// Parts are compared as numbers, so 2.10 ranks above 2.3 and leads to 2.11, and 2.3.9 is followed
// by 2.3.10. A lone "3" gets a second part, and a list without a usable number starts at 1.0.
test.each([
  [[], '1.0'],
  [['beta'], '1.0'],
  [['3'], '3.1'],
  [['2.3', '2.10'], '2.11'],
  [['2.3.9', '2.3'], '2.3.10'],
])('after %j comes %s', (versions, next) => {
  expect(nextAscVersionString(versions)).toBe(next);
});

test('what is too long is cut between words', () => {
  expect(findLocalizationLimitViolations({ title: 'x'.repeat(31), subtitle: null })).toEqual([
    { field: 'title', charCount: 31, maxChars: 30, overBy: 1 },
  ]);
  // Sixteen characters would end inside "surf", so the cut goes back to the last whole word and
  // drops the comma too. The single word of 40 letters below has no such place and is cut at
  // exactly 30.
  expect(clampAtWordBoundary('tide charts, surf forecast', 16)).toBe('tide charts');
  expect(clampAtWordBoundary('x'.repeat(40), 30)).toHaveLength(30);
});
