/** The window's state, and the one record through which screens read and change it. */

import { useCallback, useMemo, useRef } from 'react';
import { dedupeUserAppsByProduct } from '#common/products.ts';
import type { AreaLink } from '#renderer/cofounder/navigation.tsx';
import { signOut, supabase, useSession } from '#renderer/data/session.ts';
import { useUserApps } from '#renderer/data/user-apps.ts';
import { loadWorkspaces } from '#renderer/data/workspaces.ts';
import type { RefreshHandler } from '#renderer/ui/layout/page-header.tsx';
import { followLink } from './navigation.ts';
import type { DashboardView, Shell } from './shell.ts';
import { useOverview } from './use-overview.ts';
import { changePlace, placeActions, usePlace } from './use-place.ts';

export function useShell(userId: string) {
  const { user, ownerEmail } = useSession();
  const place = usePlace();
  const { overview, error: overviewError, ...mainProcess } = useOverview();
  const appsQuery = useUserApps(userId);
  const { data, refetch } = appsQuery;
  const allApps = useMemo(() => data ?? [], [data]);
  const apps = useMemo(() => dedupeUserAppsByProduct(allApps), [allApps]);

  const openLink = useCallback(
    (link: AreaLink) => changePlace((now) => followLink(now, link, allApps) ?? now),
    [allApps],
  );

  const refreshHandlers = useRef(new Map<DashboardView, RefreshHandler>());
  const { view } = place;
  const registerRefresh = useCallback(
    (handler: RefreshHandler | null) => {
      if (handler) refreshHandlers.current.set(view, handler);
      else refreshHandlers.current.delete(view);
    },
    [view],
  );
  /** `ofHeader` is the refresh that the page gave its header. */
  const refreshPage = (ofHeader?: RefreshHandler) =>
    (refreshHandlers.current.get(view) ?? ofHeader ?? mainProcess.refresh)();

  const shell: Shell = {
    userId,
    ownerEmail,
    userEmail: user?.email ?? null,
    apps,
    allApps,
    selectedApp: allApps.find((app) => app.id === place.appId) ?? null,
    appTab: place.appTab,
    appsQuery,
    reloadApps: async () => {
      await refetch();
    },
    overview,
    overviewError,
    ...mainProcess,
    registerRefresh,
    localDataset: place.localDataset,
    places: place.places,
    ...placeActions,
    openLink,
    settingsSection: place.settings?.section ?? null,
    settingsItem: place.settings?.item ?? null,
    signOut,
    reloadWorkspaces: async () => {
      if (user) await loadWorkspaces(supabase, user.id);
    },
  };

  return { shell, place, refreshPage };
}
