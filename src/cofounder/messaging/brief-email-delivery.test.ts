import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import { encryptCredentials } from '#server/integration-credentials.ts';
import { createCompany } from '../../../demo/company.ts';
import { startResend } from '../../../demo/resend.ts';
import {
  buildCofounderBriefEmail,
  cofounderReportUrl,
  deliverCofounderBriefingEmail,
} from './brief-email-delivery.ts';
import { sendFirstEmail } from './first-email.ts';

const company = createCompany({ days: 1 });
const ownerEmail = company.ownerEmail;
const [{ client, clear }, resend] = await Promise.all([testDatabase(), startResend(company)]);

beforeAll(() => {
  for (const [name, value] of Object.entries(resend.variables)) vi.stubEnv(name, value);
  vi.stubEnv('COFOUNDER_CREDENTIALS_SECRET', 'secret');
});
beforeEach(clear);
afterAll(() => resend.close());

const briefingMarkdown = `Good morning!

**📊 This period**
• Downloads: **1,204**
• 2 unanswered App Store reviews

**⏰ Still waiting on you**
• [Q1] New subtitle`;
const briefing = {
  ownerEmail,
  appId: '6450',
  appName: 'Tidewatch',
  headline: 'Downloads are up',
  briefingMarkdown,
  report: { health: { downloadsLast7d: 1204 }, proposedExternalActions: [{}] },
  pendingApprovals: [
    { title: 'New subtitle <b>', text: { before: 'Old <i>', after: 'Tides at a glance' } },
  ],
};

const connectMail = () =>
  client.from('cofounder_integrations').insert({
    owner_email: ownerEmail,
    provider: 'email',
    enabled: true,
    encrypted_credentials: encryptCredentials({ apiKey: resend.apiKey }),
  });
const integration = async () => {
  const { data } = await client
    .from('cofounder_integrations')
    .select('last_error, last_used_at, encrypted_credentials')
    .single();
  return data;
};

test('a briefing arrives with its figures, without a link that leads nowhere', async () => {
  await connectMail();
  await client.from('asc_reviews').insert({
    user_id: crypto.randomUUID(),
    id: 'r1',
    app_apple_id: '6450',
    rating: 1,
    title: 'Crashes',
    review_created_at: '2026-03-04T10:00:00Z',
  });
  const result = await deliverCofounderBriefingEmail({
    ...briefing,
    ownerEmail: ` ${ownerEmail.toUpperCase()} `,
  });
  const [mail] = resend.emails;
  expect(result).toEqual({ ok: true, messageId: mail?.id });
  expect(mail).toMatchObject({ to: [ownerEmail], subject: 'Tidewatch — Downloads are up' });
  const decision = ['New subtitle &lt;b&gt;', 'Now: Old &lt;i&gt;\nNew: Tides at a glance'];
  for (const text of ['>1,204</div>', 'Crashes', ...decision, 'Decide in Orvanta Desktop.']) {
    expect(mail?.html).toContain(text);
  }
  expect(mail?.text).toContain('  Now: Old <i>\n  New: Tides at a glance\n');
  expect(mail?.html).not.toMatch(/<a |<img /);
  expect(mail?.text).toContain('The whole briefing is in Orvanta Desktop.');
  expect(mail?.text).not.toContain('[Q1]');
  expect(mail?.text).toContain('Connect Telegram or Slack in Orvanta. Connect GitHub to let');
  expect((await integration()).last_used_at).not.toBeNull();
});

test('no mail asks to connect what is connected', async () => {
  await client.from('cofounder_integrations').insert([
    { owner_email: ownerEmail, provider: 'slack', enabled: true },
    { owner_email: ownerEmail, provider: 'github', enabled: true },
  ]);
  const input = { ...briefing, toEmail: ownerEmail };
  const ends = { editorial: 'Connect Telegram in Integrations', classic: 'Connect Telegram in' };
  for (const [layout, end] of Object.entries(ends)) {
    const mail = await buildCofounderBriefEmail({ ...input, layout: layout as 'classic' });
    expect(mail.html?.replace(/<[^>]*>/g, '')).toContain(end);
    expect(`${mail.html}${mail.text}`).not.toMatch(/Connect (?:Slack|GitHub)|or Slack/);
  }
  await client
    .from('cofounder_integrations')
    .insert({ owner_email: ownerEmail, provider: 'telegram', enabled: true });
  const { text, html } = await buildCofounderBriefEmail({ ...input, layout: 'classic' });
  expect(`${text}${html}`).not.toContain('Connect ');
});

test('a mail that nobody gets is a failure, and the integration tells why', async () => {
  expect(await deliverCofounderBriefingEmail(briefing)).toMatchObject({ ok: false });
  await connectMail();
  resend.fail({ on: '/emails', status: 401, times: 9 });
  const refused = await deliverCofounderBriefingEmail(briefing);
  resend.recover();
  expect(refused).toMatchObject({ ok: false });
  expect((await integration()).last_error).toBe('error' in refused && refused.error);
});

test('the first mail tells whether a pasted key works', async () => {
  const { apiKey } = resend;
  expect(await sendFirstEmail(ownerEmail, { apiKey })).toEqual({ ok: true });
  expect(resend.emails.at(-1)?.from).toBe('Orvanta <onboarding@resend.dev>');
  expect(await sendFirstEmail(ownerEmail, { apiKey: 're_other' })).toEqual({
    ok: false,
    error: 'API key is invalid',
  });
  const elsewhere = { apiKey, fromAddress: 'me@elsewhere.example' };
  expect(await sendFirstEmail(ownerEmail, elsewhere)).toMatchObject({ ok: false });
});

test.each([
  { changes: { ownerEmail: 'maya' }, error: 'Invalid owner email' },
  { changes: { briefingMarkdown: ' \n ' }, error: 'Empty briefing body' },
])('nothing is sent for $changes', async ({ changes, error }) => {
  const result = await deliverCofounderBriefingEmail({ ...briefing, ...changes });
  expect(result).toEqual({ ok: false, error });
});

test('with web pages both layouts link to them, and replies go where they are read', async () => {
  const settings = {
    EMAIL_COFOUNDER_URL: 'https://orvanta.example/cofounder',
    EMAIL_PRODUCT_URL: 'https://orvanta.example',
    EMAIL_SUPPORT_ADDRESS: 'help@orvanta.example',
    COFOUNDER_INBOUND_EMAIL_ADDRESS: 'reply@orvanta.example',
  };
  for (const [name, value] of Object.entries(settings)) vi.stubEnv(name, value);
  vi.resetModules();
  const { setSupabaseClient } = await import('#server/database/client.ts');
  setSupabaseClient(client as never);
  const web = await import('./brief-email-delivery.ts');
  const input = { ...briefing, toEmail: ownerEmail, pendingApprovals: [] };
  for (const layout of ['editorial', 'classic'] as const) {
    const { html, text, replyTo, headers } = await web.buildCofounderBriefEmail({
      ...input,
      headline: 'x'.repeat(200),
      layout,
    });
    expect(html).toContain('href="https://orvanta.example/cofounder"');
    expect(html).toContain('Review &amp; approve in Orvanta');
    expect(html).toContain('help@orvanta.example');
    expect(text).toContain('Reply to this email to ask your co-founder a follow-up.');
    expect(replyTo?.address).toBe('reply@orvanta.example');
    expect(headers?.['List-ID']).toBe('<cofounder-briefings.orvanta.example>');
  }
  expect(web.cofounderReportUrl('a/b')).toBe('https://orvanta.example/cofounder/reports/a%2Fb');
  expect(cofounderReportUrl('a')).toBe('');
  const { subject } = await buildCofounderBriefEmail({
    ...input,
    headline: 'x'.repeat(200),
    layout: 'classic',
  });
  expect([subject.length, subject.at(-1)]).toEqual([120, '…']);
});
