/** An anomaly that lasts is one signal that grows by the day, not a new one every day. */

import { fieldsOf } from '#common/loose-values.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';
import {
  type CofounderSignal,
  rowToSignal,
  type SignalSeverity,
  severityAtLeast,
} from './signals.ts';

const CANDIDATES = 10;
const EXTENDED_DAYS = 14;

/** How long it has lasted, and since which day. */
export function episodeOf({ payload, createdAt }: CofounderSignal) {
  const first = payload.episodeStart ?? fieldsOf(payload.point).date ?? createdAt.slice(0, 10);
  return { days: Number(payload.episodeDays) || 1, since: String(first) };
}

/** The anomaly of the same metric and direction that a new day may continue. */
export async function findOpenEpisodeSignal(
  of: { ownerEmail: string; appId: string; metricPath: string; direction: string },
  withinDays = 3,
): Promise<CofounderSignal | null> {
  const { data } = await supabase
    .from('cofounder_signals')
    .select()
    .eq('owner_email', of.ownerEmail)
    .eq('app_id', of.appId)
    .eq('kind', 'anomaly')
    .eq('metric_path', of.metricPath)
    .neq('status', 'expired')
    .gte('created_at', timeDaysAgo(withinDays))
    .order('created_at', { ascending: false })
    .limit(CANDIDATES);
  return data.map(rowToSignal).find(({ payload }) => payload.direction === of.direction) ?? null;
}

/** Adds a day; what the owner has settled stays so. */
export async function extendEpisodeSignal(
  signal: CofounderSignal,
  day: {
    severity: SignalSeverity;
    magnitude: number;
    summary: string;
    point: { date: string };
    pctChangeVsMedian: number;
  },
): Promise<void> {
  const { days, since } = episodeOf(signal);
  const isSettled = signal.status === 'resolved' || signal.status === 'dismissed';
  const isWorse = severityAtLeast(day.severity, signal.severity);
  await supabase
    .from('cofounder_signals')
    .update({
      payload: {
        ...signal.payload,
        episodeId: signal.payload.episodeId ?? signal.id,
        episodeStart: since,
        episodeDays: days + 1,
        latestPoint: day.point,
        latestPctChangeVsMedian: day.pctChangeVsMedian,
      },
      severity: isWorse ? day.severity : signal.severity,
      magnitude: Math.max(Math.abs(signal.magnitude ?? 0), Math.abs(day.magnitude)),
      summary: `${day.summary} Sustained ${days + 1} days since ${since}.`,
      status: isSettled ? signal.status : 'open',
      expires_at: new Date(Date.now() + EXTENDED_DAYS * DAY_MS).toISOString(),
    })
    .eq('id', signal.id);
}
