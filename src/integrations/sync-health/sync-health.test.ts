import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { createCompany } from '../../../demo/company.ts';
import { startResend } from '../../../demo/resend.ts';
import { ascStreamGapReason, describeAscOwnerFixes } from './asc-owner-fixes.ts';
import {
  getProbeCache,
  isAscIncrementalDue,
  listSyncHealthRows,
  markCredentialsSaved,
  setProbeCache,
} from './cloud-syncs.ts';
import { classifySyncError, extractHttpStatus, permanentBackoffMs } from './error-class.ts';
import { buildSyncFailedEmail } from './sync-failed-emails.ts';
import { recordSyncDegraded, recordSyncFailure, recordSyncSuccess } from './sync-health.ts';

const { client, clear } = await testDatabase();
const company = createCompany({ days: 2 });
const resend = await startResend(company);
const owner = company.ownerEmail;
for (const [name, value] of Object.entries(resend.variables)) vi.stubEnv(name, value);
vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
afterAll(async () => {
  vi.unstubAllEnvs();
  await resend.close();
});
beforeEach(async () => {
  await clear();
  resend.emails.length = 0;
});

async function connectMail() {
  const { encryptCredentials } = await import('#server/integration-credentials.ts');
  await client.from('cofounder_integrations').insert({
    owner_email: owner,
    provider: 'email',
    encrypted_credentials: encryptCredentials({ apiKey: resend.apiKey }),
    config: { fromAddress: `briefs@${resend.verifiedDomain}` },
  });
}

const REVOKED = { message: 'Apple did not accept your App Store Connect API key.', kind: 'auth' };
const fail = (error: unknown = REVOKED) => recordSyncFailure(owner, 'asc', 'metrics', error);
const health = async () =>
  (await client.from('integration_sync_health').select().eq('stream', 'metrics').maybeSingle())
    .data;

test('a revoked key is told once, with the second refusal, and again after it had worked', async () => {
  await connectMail();
  expect(await fail()).toEqual({
    errorClass: 'permanent',
    nextRetryAt: null,
    recorded: true,
    notified: false,
  });
  const first = await health();
  expect(first).toMatchObject({ status: 'failing', needs_full_resync: true });
  expect([(await fail()).notified, (await fail()).notified]).toEqual([true, false]);
  expect(await health()).toMatchObject({
    status: 'blocked',
    consecutive_failures: 3,
    first_failed_at: first?.first_failed_at,
  });
  expect(resend.emails).toMatchObject([
    { subject: 'Action needed: your Sales & Trends sync stopped' },
  ]);

  await recordSyncSuccess(owner, 'asc', 'metrics', { isResynced: true });
  expect(await health()).toMatchObject({
    ...{ status: 'ok', last_error: null, first_failed_at: null, needs_full_resync: false },
  });
  for (const notified of [false, true]) expect(await fail()).toMatchObject({ notified });
  expect(resend.emails).toHaveLength(2);
});

test('whoever could not be written to hears of it once mail works', async () => {
  await fail();
  expect(await fail()).toMatchObject({ recorded: true, notified: false });
  await connectMail();
  expect(await fail()).toMatchObject({ notified: true });
});

test('a passing failure is nobody’s task, and a run that lost a part has data all the same', async () => {
  await connectMail();
  for (let round = 0; round < 3; round += 1) {
    await fail({ message: 'Apple has a problem of its own.', kind: 'unavailable' });
  }
  expect(await health()).toMatchObject({ status: 'failing', next_retry_at: null });
  await recordSyncDegraded(owner, 'asc', 'metrics', { message: 'Sales of 3 days: HTTP 500' });
  const degraded = await health();
  expect(degraded).toMatchObject({ status: 'degraded', consecutive_failures: 1 });
  expect(degraded?.last_success_at).toBe(degraded?.last_attempt_at);
  expect(resend.emails).toEqual([]);
});

test.each([
  ['asc', 'Authentication credentials are missing or invalid. (401)', 'permanent'],
  ['asc', { status: 401, message: 'Unauthorized' }, 'unknown'],
  ['asc', { status: 404, message: 'Not there' }, 'unknown'],
  ['google_play', { status: 404, message: 'Not there' }, 'permanent'],
  ['google_play', 'invalid_grant: Invalid JWT Signature.', 'permanent'],
  ['google_play', 'invalid_grant: Token must be within a reasonable timeframe', 'transient'],
  ['revenuecat', { kind: 'rate_limit', message: 'x' }, 'transient'],
  ['revenuecat', { statusCode: 503, message: 'HTTP 404' }, 'transient'],
])('of %s the error %o is %s', (provider, error, expected) => {
  expect(classifySyncError(provider, error)).toBe(expected);
});

test.each([
  [{ status: 42, message: 'Failed (429)' }, 429],
  ['the status code: 500', 500],
  ['status 999', null],
])('%o has the status %s', (error, status) => {
  expect(extractHttpStatus(error)).toBe(status);
});

test('a sync that only its owner can mend waits longer each time, a week at most', () => {
  const days = [1, 2, 3, 4, 5, 9].map((count) => (permanentBackoffMs(count) ?? 0) / 86_400_000);
  expect(days).toEqual([0, 1, 2, 4, 7, 7]);
});

test('mails name the error, what mends it, and a page only where there is one', async () => {
  const notice = { ownerEmail: owner, message: 'Access <b>denied</b> & gone', provider: 'asc' };
  const analytics = await buildSyncFailedEmail({ ...notice, stream: 'analytics' });
  expect(analytics.text?.match(/•/g)).toHaveLength(4);
  expect(analytics.text).toContain('in Orvanta Desktop under Settings → Connections');
  const play = await buildSyncFailedEmail({
    ...{ ...notice, provider: 'google_play', stream: 'analytics' },
    context: { reportsBucket: 'pubsite_1' },
  });
  expect(play.text).toContain('role on gs://pubsite_1');
  const ads = await buildSyncFailedEmail({ ...notice, provider: 'apple_ads', stream: 'ads' });
  expect(ads.html).toContain('denied &amp; gone');
  expect(ads.subject).toBe('Action needed: your Apple Search Ads sync stopped');
});

test('what the owner must do stands in one line each, and the rest is no task of theirs', () => {
  const state = (error: string, status = 'error') => ({ status, error, lastAttemptAt: null });
  const refused = { ok: false, error: 'The request is forbidden for security reasons' };
  const check = { results: { analytics: refused, reviews: refused, sales: { ok: true } } };
  const streams = { sales: state('Invalid vendor number'), reviews: state('unauthorized') };
  const lines = describeAscOwnerFixes({ streams, capabilities: check });
  expect(lines.map((line) => line.split(':')[0])).toEqual([
    'Owner fix — vendor number rejected (blocks sales)',
    'Owner fix — API key role too weak (blocks reviews, App Analytics)',
  ]);
  const reason = (key: string, of: ReturnType<typeof state>) => ascStreamGapReason(key, of, check);
  expect(reason('sales', state('x', 'syncing'))).toContain('did not finish');
  expect(reason('reviews', state('unauthorized'))).toContain('listed once');
  expect(reason('sales', state('FORBIDDEN_ERROR'))).toContain('Orvanta-side bug');
  expect(reason('sales', state(`a\n${'b'.repeat(300)}`))).toContain(`(a ${'b'.repeat(118)})`);
  expect(reason('sales', state('', 'success'))).toBeNull();
});

test('a saved key has every sync of its provider start anew', async () => {
  await fail();
  await setProbeCache(owner, 'asc', 'metrics', { apps: 3 }, 1000);
  expect(await getProbeCache(owner, 'asc', 'metrics')).toEqual({ apps: 3 });
  expect(await getProbeCache(owner, 'asc', 'metrics', Date.now() + 2000)).toBeNull();
  await markCredentialsSaved(owner, 'asc');
  expect(await getProbeCache(owner, 'asc', 'metrics')).toBeNull();
  const rows = await listSyncHealthRows('asc', 'analytics');
  expect(rows.get(owner)).toMatchObject({ needs_full_resync: true, status: 'ok' });
  // Nothing syncs these by the clock.
  expect(await listSyncHealthRows('asc', 'reviews')).toEqual(new Map());

  const now = Date.parse('2026-03-03T17:00Z');
  const due = (day: string, needsFullResync = false) =>
    isAscIncrementalDue({ cursor: day, caughtUpThrough: day, needsFullResync, now });
  expect([due('2026-03-01'), due('2026-03-02'), due('2026-03-02', true)]).toEqual([
    true,
    false,
    true,
  ]);
});
