/** What the main process last told of the connector, the local data and the syncs. */

import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect } from 'react';
import type { DesktopOverview, RoutingPreference, SyncRun } from '#bridge/sync.ts';
import type { DataMode, SyncTarget } from '#common/providers.ts';
import { LOCAL_DATA, localDataKeys } from '#renderer/app-stores/store-analytics/queries.ts';
import { reload } from '#renderer/data/api/hooks.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { getAccessToken, getOwnerIdentity } from '#renderer/data/session.ts';
import { syncActivityActions } from '#renderer/data/sync-activity.ts';
import { getErrorMessage } from '#renderer/ui/states.tsx';

export function useOverview() {
  const queryClient = useQueryClient();
  const { data, error, refetch } = useQuery({
    queryKey: localDataKeys.overview,
    queryFn: () => desktop().getDesktopOverview(),
  });

  const keep = useCallback(
    (overview: DesktopOverview) => queryClient.setQueryData(localDataKeys.overview, overview),
    [queryClient],
  );

  useEffect(() => {
    const { onSyncStarted, onSyncFinished } = desktop();
    const endings = [onSyncStarted, onSyncFinished].map((subscribe) =>
      subscribe(({ overview }) => keep(overview)),
    );
    return () => {
      for (const end of endings) end();
    };
  }, [keep]);

  // What a sync has brought shows on every screen, in place of what it showed before.
  useEffect(
    () =>
      desktop().onSyncFinished(() => {
        void reload(queryClient, ...LOCAL_DATA);
      }),
    [queryClient],
  );

  // It may tell of connections that were found again.
  useEffect(() => desktop().onNotice(() => void refetch()), [refetch]);

  useEffect(() => {
    if (data) syncActivityActions.setSyncRuns(data.syncRuns);
  }, [data]);

  const refresh = useCallback(async () => {
    await refetch();
  }, [refetch]);

  const runLocalSync = useCallback(
    async ({ provider, capability }: SyncTarget): Promise<SyncRun> => {
      syncActivityActions.markPending(provider, capability);
      try {
        const { ownerEmail } = getOwnerIdentity();
        const reply = await desktop().runLocalSync({
          provider,
          capability,
          ...(ownerEmail && { ownerEmail }),
        });
        keep(reply.overview);
        if (reply.run.status !== 'running') syncActivityActions.noteRefusal(reply.run);
        return reply.run;
      } catch (error) {
        const message = getErrorMessage(error) ?? 'Sync failed';
        const refused = { provider, capability, status: 'error', message, failures: [] } as const;
        syncActivityActions.noteRefusal(refused);
        throw error;
      }
    },
    [keep],
  );

  const changeMode = useCallback(
    async (preference: RoutingPreference, mode: DataMode) => {
      const { provider, capability, scopeType, scopeId } = preference;
      const accessToken = (await getAccessToken()) ?? undefined;
      const change = { provider, capability, scopeType, scopeId, mode, accessToken };
      keep((await desktop().setRoutingPreference(change)).overview);
    },
    [keep],
  );

  return { overview: data ?? null, error, refresh, runLocalSync, changeMode };
}
