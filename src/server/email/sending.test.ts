import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { config } from '#server/config/config.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { startCloudflareMail } from '../../../demo/cloudflare-mail.ts';
import { createCompany } from '../../../demo/company.ts';
import { startResend } from '../../../demo/resend.ts';
import { failoverDecision, sendWithFailover } from './failover.ts';
import { isSent, nobody } from './message.ts';
import { cloudflareProvider, resendProvider } from './providers.ts';
import { allowedRecipients, providersOf, sendEmail } from './sending.ts';

const company = createCompany({ days: 1 });
const owner = { address: company.ownerEmail };
const sender = { address: `brief@${owner.address.split('@')[1]}`, name: 'Launchmate' };
const [{ client, clear }, resend, cloudflare] = await Promise.all([
  testDatabase(),
  startResend(company),
  startCloudflareMail(company),
]);
const email = { from: sender, to: [owner], subject: 'Hello', text: 'Hi' };
const resendMail = resendProvider(resend.apiKey);
const cloudflareMail = cloudflareProvider(cloudflare.accountId, cloudflare.apiToken);

beforeAll(() => {
  const variables = { ...resend.variables, ...cloudflare.variables };
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
});
beforeEach(clear);
afterAll(() => Promise.all([resend.close(), cloudflare.close()]));

test.each([
  { given: {}, names: [] },
  { given: { resendApiKey: 'a' }, names: ['resend'] },
  {
    given: { resendApiKey: 'a', cloudflareAccountId: 'b', cloudflareApiToken: 'c' },
    names: ['resend', 'cloudflare'],
  },
  { given: { provider: 'off', resendApiKey: 'a' }, names: [] },
  { given: { provider: 'cloudflare', resendApiKey: 'a', cloudflareAccountId: 'b' }, names: [] },
  { given: { provider: 'pigeon', resendApiKey: 'a' }, names: [] },
])('$given sends through $names', ({ given, names }) => {
  expect(providersOf({ ...config.email, ...given }).map(({ name }) => name)).toEqual(names);
});

test.each([
  [{ blocksOthers: false, allowed: [] }, 2],
  [{ blocksOthers: true, allowed: [] }, 0],
  [{ blocksOthers: false, allowed: ['a@x.example'] }, 1],
])('the guard %o lets %i of two through', (guard, count) => {
  const to = [{ address: 'A@x.example' }, { address: 'b@x.example' }];
  expect(allowedRecipients(to, guard)).toHaveLength(count);
});

test.each([
  [{ error: 'You have reached your daily email sending quota.', status: 429 }, 'quota', 360],
  [{ error: '10203:disabled', errorCode: '10203' }, 'unusable', 60],
  [{ status: 401 }, 'unusable', 60],
  [{ status: 429, retryable: true }, 'quota', 360],
  [{ status: 503, retryable: true }, 'unavailable', 10],
  [{ retryable: true }, 'unavailable', 10],
  [{ retryable: true, mayHaveArrived: true }, null, null],
  [{ status: 422 }, null, null],
])('%o fails over for %s', (failure, reason, minutes) => {
  const evening = Date.parse('2026-03-05T18:00:00Z');
  const decision = failoverDecision({ ok: false, ...nobody(), ...failure }, evening);
  expect(decision?.reason ?? null).toBe(reason);
  expect(decision ? decision.memoMs / 60_000 : null).toBe(minutes);
});

test('a connection that breaks after Resend took the mail brings no second one', async () => {
  resend.fail({ on: '/emails', cut: true });
  resend.fail({ on: '/emails', status: 503 });
  const result = await resendMail.send(email);
  expect(result).toMatchObject({ ok: true, queued: [owner.address], delivered: [] });
  expect(resend.emails.map(({ from }) => from)).toEqual([`Launchmate <${sender.address}>`]);
});

test('Cloudflare says who gets nothing, and is asked twice only after a refusal', async () => {
  cloudflare.suppressed.add(owner.address);
  const result = await cloudflareMail.send(email);
  expect(result).toMatchObject({ ok: true, delivered: [], bounced: [owner.address] });
  expect(isSent(result)).toBe(false);
  cloudflare.suppressed.clear();
  cloudflare.fail({ status: 429, times: 2 });
  cloudflare.fail({ cut: true });
  const { length } = cloudflare.emails;
  expect(await cloudflareMail.send(email)).toMatchObject({ ok: false, mayHaveArrived: true });
  expect(cloudflare.emails).toHaveLength(length + 1);
});

test('while the first provider can’t send, the other one does', async () => {
  const send = () => sendWithFailover(resendProvider('re_old'), cloudflareMail, email);
  expect((await send()).provider.name).toBe('cloudflare');
  const asked = resend.requests.length;
  expect((await send()).result.delivered).toEqual([owner.address]);
  expect(resend.requests).toHaveLength(asked);
});

test('an owner’s own key sends from its own address; without any nobody gets the mail', async () => {
  expect(isSent(await sendEmail(email))).toBe(false);
  await client.from('cofounder_integrations').insert({
    owner_email: owner.address,
    provider: 'email',
    enabled: true,
    encrypted_credentials: encryptCredentials({ apiKey: resend.apiKey }),
  });
  expect(isSent(await sendEmail(email))).toBe(true);
  expect(resend.emails.at(-1)?.from).toBe('Launchmate <onboarding@resend.dev>');
  resend.revoke();
  expect(await sendEmail(email)).toMatchObject({ ok: false, error: 'API key is invalid' });
});
