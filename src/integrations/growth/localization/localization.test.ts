import { beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import {
  createLocalizationJob,
  getLocalizationJob,
  markLocalizationJobCompleted,
} from '../../hosted/localization-jobs.ts';
import { resolveUserAppByAppleId, saveLocalizationDraft } from './drafts.ts';
import { translateMetadata } from './metadata-translation.ts';
import {
  saveMetadataActionAsLocalizationDraft,
  saveVersionActionAsOrvantaDraft,
} from './store-action-drafts.ts';

const { client, db, clear } = await testDatabase('hosted');
const OWNER = 'maya@lanternrow.example';
const userId = crypto.randomUUID();

beforeEach(async () => {
  await clear();
  await db.query('insert into auth.users (id, email) values ($1, $2)', [userId, OWNER]);
  const texts = { app_name: 'Tidewatch', subtitle: 'Tides', description: 'The sea.' };
  await client.from('user_apps').insert({ user_id: userId, app_id: 7, ...texts });
});

const update = (locale: string, proposedValue: string) =>
  saveMetadataActionAsLocalizationDraft(OWNER, '7', {
    type: 'asc_metadata_update',
    field: 'subtitle',
    rationale: '',
    proposedValue,
    locale,
  });
const rows = async () => (await client.from('app_localizations').select()).data;

test('a change that stays here is a draft with all else that is known', async () => {
  expect(await update('en-US', 'Tides and surf')).toBe('draft:en-US:subtitle');
  const draft = { title: 'Tidewatch', subtitle: 'Tides and surf', description: 'The sea.' };
  expect(await rows()).toMatchObject([
    { ...draft, keywords: null, status: 'draft', source: 'cofounder', user_id: userId },
  ]);

  const userApp = await resolveUserAppByAppleId(OWNER, '7');
  if (!userApp) throw new Error('The app is gone.');
  const fields = { keywords: 'tide', subtitle: null };
  await saveLocalizationDraft({ userApp, locale: 'en-US', sourceLocale: 'en-US', fields });
  expect(await rows()).toMatchObject([{ ...draft, keywords: 'tide' }]);

  await client.from('app_localizations').update({ source: 'user' }).eq('locale', 'en-US');
  await expect(update('en-US', 'Mine no more')).rejects.toThrow('a draft of your own for en-US');
  expect(await rows()).toMatchObject([draft]);
});

test('a version that stays here is the next one of the plan', async () => {
  const version = { type: 'asc_version_create' as const, versionString: '2.2', rationale: 'Why' };
  const reference = await saveVersionActionAsOrvantaDraft(OWNER, '7', version);
  await saveVersionActionAsOrvantaDraft(OWNER, '7', { ...version, whatsNew: 'Wind' });
  const { data } = await client.from('app_versions').select().order('version_number');
  expect(reference).toBe(`version-draft:${data[0]?.id}`);
  expect(data.map(({ version_number, notes }) => [version_number, notes])).toEqual([
    [1, 'Proposed ASC version: 2.2\n\nRationale: Why'],
    [2, "Proposed ASC version: 2.2\n\nWhat's New:\nWind\n\nRationale: Why"],
  ]);
  await expect(saveVersionActionAsOrvantaDraft(OWNER, '8', version)).rejects.toThrow('not tracked');
});

const NOTHING = {
  title: null,
  subtitle: null,
  keywords: null,
  promotional_text: null,
  description: null,
  whats_new: null,
};

test('a translation that is too long is asked for once more, then cut', async () => {
  const long = { ...NOTHING, subtitle: 'Gezeiten, Wellen, Wind und Mond' };
  const ask = vi.fn(async (_question: { prompt: string }) => long);
  const translation = { source: { subtitle: 'Tides' }, targetLocale: 'de-DE', ask };
  expect(await translateMetadata(translation)).toEqual({
    ...NOTHING,
    subtitle: 'Gezeiten, Wellen, Wind und',
  });
  const [first, second] = ask.mock.calls.map(([{ prompt }]) => prompt);
  expect(first).toContain('Source metadata (en-US):\nSubtitle: Tides\n');
  expect(second).toContain('- subtitle: 31 characters, at most 30 are allowed (1 too many)');
  const nothing = translateMetadata({ ...translation, source: NOTHING });
  await expect(nothing).rejects.toThrow('No source metadata');
});

test('a job tells how it went', async () => {
  const job = { ownerEmail: OWNER, appAppleId: '7', userAppId: null, sourceLocale: 'en-US' };
  await createLocalizationJob({ jobId: 'j', ...job, locales: ['de-DE'], publish: false });
  await markLocalizationJobCompleted('j', { 'de-DE': 'saved' });
  expect(await getLocalizationJob('j')).toMatchObject({
    ...job,
    status: 'completed',
    results: { 'de-DE': 'saved' },
  });
  expect(await getLocalizationJob('k')).toBeNull();
});
