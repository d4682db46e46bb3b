/** Which signals may interrupt the owner at once; the others wait for the next briefing. */

import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import { localClock } from '#common/time-zones.ts';
import { HOUR_MS } from '#common/times.ts';
import { type CofounderSignal, severityAtLeast } from './signals.ts';

export const ALERTABLE_KINDS: readonly string[] = [
  'anomaly',
  'churn_spike',
  'review_crisis',
  'manual',
];

const ALERT_MAX_SIGNAL_AGE_HOURS = 36;

type AlertPrefs = {
  enabled: boolean;
  minSeverity: 'high' | 'critical';
  maxPerDay: number;
  /** Null for no quiet hours. */
  quietStart: number | null;
  /** The first hour after them. */
  quietEnd: number | null;
  timezone: string;
};

/** A row of preferences comes through `mapPreferences` first, which knows the defaults. */
export function alertPrefsFrom(prefs: CofounderPreferences): AlertPrefs {
  const { alertsMaxPerDay: maxPerDay } = prefs;
  return {
    enabled: prefs.enabled && prefs.alertsEnabled && maxPerDay > 0,
    minSeverity: prefs.alertsMinSeverity,
    maxPerDay,
    quietStart: prefs.alertsQuietStart,
    quietEnd: prefs.alertsQuietEnd,
    timezone: prefs.timezone || 'UTC',
  };
}

export function isQuietHour(
  { quietStart: start, quietEnd: end, timezone }: AlertPrefs,
  now: Date,
): boolean {
  if (start === null || end === null || start === end) return false;
  const hour = localClock(now, timezone).getUTCHours();
  const [isAfterStart, isBeforeEnd] = [hour >= start, hour < end];
  return start < end ? isAfterStart && isBeforeEnd : isAfterStart || isBeforeEnd;
}

/** At most once each. */
export function isAlertableSignal(
  { kind, status, alertedAt, severity, createdAt }: CofounderSignal,
  minSeverity: AlertPrefs['minSeverity'],
  now: Date,
): boolean {
  return (
    ALERTABLE_KINDS.includes(kind) &&
    status === 'open' &&
    !alertedAt &&
    severityAtLeast(severity, minSeverity) &&
    now.getTime() - Date.parse(createdAt) <= ALERT_MAX_SIGNAL_AGE_HOURS * HOUR_MS
  );
}
