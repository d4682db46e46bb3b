/** Everybody who installed the app, newest first. */

import { useState } from 'react';
import {
  type AnalyticsRange,
  type AnalyticsUser,
  USER_STATUSES,
  type UserStatus,
} from '#common/analytics.ts';
import { capitalized } from '#common/capitalized.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { useAnalyticsUsers } from '../data/views.ts';
import { FilterList, type FilterListProps } from '../filter-list.tsx';
import { LiveStrip } from '../live-users/live.tsx';
import { useTableState } from '../table-state.tsx';
import { DIMMED, TableSection, ViewTabs } from '../view-kit.tsx';
import { UserRowsTable } from './user-rows-table.tsx';
import { UserSheet } from './user-sheet.tsx';

const STATUS_OPTIONS = USER_STATUSES.map((value) => ({ value, label: capitalized(value) }));

type UsersViewProps = FilterListProps & { appId: string; range: AnalyticsRange };

export function UsersView({ appId, range, filters, onFiltersChange }: UsersViewProps) {
  const [status, setStatus] = useState<UserStatus>('all');
  const [opened, setOpened] = useState<AnalyticsUser | null>(null);
  const query = useAnalyticsUsers(appId, range, status, filters);
  const users = query.data?.pages.flatMap((page) => page.users) ?? [];
  const state = useTableState(
    query,
    users.length === 0 && (
      <EmptyState
        dense
        tone="plain"
        title={
          status === 'all'
            ? 'No users in this period yet'
            : 'No users with this status in this period'
        }
        description="Users appear a few seconds after the app sends its first event."
      />
    ),
  );
  const { isFetchingNextPage } = query;
  return (
    <div className="grid min-w-0 gap-4">
      <LiveStrip appId={appId} />
      <TableSection
        title="Users"
        description="Newest installs first. Open a user to see their source, link, click and every event."
        actions={
          <ViewTabs
            aria-label="Status"
            value={status}
            onValueChange={setStatus}
            options={STATUS_OPTIONS}
          />
        }
        toolbar={filters.length > 0 && <FilterList {...{ filters, onFiltersChange }} />}
        tableClassName={query.isPlaceholderData ? DIMMED : undefined}
        footer={
          query.hasNextPage && (
            <div className="flex items-center justify-center gap-3">
              <Failure error={query.isFetchNextPageError && query.error} />
              <Button
                variant="outline"
                size="sm"
                disabled={isFetchingNextPage}
                onClick={() => void query.fetchNextPage()}
              >
                {isFetchingNextPage ? 'Loading…' : 'Load more'}
              </Button>
            </div>
          )
        }
      >
        <UserRowsTable rows={users} onOpen={setOpened} showStatus state={state} />
      </TableSection>
      <PageMeta>
        A user is one install. Purchases are linked to an install when the app calls{' '}
        <code className="font-mono">Orvanta.identify</code> with the same app user id it gives
        RevenueCat or Superwall.
      </PageMeta>
      <UserSheet appId={appId} row={opened} onClose={() => setOpened(null)} />
    </div>
  );
}
