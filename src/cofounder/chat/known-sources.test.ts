import { expect, test } from 'vitest';
import { setOwnerAnalytics } from '#server/owner-analytics.ts';
import { knownSources } from './known-sources.ts';

test.each([
  ['is known to be missing', async () => false, false],
  ['is there', async () => true, true],
  ['can’t be read', async () => Promise.reject(new Error('The keychain is closed.')), true],
  ['doesn’t answer', () => new Promise<boolean>(() => undefined), true],
])('a source that %s', async (_, hasAnalytics, isOffered) => {
  setOwnerAnalytics({ hasAnalytics, analytics: () => Promise.reject(new Error('not asked')) });
  expect(await knownSources('ida@example.com')).toMatchObject({ hasAnalytics: isOffered });
  setOwnerAnalytics(null);
});
