/** What the panels of the local data view have in common. */

import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { Badge } from '#renderer/ui/states.tsx';
import { localDataKeys } from '../store-analytics/queries.ts';
import type { DatasetPanelProps } from './panels.ts';

export const LocalBadge = () => (
  <Badge variant="secondary" size="sm" title="From the databases on this machine">
    Local
  </Badge>
);

/** Refreshing the page reads everything of the local store again. */
export function useLocalDataRefresh(register: DatasetPanelProps['onRegisterRefresh']): void {
  const queryClient = useQueryClient();
  useEffect(() => {
    register(() => queryClient.invalidateQueries({ queryKey: localDataKeys.all }));
    return () => register(null);
  }, [register, queryClient]);
}
