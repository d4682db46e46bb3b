/** Keeps the co-founder in step with the user who is signed in: their apps here, their time zone in the cloud. */

import { type QueryFilters, useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { preferenceRoutes } from '#common/api/preferences.ts';
import { runRoutes } from '#common/api/runs.ts';
import { ownTimeZone } from '#common/time-zones.ts';
import { MINUTE_MS } from '#common/times.ts';
import { afterFailure, apiKey, useApiQuery } from '#renderer/data/api/hooks.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { paced } from '#renderer/data/paced.ts';
import { useSession } from '#renderer/data/session.ts';
import { type UserApp, useUserApps } from '#renderer/data/user-apps.ts';
import { COFOUNDER_ANSWERS } from './data/everything.ts';
import { useUpdatePreferences } from './data/preferences.ts';
import { LOCAL_JOBS_KEY } from './data/runs.ts';
import { RUNTIME_KEY, useCofounderRuntime, useDatabaseCount } from './settings/runtime.ts';

type Owner = { user_metadata: { full_name?: unknown } } | null;

/** A co-founder on this machine knows no apps but these. */
export async function handOverApps(
  accessToken: string,
  apps: UserApp[],
  owner: Owner,
): Promise<void> {
  const fullName = owner?.user_metadata.full_name;
  await desktop().cofounderRuntimeSeed({
    accessToken,
    seed: { apps, fullName: typeof fullName === 'string' ? fullName : null },
  });
}

/** Mounted once for the whole window: it draws nothing. */
export function CofounderLocalBootstrap() {
  useCofounderLocalSync();
  useTimeZoneInCloud();
  return null;
}

/** Briefings come in the morning of their owner, whom a co-founder elsewhere can't ask for the zone. */
function useTimeZoneInCloud(): void {
  const isInCloud = useCofounderRuntime().data?.mode === 'cloud';
  const { userId, sessionUserId } = useSession();
  const isOwnAccount = sessionUserId !== null && userId === sessionUserId;
  const stored = useApiQuery(
    preferenceRoutes.getPreferences,
    isInCloud && isOwnAccount ? {} : null,
    { refetchInterval: afterFailure },
  ).data;
  const isMissing = stored?.hasTimezone === false;
  const { mutate } = useUpdatePreferences();
  useEffect(() => {
    if (isMissing) mutate({ timezone: ownTimeZone() });
  }, [isMissing, mutate]);
}

export function useCofounderLocalSync(): void {
  const queryClient = useQueryClient();
  const { mode, storage, running } = useCofounderRuntime().data ?? {};
  const isLocal = mode === 'local';
  const { count } = useDatabaseCount();
  const { user, userId, sessionUserId, accessToken } = useSession();
  const isOwnAccount = sessionUserId !== null && userId === sessionUserId;
  const { data: apps } = useUserApps(isOwnAccount ? userId : null);
  const taken = useRef({ seed: '', figures: '' });
  const [failures, setFailures] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a worker that came up is a new chance, and so is some time after a failure
  useEffect(() => {
    if (!isLocal || !isOwnAccount || !accessToken || !apps) return;
    // Right after a change of workspace the list may still be the other owner's.
    if (apps.some((app) => app.user_id !== sessionUserId)) return;
    const database = `${sessionUserId}:${storage}:${count}`;
    // It works while nobody looks at a page, and a token is only good for an hour.
    const seed = [database, accessToken, JSON.stringify(apps)].join();
    if (seed === taken.current.seed) return;
    taken.current.seed = seed;

    handOver().catch((error) => {
      taken.current.seed = '';
      console.warn('[cofounder-local] seed failed', error);
      // Not so soon each time that a worker which always dies would do nothing but start.
      setTimeout(() => setFailures(failures + 1), (failures + 1) * MINUTE_MS);
    });

    async function handOver() {
      try {
        await handOverApps(accessToken as string, apps as UserApp[], user);
        if (database === taken.current.figures) return;
        taken.current.figures = database;
        await desktop().cofounderRuntimeImport(accessToken as string);
      } finally {
        void queryClient.invalidateQueries({ queryKey: RUNTIME_KEY });
      }
    }
  }, [
    isLocal,
    storage,
    running,
    count,
    failures,
    isOwnAccount,
    sessionUserId,
    accessToken,
    apps,
    user,
  ]);

  // It may tell that the co-founder can't start.
  useEffect(
    () => desktop().onNotice(() => void queryClient.invalidateQueries({ queryKey: RUNTIME_KEY })),
    [queryClient],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: what a worker leaves behind never ends
  useEffect(() => {
    if (!isLocal) return undefined;
    const jobs = new Set<string>();
    const note = () => queryClient.setQueryData(LOCAL_JOBS_KEY, jobs.size);
    note();
    const readAgain = (answers: QueryFilters) =>
      paced(() => void queryClient.invalidateQueries(answers));
    const readAll = readAgain(COFOUNDER_ANSWERS);
    const readRuns = readAgain({ queryKey: apiKey(runRoutes.listRuns) });
    return desktop().onCofounderLocalJob(({ id, status }) => {
      const isOver = status === 'completed' || status === 'failed';
      if (isOver) jobs.delete(id);
      else jobs.add(id);
      note();
      if (isOver) readAll();
      else readRuns();
    });
  }, [isLocal, running, queryClient]);
}
