import { expect, test } from 'vitest';
import type { AppTimelineEvent, AppVersion } from '../app-versions-store.ts';
import { monthDays, monthFrom, weekOf } from '../calendar-days.ts';
import { buildCalendarFeatures, featuresByDay, versionDateLabel } from './entries.ts';

const release = {
  id: 'e',
  kind: 'version_release',
  title: '2.1.0',
  occurred_at: new Date(2026, 2, 5, 9).toISOString(),
} as AppTimelineEvent;
const version = (version_number: number, dates: Partial<AppVersion>) =>
  ({ id: String(version_number), version_number, status: 'draft', ...dates }) as AppVersion;

test.each([
  ['on the day of a known release', new Date(2026, 2, 5, 22), '2.1.0', []],
  ['on another day', new Date(2026, 2, 6), ' 2.1.1 ', ['v2.1.1 · Current store version']],
  ['of an unknown version', new Date(2026, 2, 6), '', ['Current store version']],
])("the store's last update %s", (_name, time, name, hints) => {
  const storeLastRelease = { occurredAt: time.toISOString(), version: name };
  const features = buildCalendarFeatures([release], [], { storeLastRelease });
  expect(features.map((feature) => feature.name)).toEqual([...hints, 'v2.1.0']);
});

test('a version stands on the day that it names, wherever that is', () => {
  const planned = version(3, { target_date: '2099-03-06', created_at: '2026-01-01T00:00:00Z' });
  const released = version(2, { status: 'released', released_at: release.occurred_at });
  const days = featuresByDay(buildCalendarFeatures([release], [planned, released, version(1, {})]));
  expect(days.get('2099-03-06')?.map(({ kind }) => kind)).toEqual(['scheduled']);
  expect(days.get('2026-03-05')?.map(({ name }) => name)).toEqual(['v2.1.0', 'v2']);
  expect([...days.keys()]).toHaveLength(2);
  expect(versionDateLabel(planned)).toBe('Mar 6, 2099');
});

test('a month shows whole weeks', () => {
  expect(weekOf('2026-03-01')).toContain('2026-02-23');
  expect([monthDays('2026-03-15')[0], monthDays('2026-03-15').at(-1)]).toEqual([
    '2026-02-23',
    '2026-04-05',
  ]);
  expect([monthFrom('2026-12-31', 1), monthFrom('2026-01-31', -1)]).toEqual([
    '2027-01-01',
    '2025-12-01',
  ]);
});
