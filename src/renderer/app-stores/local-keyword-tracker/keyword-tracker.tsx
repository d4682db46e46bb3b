/** Where the owner's apps stand in the stores' searches, checked from this machine. */

import { TextSearch } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import type { KeywordRankSort, LocalKeywordRow } from '#bridge/keyword-tracker.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { type RefreshHandler, usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import type { Sorting } from '#renderer/ui/layout/sort-head.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { SearchInput } from '#renderer/ui/search-input.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { AddKeyword, RefreshAll } from './add-keyword.tsx';
import { LocalKeywordDetailView } from './keyword-detail.tsx';
import { KeywordTable } from './keyword-table.tsx';
import { useKeywordRanks, useRefreshOne, useRemoveKeyword, useTrackedKeyword } from './queries.ts';
import { toTrackableApps } from './trackable-apps.ts';

type LocalKeywordTrackerProps = {
  /** One row a store build. */
  apps: readonly UserApp[];
  /** The window counts the keywords too. */
  onListChange: () => Promise<void>;
  registerRefresh: (handler: RefreshHandler | null) => void;
};

export function LocalKeywordTracker({
  apps: allApps,
  onListChange,
  registerRefresh,
}: LocalKeywordTrackerProps) {
  const apps = toTrackableApps(allApps);
  const [search, setSearch] = useState('');
  const [sorting, setSorting] = useState<Sorting<KeywordRankSort>>({
    key: 'added',
    isDescending: true,
  });
  const query = useKeywordRanks(search, sorting);
  const { data, refetch } = query;
  // Until all are back after a search: the field would go while somebody types in it.
  const isSearched = Boolean(search || data?.search);
  const [openId, setOpenId] = useState<string | null>(null);
  const close = useCallback(() => setOpenId(null), []);
  const refreshing = useRefreshOne();
  const removing = useRemoveKeyword();
  const [toRemove, setToRemove] = useState<LocalKeywordRow | null>(null);
  useEffect(() => {
    registerRefresh(async () => {
      await refetch();
    });
    return () => registerRefresh(null);
  }, [registerRefresh, refetch]);
  usePageHeaderExtension({
    inlineMeta: data?.lastRefreshedAt && (
      <PageMeta>Checked {formatRelativeTime(data.lastRefreshedAt)}</PageMeta>
    ),
    extraActions: (
      <>
        {(query.hasNextPage || isSearched) && (
          <SearchInput
            aria-label="Find a keyword or app"
            placeholder="Find a keyword or app"
            onSearch={setSearch}
            className="h-7 w-48"
          />
        )}
        {data && (data.rows.length > 0 || isSearched) && <RefreshAll progress={data.refresh} />}
      </>
    ),
  });

  if (openId) return <OpenKeyword id={openId} onBack={close} />;
  return (
    <div className="ui-fill">
      <PageBar>
        <AddKeyword apps={apps} onAdded={onListChange} />
      </PageBar>
      <Failure error={refreshing.error} className="mx-6 mt-4" />
      <QueryView
        query={query}
        failure="Your keywords did not load"
        className="m-6"
        isEmpty={({ rows }) => rows.length === 0}
        empty={
          search ? (
            <EmptyState
              tone="plain"
              title={`No tracked keyword or app has “${search}” in its name`}
            />
          ) : (
            <EmptyState
              tone="plain"
              icon={TextSearch}
              title="No keywords yet"
              description="Track a search term to see where your app stands for it, and which apps rank above."
            />
          )
        }
      >
        {({ rows, rowCount }) => (
          <KeywordTable
            {...{ rows, rowCount, apps, sorting }}
            onSort={setSorting}
            onMore={query.fetchNextPage}
            refreshingId={refreshing.isPending ? refreshing.variables : null}
            onOpen={setOpenId}
            onRefresh={refreshing.mutate}
            onRemove={setToRemove}
          />
        )}
      </QueryView>
      <ConfirmDialog
        title={`Stop tracking “${toRemove?.keyword}”?`}
        description="Its rank history goes too."
        confirmLabel="Remove keyword"
        isOpen={toRemove !== null}
        onClose={() => setToRemove(null)}
        run={() => toRemove && removing.mutateAsync(toRemove.id, { onSuccess: onListChange })}
      />
    </div>
  );
}

function OpenKeyword({ id, onBack }: { id: string; onBack: () => void }) {
  return (
    <QueryView query={useTrackedKeyword(id)} failure="The keyword did not load" className="m-6">
      {(row) => row && <LocalKeywordDetailView row={row} onBack={onBack} />}
    </QueryView>
  );
}
