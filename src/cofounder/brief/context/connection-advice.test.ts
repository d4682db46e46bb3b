import { expect, test } from 'vitest';
import { findNeedlessConnecting } from './connection-advice.ts';

test.each([
  ['Connect App Store Connect in Settings to see your revenue.', true],
  ['Revenue is unknown: connecting Telegram or Slack would help.', true],
  ['Connect GitHub, so that ideas become issues.', false],
  ['Reconnect Slack: its token was revoked.', false],
  ['Connect with the reviewers on Google Play.', false],
  ['App Store Connect shows fewer visits than Google Play.', false],
])('%s asks to connect what is connected: %s', (advice, isNeedless) => {
  const connected = ['asc_write', 'google_play_write', 'slack', 'telegram', 'email'];
  const text = `• Downloads are up. ${advice}`;
  expect(findNeedlessConnecting(text, connected)).toEqual(isNeedless ? [advice] : []);
  expect(findNeedlessConnecting(text, ['email'])).toEqual([]);
});
