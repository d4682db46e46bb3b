/** The window's state, and the one record through which screens read and change it. */

import { useQueryClient } from '@tanstack/react-query';
import { useCallback, useMemo, useRef, useState } from 'react';
import { LOCAL_CHAT_THREADS_KEY } from '../frame/sidebar-chats.tsx';
import { loadWorkspaces, signOut, supabase, useSession } from '../session.ts';
import { dedupeUserAppsByProduct, useUserApps } from '../user-apps.ts';
import { FIRST_PLACE, followLink, navigated, type Place } from './navigation.ts';
import type { DashboardView, RefreshHandler, Shell } from './shell.ts';
import { useOverview } from './use-overview.ts';

export function useShell(userId: string) {
  const { user, ownerEmail } = useSession();
  const queryClient = useQueryClient();
  const [place, setPlace] = useState<Place>(FIRST_PLACE);
  const [isAddAppOpen, setIsAddAppOpen] = useState(false);
  const { overview, error: overviewError, ...mainProcess } = useOverview();
  const { data, error: appsError, isPending, refetch } = useUserApps(userId);
  const allApps = useMemo(() => data ?? [], [data]);
  const apps = useMemo(() => dedupeUserAppsByProduct(allApps), [allApps]);

  const refreshHandlers = useRef(new Map<DashboardView, RefreshHandler>());
  const { view } = place;
  const registerRefresh = useCallback(
    (handler: RefreshHandler | null) => {
      if (handler) refreshHandlers.current.set(view, handler);
      else refreshHandlers.current.delete(view);
    },
    [view],
  );
  const refreshPage = () => (refreshHandlers.current.get(view) ?? mainProcess.refresh)();

  // Screens keep these in effects, so they stay the same for as long as the window.
  const actions = useMemo(
    () => ({
      navigate: (next: DashboardView, options = {}) =>
        setPlace((now) => navigated(now, next, options)),
      selectApp: (rowId: string) => setPlace((now) => navigated(now, 'app', { appId: rowId })),
      openSettings: (section: string | null = null) =>
        setPlace((now) => ({ ...now, settings: { section } })),
      closeSettings: () => setPlace((now) => ({ ...now, settings: null })),
      openAddApp: () => setIsAddAppOpen(true),
      signOut,
    }),
    [],
  );

  const shell: Shell = {
    userId,
    ownerEmail,
    userEmail: user?.email ?? null,
    apps,
    allApps,
    selectedApp: allApps.find((app) => app.id === place.appId) ?? null,
    appTab: place.appTab,
    areAppsLoading: isPending && !appsError,
    appsError,
    reloadApps: async () => {
      await refetch();
    },
    overview,
    overviewError,
    ...mainProcess,
    registerRefresh,
    localDataset: place.localDataset,
    places: place.places,
    goTo: (area, areaPlace) =>
      setPlace((now) => ({
        ...now,
        view: area,
        places: { ...now.places, [area]: areaPlace },
        settings: null,
      })),
    ...actions,
    openLink: (link) => setPlace((now) => followLink(now, link, allApps) ?? now),
    settingsSection: place.settings?.section ?? null,
    reloadChats: () => queryClient.invalidateQueries({ queryKey: LOCAL_CHAT_THREADS_KEY }),
    reloadWorkspaces: async () => {
      if (user) await loadWorkspaces(supabase, user.id);
    },
  };

  return {
    shell,
    view,
    areSettingsOpen: place.settings !== null,
    refreshPage,
    isAddAppOpen,
    setIsAddAppOpen,
  };
}
