import { expect, test, vi } from 'vitest';
import { createCompany } from '../../../demo/company.ts';
import { startGooglePlayStore } from '../../../demo/google-play-store.ts';
import { getOrFetchApp } from './google-play.ts';

test('a listing that was read counts also where there is no database to keep it', async () => {
  const company = createCompany({ days: 2 });
  const store = await startGooglePlayStore(company);
  for (const [name, value] of Object.entries(store.variables)) vi.stubEnv(name, value);
  const app = company.apps.find(({ packageName }) => packageName);
  expect(await getOrFetchApp(app?.packageName ?? '')).toMatchObject({ title: app?.name });
  vi.unstubAllEnvs();
  await store.close();
});
