import { expect, test } from 'vitest';
import { withoutNeedlessConnecting } from './connection-advice.ts';

test.each([
  ['Connect App Store Connect in Settings to see your revenue.', false],
  ['Revenue is unknown: connecting Telegram or Slack would help.', false],
  ['Connect GitHub, so that ideas become issues.', true],
  ['Reconnect Slack: its token was revoked.', true],
  ['Connect with the reviewers on Google Play.', true],
  ['App Store Connect shows fewer visits than Google Play.', true],
])('%s stays: %s', (advice, stays) => {
  const action = { priority: 'high' as const, category: 'product' as const, rationale: 'Why' };
  const report = {
    highlights: [{ title: 'Up', detail: advice, impact: 'neutral' as const }],
    prioritizedActions: [{ ...action, action: advice }],
    briefingMarkdown: `Good morning!\n• Downloads are up. ${advice}`,
  };
  const connected = ['asc_write', 'google_play_write', 'slack', 'telegram', 'email'];
  const none = { highlights: [], prioritizedActions: [] };
  expect(withoutNeedlessConnecting(report, connected)).toEqual(
    stays ? report : { ...none, briefingMarkdown: 'Good morning!\n• Downloads are up.' },
  );
  expect(withoutNeedlessConnecting(report, ['email'])).toEqual(report);
});
