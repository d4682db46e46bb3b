import { useState } from 'react';
import type { AnalyticsFilter, AnalyticsRange, AnalyticsUser } from '#common/analytics.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { useAnalyticsUsers } from '../data/views.ts';
import { LiveButton } from '../live-users/live.tsx';
import { useTableState } from '../table-state.tsx';
import { UserRowsTable } from '../users/user-rows-table.tsx';
import { DIMMED, TableSection, ViewTabs } from '../view-kit.tsx';

const USER_FILTERS = [
  { value: 'all', label: 'All' },
  { value: 'paid', label: 'Paid' },
] as const;

const SHOWN = 8;

type RecentUsersProps = {
  appId: string;
  range: AnalyticsRange;
  filters: readonly AnalyticsFilter[];
  onOpen: (row: AnalyticsUser) => void;
  onSeeAll: () => void;
};

export function RecentUsers({ appId, range, filters, onOpen, onSeeAll }: RecentUsersProps) {
  const [status, setStatus] = useState<'all' | 'paid'>('all');
  const query = useAnalyticsUsers(appId, range, status, filters);
  const rows = query.data?.pages.flatMap((page) => page.users).slice(0, SHOWN) ?? [];
  const state = useTableState(
    query,
    rows.length === 0 &&
      (status === 'paid' ? 'No paying users in this period.' : 'No users in this period yet.'),
  );
  return (
    <TableSection
      title="Last user events"
      description="Newest first, with their last 7 days. Open one to see their source, link and every event."
      actions={
        <>
          <ViewTabs
            aria-label="Users"
            value={status}
            onValueChange={setStatus}
            options={USER_FILTERS}
          />
          <LiveButton appId={appId} />
          <Button variant="ghost" size="xs" onClick={() => onSeeAll()}>
            See all
          </Button>
        </>
      }
      tableClassName={query.isPlaceholderData ? DIMMED : undefined}
    >
      <UserRowsTable rows={rows} onOpen={onOpen} state={state} />
    </TableSection>
  );
}
