/** What the panels of the local data view have in common. */

import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useEffect } from 'react';
import type { DesktopOverview } from '#bridge/sync.ts';
import { reload } from '#renderer/data/api/hooks.ts';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import type { AppsQuery, UserApp } from '#renderer/data/user-apps.ts';
import type { RefreshHandler } from '#renderer/ui/layout/page-header.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { LOCAL_DATA } from '../store-analytics/queries.ts';

export type DatasetPanelProps = {
  overview: DesktopOverview;
  /** One row a store build. */
  apps: readonly UserApp[];
  appsQuery: AppsQuery;
  /** Figures come from the provider itself where it can be asked for any days. */
  isLive?: boolean;
  /** Starts the dataset's sync; nothing while its provider isn't connected. */
  headerSyncAction: ReactNode;
  /** Leads to figures from wherever the panel has none to show. */
  emptyAction: ReactNode;
  /** Opens the form for a provider's keys. */
  onConnect: (provider: string) => void;
  /** Takes what the panel does when the page is refreshed; null once the panel is gone. */
  onRegisterRefresh: (handler: RefreshHandler | null) => void;
};

export const LocalBadge = () => (
  <Badge variant="secondary" size="sm" title={`From the databases on ${THIS_MACHINE}`}>
    Local
  </Badge>
);

/** Refreshing the page reads everything of the local store again. */
export function useLocalDataRefresh(register: DatasetPanelProps['onRegisterRefresh']): void {
  const queryClient = useQueryClient();
  useEffect(() => {
    register(() => reload(queryClient, ...LOCAL_DATA));
    return () => register(null);
  }, [register, queryClient]);
}
