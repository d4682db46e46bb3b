/** Starting an analysis, and following it until its briefing is there. */

import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import type { CofounderRun } from '#common/api/runs.ts';
import { isRefusal } from '#renderer/data/api/error.ts';
import { COFOUNDER_ANSWERS } from '../data/everything.ts';
import { isUnfinished, useRuns, useTriggerRun } from '../data/runs.ts';

export type Analysis = {
  /** Under way just now. */
  running: CofounderRun | undefined;
  /** The owner has just asked for one. */
  isStarting: boolean;
  /** It was asked for, and others are still before it. */
  isWaiting: boolean;
  /** Why there is none, or why the last one came to nothing. */
  error: string | null;
  start: (appId: string) => void;
};

const COOLDOWN =
  'This app has had a briefing within the last 24 hours. The next one comes with your schedule.';

/** Of one product, or of whichever runs. */
export function useAnalysis(appId?: string): Analysis {
  const { mutate, isPending, error } = useTriggerRun();
  const { data } = useRuns({ appId });
  const newest = data?.runs[0];
  useNewsOf(data && `${newest?.id} ${newest?.status}`, !newest || !isUnfinished(newest));
  return {
    running: data?.runs.find(({ status }) => status === 'running'),
    isStarting: isPending,
    isWaiting: isPending || Boolean(data?.runs.some(({ status }) => status === 'queued')),
    error: error ? refusalOf(error) : newest?.status === 'failed' ? newest.error : null,
    start: (chosen) => mutate({ appId: chosen }),
  };
}

/** In the cloud nobody tells that a run is over, and then every list has something new. */
function useNewsOf(newest: string | undefined, isOver: boolean): void {
  const queryClient = useQueryClient();
  const seen = useRef<string>(undefined);
  useEffect(() => {
    const isNew = seen.current !== undefined && newest !== seen.current;
    seen.current = newest;
    if (isNew && isOver) void queryClient.invalidateQueries(COFOUNDER_ANSWERS);
  }, [newest, isOver, queryClient]);
}

const refusalOf = (error: Error): string =>
  isRefusal(error, 'RUN_COOLDOWN') ? COOLDOWN : error.message;
