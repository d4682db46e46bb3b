/** Which apps have had their briefing today, and which of those that were missed are tried again. */

import { fieldsOf } from '#common/loose-values.ts';
import { localDay } from '#common/time-zones.ts';
import { HOUR_MS } from '#common/times.ts';
import { supabase } from '#server/database/client.ts';

/** What a run notes in its row's `metrics` that decides about what follows it. */
export type RunMarks = {
  /** The channels on which a digest tells of the app. */
  digests?: string[];
  /** Those on which it has. */
  told?: string[];
  /** The briefing that it couldn't finish telling of. */
  undelivered?: string;
  /** Which attempt of the day it is to make up for a briefing that was missed. */
  catchUpAttempt?: number;
  /** Whose models failed it. */
  failure?: {
    provider: string;
    /** Nothing helps but another key. */
    isOwnKeyRefused?: boolean;
  };
  /** Which wrote nothing that could be read as a report: another try asks another one. */
  unusableModel?: string;
};

export type RunOfToday = {
  id: string;
  appId: string;
  status: string;
  source: string | null;
  startedAt: string;
  completedAt: string | null;
  marks: RunMarks;
};

/** An app that gets a briefing late, and how often that was tried today. */
type CatchUp = { appId: string; attempt: number };

/** With the growing waits between them they reach into the evening. */
export const MAX_CATCH_UP_ATTEMPTS = 6;

/** No run lasts half as long. */
export const STALE_RUNNING_MS = 30 * 60_000;

/** A provider in trouble needs a while, and so does an owner without a network: each time twice as long. */
const FIRST_RETRY_MS = 10 * 60_000;

/** A day that began a moment ago somewhere began less than so long ago everywhere. */
const LOOK_BACK_MS = 26 * HOUR_MS;

/** An analysis that the owner asked for today is that day's briefing too. */
const BRIEFINGS_OF_THE_DAY = ['schedule', 'manual'];

/** By the owner's calendar; runs that no owner sees don't count. */
export async function loadRunsOfToday(
  ownerEmail: string,
  timeZone: string,
  now: Date,
): Promise<RunOfToday[]> {
  const { data } = await supabase
    .from('cofounder_runs')
    .select('id, app_id, status, trigger_source, started_at, completed_at, metrics')
    .eq('owner_email', ownerEmail)
    .eq('internal', false)
    .gte('started_at', new Date(now.getTime() - LOOK_BACK_MS).toISOString())
    .order('started_at', { ascending: false });
  const today = localDay(now, timeZone);
  return data
    .filter((run) => localDay(new Date(run.started_at), timeZone) === today)
    .map((run) => ({
      id: run.id,
      appId: run.app_id ?? '',
      status: run.status,
      source: run.trigger_source,
      startedAt: run.started_at,
      completedAt: run.completed_at,
      marks: fieldsOf(run.metrics) as RunMarks,
    }));
}

/** Done, or on its way. */
export const isGood = (
  { status, startedAt }: Pick<RunOfToday, 'status' | 'startedAt'>,
  now: Date,
): boolean =>
  status === 'completed' ||
  status === 'queued' ||
  (status === 'running' && now.getTime() - Date.parse(startedAt) < STALE_RUNNING_MS);

export function appsWithRunToday(runs: readonly RunOfToday[], now: Date): Set<string> {
  const briefings = runs.filter(({ source }) => BRIEFINGS_OF_THE_DAY.includes(source ?? ''));
  return new Set(briefings.filter((run) => isGood(run, now)).map(({ appId }) => appId));
}

/** A failure is tried again when it was a provider's, for that may pass. */
export function selectCatchUpApps(
  appIds: readonly string[],
  runs: readonly RunOfToday[],
  now: Date,
): CatchUp[] {
  return appIds.flatMap((appId) => {
    const ownRuns = runs.filter((run) => run.appId === appId);
    if (ownRuns.some((run) => isGood(run, now) || isFinal(run, now))) return [];
    const attempts = ownRuns.filter(({ marks }) => marks.catchUpAttempt);
    const attemptOf = ({ marks }: RunOfToday) => marks.catchUpAttempt ?? 0;
    const last = attempts.toSorted((one, other) => attemptOf(other) - attemptOf(one))[0];
    if (!last) return [{ appId, attempt: 1 }];
    const mayPass = last.status === 'failed' && last.marks.failure?.provider;
    const attempt = attemptOf(last) + 1;
    return mayPass && attempt <= MAX_CATCH_UP_ATTEMPTS ? [{ appId, attempt }] : [];
  });
}

/** With another key there is hope again, and nothing to wait for. */
export async function giveRefusedRunsAnotherTry(ownerEmail: string): Promise<void> {
  const { data } = await supabase
    .from('cofounder_runs')
    .select('id, metrics')
    .eq('owner_email', ownerEmail)
    .eq('status', 'failed')
    .gte('started_at', new Date(Date.now() - LOOK_BACK_MS).toISOString());
  for (const { id, metrics } of data) {
    const { failure, ...others } = fieldsOf(metrics) as RunMarks;
    if (!failure?.isOwnKeyRefused) continue;
    const marks: RunMarks = { ...others, failure: { provider: failure.provider } };
    await supabase
      .from('cofounder_runs')
      .update({ completed_at: null, metrics: marks })
      .eq('id', id);
  }
}

/** Too fresh to be tried again, or without hope. */
function isFinal({ completedAt, status, marks }: RunOfToday, now: Date): boolean {
  if (marks.failure?.isOwnKeyRefused) return true;
  const waitMs = FIRST_RETRY_MS * 2 ** (marks.catchUpAttempt ?? 0);
  const isFresh = completedAt && now.getTime() - Date.parse(completedAt) < waitMs;
  return status === 'failed' && Boolean(isFresh);
}
