import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import {
  classifyIssueType,
  isConnectionError,
  listOpenIntegrationHealth,
  reconcileIntegrationHealth,
  recordIntegrationIssue,
  snoozeIntegrationIssue,
} from './integration-health.ts';
import { reviveConnectionRejectedActions } from './revival.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);
const ownerEmail = 'maya@lanternrow.example';

test.each([
  ['Linear session expired — reconnect to resume.', 'auth_revoked', true],
  ['Google Play: no play package name', 'config_missing', true],
  ['The title is too long', 'error', false],
  ['401, try again later', 'auth_revoked', false],
  [null, 'error', false],
])('"%s" is %s', (message, type, isOfConnection) => {
  expect([classifyIssueType(message), isConnectionError(message)]).toEqual([type, isOfConnection]);
});

test('an issue stays until its integration works, unless the owner wants to hear no more', async () => {
  const report = (last_error: string | null, enabled = true) =>
    client
      .from('cofounder_integrations')
      .upsert(
        { owner_email: ownerEmail, provider: 'linear', last_error, enabled },
        { onConflict: 'owner_email,provider' },
      );
  const listed = async () => {
    await reconcileIntegrationHealth(ownerEmail);
    return (await listOpenIntegrationHealth(ownerEmail)).map(({ status }) => status);
  };
  expect(await snoozeIntegrationIssue(ownerEmail, 'linear')).toBe(false);
  await report('Token revoked');
  expect(await listed()).toEqual(['open']);
  expect(await snoozeIntegrationIssue(ownerEmail, 'linear', 1)).toBe(true);
  expect(await listed()).toEqual([]);
  // The snooze runs out: it shows before anybody writes, and is open once it is reported again.
  await client
    .from('cofounder_integration_health')
    .update({ snoozed_until: '2026-01-01T00:00:00Z' })
    .eq('provider', 'linear');
  expect((await listOpenIntegrationHealth(ownerEmail)).map(({ status }) => status)).toEqual([
    'snoozed',
  ]);
  expect(await listed()).toEqual(['open']);
  await report('The title is too long');
  expect(await listed()).toEqual(['open']);
  await report(null);
  expect(await listed()).toEqual([]);
  await recordIntegrationIssue({ ownerEmail, provider: 'linear', message: 'x'.repeat(1500) });
  const [issue] = await listOpenIntegrationHealth(ownerEmail);
  expect(issue).toMatchObject({ issueType: 'error', message: 'x'.repeat(1000) });
});

test('what was skipped for a broken connection comes back once', async () => {
  const skip = (fingerprint: string, last_error: string | null, more: object = {}) => ({
    owner_email: ownerEmail,
    app_id: '1',
    fingerprint,
    action_type: 'linear_issue',
    payload: { type: 'linear_issue' },
    status: 'rejected',
    last_error,
    created_at: new Date().toISOString(),
    ...more,
  });
  const manyApps = Array.from({ length: 60 }, (_, app) => skip(`g${app}`, 'Token revoked'));
  await client
    .from('cofounder_actions')
    .insert([
      skip('a', 'Token revoked'),
      skip('b', 'Spend limit paused auto-execution'),
      skip('c', 'The title is too long'),
      skip('d', null),
      skip('e', 'Token revoked', { created_at: '2026-01-01T00:00:00Z' }),
      skip('f', 'Token revoked', { action_type: 'github_issue' }),
      ...manyApps,
    ]);
  expect(await reviveConnectionRejectedActions(ownerEmail, 'linear')).toBe(62);
  const { data } = await client
    .from('cofounder_actions')
    .select('fingerprint')
    .eq('status', 'proposed')
    .order('fingerprint');
  expect(data.map(({ fingerprint }) => fingerprint)).toEqual([
    'a',
    'b',
    ...manyApps.map((skipped) => skipped.fingerprint).toSorted(),
  ]);
  expect(await reviveConnectionRejectedActions(ownerEmail, 'linear')).toBe(0);
});
