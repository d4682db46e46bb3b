import { expect, test } from 'vitest';
import type { SignalDelivery, SignalPlatform } from '#common/analytics.ts';
import { connectionBadge, deliveryDetail, testText } from './signal-texts.ts';

test.each([
  ['tiktok', 'connected', 'Row', 'Connected · Row'],
  ['tiktok', 'connected', null, 'Connected'],
  ['meta', 'whatever', null, 'Connect Meta in Integrations'],
  ['google', 'whatever', null, 'Add a refresh token below'],
])('%s, %s as %s', (platform, state, accountName, text) => {
  const config = { platform, connection: { state, accountName } } as SignalPlatform;
  expect(connectionBadge(config).text).toBe(text);
});

test.each([
  [{ status: 'skipped', reason: null }, 'Skipped'],
  [{ status: 'skipped', reason: 'new_code' }, 'new_code'],
  [{ status: 'pending', attempts: 0, nextAttemptAt: '2026-05-01T10:00:00' }, ''],
  [
    { status: 'pending', attempts: 1, nextAttemptAt: '2026-05-01T10:05:00' },
    'Failed · retry 10:05 AM',
  ],
  [{ status: 'failed', lastError: 'Refused' }, 'Refused'],
])('a delivery %j', (delivery, detail) => {
  expect(deliveryDetail(delivery as SignalDelivery)).toBe(detail);
});

test.each([
  ['google', { status: 'sent' }, 'Google accepted the test upload'],
  ['meta', { status: 'sent' }, "Check Test events in Meta's Events Manager."],
  ['meta', { status: 'failed' }, 'Test failed: unknown error'],
  ['meta', { status: 'skipped', reason: 'x', lastError: 'No pixel' }, 'Test skipped: No pixel'],
])('a test event at %s with %j', (platform, outcome, text) => {
  expect(testText(platform, outcome).text).toContain(text);
});
