/** What happened to an app that a briefing, or the owner at once, should hear of. */

import { SIGNAL_SEVERITIES, type SignalSeverity } from '#common/api/signals.ts';
import { camelCased } from '#common/camel-cased.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { DAY_MS, timeDaysAgo } from '#common/times.ts';
import { getProductGroupSiblingAppIds } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import { optional } from '#server/optional.ts';
import { startWorkflowsForSignal } from './workflows.ts';

export type { SignalSeverity };

export type CofounderSignal = {
  id: string;
  ownerEmail: string;
  appId: string;
  /** Such as "churn_spike" or "goal_offtrack". */
  kind: string;
  severity: SignalSeverity;
  /** While a signal with the same one is open, the event counts as recorded. */
  fingerprint: string;
  metricPath: string | null;
  magnitude: number | null;
  summary: string;
  payload: LooseRecord;
  status: 'open' | 'triggered' | 'resolved' | 'dismissed' | 'expired';
  /** The run that took it up. */
  triggeredRunId: string | null;
  resolvedAt: string | null;
  resolutionNote: string | null;
  createdAt: string;
  expiresAt: string;
  alertedAt: string | null;
  alertId: string | null;
};

/** So often a run may hand a signal back: one that ends every run would come again for ever. */
const MAX_REOPENINGS = 2;
const REOPEN_COUNT_KEY = 'reopenCount';

export const severityAtLeast = (severity: SignalSeverity, minimum: SignalSeverity): boolean =>
  SIGNAL_SEVERITIES.indexOf(severity) >= SIGNAL_SEVERITIES.indexOf(minimum);

export function rowToSignal(row: TableRow<'cofounder_signals'>): CofounderSignal {
  return {
    ...camelCased(row),
    summary: row.summary ?? '',
    payload: fieldsOf(row.payload),
    status: row.status as CofounderSignal['status'],
  };
}

export type SignalInput = Pick<
  CofounderSignal,
  'ownerEmail' | 'appId' | 'kind' | 'severity' | 'fingerprint' | 'summary'
> &
  Partial<Pick<CofounderSignal, 'metricPath' | 'magnitude' | 'payload'>> & {
    /** 14 when left out. */
    expiresInDays?: number;
  };

/** The new signal, or the one that told of the same event before. */
export async function recordSignal(input: SignalInput): Promise<CofounderSignal> {
  const { ownerEmail, appId, fingerprint, expiresInDays } = input;
  const insert = supabase
    .from('cofounder_signals')
    .insert({
      owner_email: ownerEmail,
      app_id: appId,
      kind: input.kind,
      severity: input.severity,
      fingerprint,
      summary: input.summary,
      metric_path: input.metricPath ?? null,
      magnitude: input.magnitude ?? null,
      payload: input.payload ?? {},
      ...(expiresInDays && { expires_at: inDays(expiresInDays) }),
    })
    .select()
    .single();
  const recorded = await unlessRefused('there already', insert);
  if (recorded) {
    const signal = rowToSignal(recorded.data);
    await optional('the workflows of a signal', undefined, startWorkflowsForSignal(signal));
    return signal;
  }
  const { data } = await supabase
    .from('cofounder_signals')
    .select()
    .eq('owner_email', ownerEmail)
    .eq('app_id', appId)
    .eq('fingerprint', fingerprint)
    .order('created_at', { ascending: false })
    .limit(1)
    .single();
  return rowToSignal(data);
}

const inDays = (days: number) => new Date(Date.now() + days * DAY_MS).toISOString();

/** The most severe first, then the newest; of every owner and app unless they are named. */
export async function listOpenSignals({
  ownerEmail,
  appId,
  minSeverity = 'info',
  limit = 25,
}: {
  ownerEmail?: string;
  appId?: string;
  minSeverity?: SignalSeverity;
  limit?: number;
}): Promise<CofounderSignal[]> {
  const { data } = await supabase
    .from('cofounder_signals')
    .select()
    .match({
      status: 'open',
      ...(ownerEmail && { owner_email: ownerEmail }),
      ...(appId && { app_id: appId }),
    })
    .order('severity', { ascending: false })
    .order('created_at', { ascending: false })
    .limit(limit);
  return data.map(rowToSignal).filter(({ severity }) => severityAtLeast(severity, minSeverity));
}

/** What nobody has explained yet, also when a run has taken it up; the newest first. */
export async function listUnresolvedSignals(
  ownerEmail: string,
  appId: string,
  limit: number,
): Promise<CofounderSignal[]> {
  const { data } = await supabase
    .from('cofounder_signals')
    .select()
    .eq('owner_email', ownerEmail)
    .in('app_id', await getProductGroupSiblingAppIds(ownerEmail, appId))
    .in('status', ['open', 'triggered'])
    .order('created_at', { ascending: false })
    .limit(limit);
  return data.map(rowToSignal);
}

const SETTLED_DAYS = 21;

/** The figures of whose moves the owner has said lately why, or that they don't want to hear of them. */
export async function listSettledMetrics(ownerEmail: string, appId: string): Promise<Set<string>> {
  const { data } = await supabase
    .from('cofounder_signals')
    .select('metric_path')
    .eq('owner_email', ownerEmail)
    .in('app_id', await getProductGroupSiblingAppIds(ownerEmail, appId))
    .in('status', ['resolved', 'dismissed'])
    .gte('resolved_at', timeDaysAgo(SETTLED_DAYS));
  return new Set(data.flatMap(({ metric_path: path }) => path ?? []));
}

export async function getSignalsByIds(ids: readonly string[]): Promise<CofounderSignal[]> {
  if (ids.length === 0) return [];
  const { data } = await supabase.from('cofounder_signals').select().in('id', ids);
  return data.map(rowToSignal);
}

/** They are that run's, so that no other takes them up too. */
export async function takeUpSignals(ids: readonly string[], runId: string): Promise<void> {
  if (ids.length === 0) return;
  await supabase
    .from('cofounder_signals')
    .update({ status: 'triggered', triggered_run_id: runId })
    .in('id', ids)
    .eq('status', 'open');
}

/** A run that came to nothing leaves its signals to the next one. */
export async function reopenSignalsForRun(runId: string): Promise<void> {
  const { data } = await supabase
    .from('cofounder_signals')
    .select('id, payload')
    .eq('status', 'triggered')
    .eq('triggered_run_id', runId);
  for (const { id, payload } of data) {
    const known = fieldsOf(payload);
    const reopenings = Number(known[REOPEN_COUNT_KEY] ?? 0);
    if (reopenings >= MAX_REOPENINGS) continue;
    await supabase
      .from('cofounder_signals')
      .update({
        status: 'open',
        triggered_run_id: null,
        payload: { ...known, [REOPEN_COUNT_KEY]: reopenings + 1 },
      })
      .eq('id', id)
      .eq('status', 'triggered')
      .eq('triggered_run_id', runId);
  }
}

/** Those that a run took up as well: as long as they stand, the same event can't be recorded again. */
export async function expireOldSignals(): Promise<void> {
  await supabase
    .from('cofounder_signals')
    .update({ status: 'expired' })
    .in('status', ['open', 'triggered'])
    .lte('expires_at', new Date().toISOString());
}

/** The owner explained it. */
export const resolveSignal = (id: string, note: string) => settle(id, 'resolved', note);

/** The owner doesn't want to hear of it. */
export const dismissSignal = (id: string, note: string) => settle(id, 'dismissed', note);

async function settle(id: string, status: 'resolved' | 'dismissed', note: string): Promise<void> {
  await supabase
    .from('cofounder_signals')
    .update({ status, resolution_note: note, resolved_at: new Date().toISOString() })
    .eq('id', id);
}
