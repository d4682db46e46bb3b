import { afterEach, expect, test, vi } from 'vitest';
import { ServiceError } from '#common/service-error.ts';
import { decryptCredentials, encryptCredentials } from '#server/integration-credentials.ts';
import {
  classifyActionError,
  formatProviderErrorMessage,
  raisedFailure,
} from './executor-interface.ts';

afterEach(() => vi.unstubAllEnvs());

const EXPIRED =
  'authentication failed — token may be expired or revoked. Reconnect from Co-founder → Integrations.';
const NO_TEAM = 'workspace/team configuration is missing — reconnect the integration.';

test.each([
  ['slack', 'Slack: no valid credentials found', 'config', 'Slack: no valid credentials found'],
  [
    'slack',
    'Slack API error: account_inactive',
    'auth',
    `Slack: ${EXPIRED} (Slack API error: account_inactive)`,
  ],
  ['slack', 'Slack API error: not_in_channel', 'config', 'Slack: Slack API error: not_in_channel'],
  ['linear', 'Request failed: 401', 'auth', `Linear: ${EXPIRED} (Request failed: 401)`],
  [
    'linear',
    'Linear: integration is missing teamId — reconnect',
    'config',
    `Linear: ${NO_TEAM} (Linear: integration is missing teamId — reconnect)`,
  ],
  ['linear', 'The team was not found', 'config', `Linear: ${NO_TEAM} (The team was not found)`],
  ['github', 'No repo configured for app 14', 'config', 'No repo configured for app 14'],
  [
    'google_play_write',
    'Google Play not connected — add a service account in Settings → Integrations.',
    'config',
    'Google Play: Google Play not connected — add a service account in Settings → Integrations.',
  ],
  ['github', 'API rate limit exceeded (403)', 'transient', 'GitHub: API rate limit exceeded (403)'],
  ['notion', 'fetch failed', 'transient', 'Notion: fetch failed'],
  // Digits of an id and parts of a name are no reasons.
  [
    'asc_write',
    'Review 1440112 of Steam Timer not found in synced ASC data for this account.',
    'product',
    'App Store Connect: Review 1440112 of Steam Timer not found in synced ASC data for this account.',
  ],
  ['cursor', '', 'product', 'Cursor: Unknown error'],
])('%s says "%s": %s', (provider, raw, kind, message) => {
  expect(classifyActionError(raw)).toBe(kind);
  expect(formatProviderErrorMessage(provider, raw)).toBe(message);
  // What is stored is judged again, by the state of the integrations.
  if (kind === 'auth' || kind === 'config') expect(classifyActionError(message)).toBe(kind);
});

test('an executor that knows the kind of its error is believed', () => {
  expect(classifyActionError('401', 'transient')).toBe('transient');
  const refused = (status: number) => new ServiceError('Linear', status, 'X', 'try again');
  const kinds = [401, 503, 422].map((status) => raisedFailure(refused(status)).errorKind);
  expect(kinds).toEqual(['auth', 'transient', 'product']);
  expect(raisedFailure(new Error('401'))).toEqual({ success: false, error: '401' });
  const { error, errorKind } = raisedFailure(refused(403));
  const stored = formatProviderErrorMessage('linear', error, errorKind);
  expect(stored).toBe('Linear: the connected account lacks a permission for this. (try again)');
  expect(classifyActionError(stored)).toBe('config');
});

test('credentials are stored sealed or not at all', () => {
  const creds = { accessToken: 'lin_1', expiresIn: 5, nested: { scope: 'write' } };
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
  const stored = encryptCredentials(creds);
  expect(JSON.stringify(stored)).not.toMatch(/lin_1|accessToken/);
  expect(decryptCredentials(stored)).toEqual(creds);

  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'another');
  expect(decryptCredentials(stored)).toEqual({});
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', '');
  expect(() => encryptCredentials(creds)).toThrow('COFOUNDER_CREDENTIALS_SECRET is required');
  expect(encryptCredentials({})).toEqual({});
  expect(decryptCredentials({ token: 'plain', expiresIn: 5 })).toEqual({ token: 'plain' });
  expect(decryptCredentials(['x'])).toEqual({});
});
