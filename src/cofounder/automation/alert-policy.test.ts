import { expect, test } from 'vitest';
import { mapPreferences } from '../preferences/preference-fields.ts';
import { alertPrefsFrom, isAlertableSignal, isQuietHour } from './alert-policy.ts';
import type { CofounderSignal } from './signals.ts';

const prefs = (row = {}) => alertPrefsFrom(mapPreferences({ timezone: 'Asia/Tokyo', ...row }));

test.each([
  [{}, true],
  [{ alerts_max_per_day: 0 }, false],
  [{ alerts_enabled: false }, false],
  [{ enabled: false, alerts_enabled: true }, false],
])('with %j alerts are on: %s', (row, isOn) => {
  expect(prefs(row).enabled).toBe(isOn);
});

const hours = (start: number | null, end: number | null) => ({
  alerts_quiet_start: start,
  alerts_quiet_end: end,
});

test.each([
  [{}, '21:59', false],
  [{}, '23:00', true],
  [{}, '07:59', true],
  [{}, '08:00', false],
  [hours(9, 17), '09:00', true],
  [hours(9, 17), '17:00', false],
  [hours(9, 9), '09:00', false],
  [hours(null, 8), '07:00', false],
])('with %j it is quiet at %s: %s', (row, clock, isQuiet) => {
  expect(isQuietHour(prefs(row), new Date(`2026-06-01T${clock}:00+09:00`))).toBe(isQuiet);
});

const now = new Date('2026-06-03T00:00:00Z');
const signal = {
  kind: 'churn_spike',
  status: 'open',
  alertedAt: null,
  severity: 'high',
  createdAt: '2026-06-01T12:00:00Z',
};

test.each([
  [{}, true],
  [{ kind: 'goal_offtrack' }, false],
  [{ status: 'triggered' }, false],
  [{ alertedAt: '2026-06-01T13:00:00Z' }, false],
  [{ severity: 'medium' }, false],
  [{ createdAt: '2026-06-01T11:59:59.999Z' }, false],
])('a signal with %j may interrupt the owner: %s', (change, isAlertable) => {
  const changed = { ...signal, ...change } as CofounderSignal;
  expect(isAlertableSignal(changed, 'high', now)).toBe(isAlertable);
  expect(isAlertableSignal(changed, 'critical', now)).toBe(false);
});
