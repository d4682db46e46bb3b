import { beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import {
  deleteLocalization,
  hasDraft,
  isLive,
  listLocalizations,
  upsertLocalization,
} from './store.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);
vi.mock('#renderer/data/session.ts', () => ({
  get supabase() {
    return client;
  },
}));

const [app, user] = [crypto.randomUUID(), crypto.randomUUID()];

test('a saved text makes a draft of its language, and all else stays', async () => {
  const live = { user_app_id: app, user_id: user, locale: 'de-DE', title: 'Gezeiten' };
  const published_at = '2026-05-04T10:00:00+00:00';
  await client
    .from('app_localizations')
    .insert({ ...live, keywords: 'ebbe', status: 'published', source: 'import', published_at });
  const saved = await upsertLocalization(app, user, 'de-DE', { title: 'Ebbe und Flut' });
  expect(saved).toMatchObject({ title: 'Ebbe und Flut', keywords: 'ebbe', source: 'user' });
  expect([isLive(saved), hasDraft(saved)]).toEqual([true, true]);

  const added = await upsertLocalization(app, user, 'ja', { title: '潮汐' });
  expect([isLive(added), hasDraft(added)]).toEqual([false, true]);
  await deleteLocalization(added.id);
  await deleteLocalization(saved.id);
  expect((await listLocalizations(app)).map(({ locale }) => locale)).toEqual(['de-DE']);
});
