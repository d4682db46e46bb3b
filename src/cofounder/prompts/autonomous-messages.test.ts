import { beforeEach, expect, test } from 'vitest';
import { testDatabase } from '#server/database/test-database.ts';
import {
  askHistoryChannels,
  autonomousMarker,
  formatRecentAutonomousMessages,
  loadRecentAutonomousMessages,
} from './autonomous-messages.ts';

const { client, clear } = await testDatabase();
beforeEach(clear);
const owner = 'maya@lanternrow.example';
const now = new Date('2026-07-10T12:00:00Z');
const minutesAgo = (minutes: number) => new Date(now.getTime() - minutes * 60_000).toISOString();

test('the chat hears of the last three messages of two days', async () => {
  const message = (question: string, minutes: number, more = {}) => ({
    owner_email: owner,
    app_id: '1',
    question,
    answer: 'Downloads fell',
    source_channel: 'alert',
    created_at: minutesAgo(minutes),
    ...more,
  });
  const rows = [
    message('a', 90),
    message('b', 0.5, { app_id: null, source_channel: 'routine' }),
    message('c', 60 * 47),
    message('d', 60 * 47.5),
    message('another app', 1, { app_id: '2' }),
    message('asked', 1, { source_channel: 'web' }),
  ];
  await client.from('cofounder_ask_threads').insert(rows);
  const found = await loadRecentAutonomousMessages(owner, '1', now);
  expect(found.map(({ question }) => question)).toEqual(['b', 'a', 'c']);
  const text = formatRecentAutonomousMessages(found, now);
  expect(text).toContain('- 1m ago [routine] b: "Downloads fell"\n- 1h ago [alert] a: ');
  const later = formatRecentAutonomousMessages(found, new Date(now.getTime() + 864e5));
  expect(later).toContain('- 2d ago [alert] c: ');
});

test('a message without an answer says nothing, and a long one is clipped', () => {
  const message = { question: 'q '.repeat(90), source_channel: null, created_at: minutesAgo(5) };
  expect(formatRecentAutonomousMessages([{ ...message, answer: ' ' }], now)).toBe('');
  const text = formatRecentAutonomousMessages([{ ...message, answer: 'x'.repeat(300) }], now);
  expect(text).toContain(`- 5m ago [alert] ${'q '.repeat(44)}q…: "${'x'.repeat(279)}…"`);
});

test('turns belong to the conversation of their channel', () => {
  expect(askHistoryChannels('desktop')).toEqual(['web', 'desktop']);
  expect(askHistoryChannels('telegram')).toEqual(['telegram']);
  expect(askHistoryChannels('api')).toEqual([]);
  const marker = { kind: 'alert', mirror: true };
  expect(autonomousMarker({ autonomous: marker })).toEqual(marker);
  expect(
    [{ autonomous: { kind: 'web' } }, { autonomous: 'alert' }, null].map(autonomousMarker),
  ).toEqual([null, null, null]);
});
