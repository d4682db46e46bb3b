/** An App Store app's newest reviews, beside its figures. */

import { useQuery } from '@tanstack/react-query';
import { desktop } from '#renderer/data/bridge.ts';
import { EmptyNote } from '#renderer/ui/card-primitives.tsx';
import { formatDay, formatTime } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Territory } from './review-row.tsx';

const SHOWN = 12;

export function RecentReviews({ appId }: { appId: string }) {
  const query = useQuery({
    queryKey: ['recent-reviews', appId],
    queryFn: () =>
      desktop().getOwnedReviews({ platform: 'apple', appId, mode: 'local', limit: SHOWN }),
    retry: false,
  });
  return (
    <QueryView
      query={query}
      failure="The reviews did not load"
      dense
      isEmpty={({ reviews }) => reviews.length === 0}
      empty={<EmptyNote>No recent reviews in this window.</EmptyNote>}
    >
      {({ reviews }) => (
        <Table>
          <DataTable
            columns={[
              {
                title: 'Reviewer',
                className: 'w-full max-w-0',
                cell: ({ author, title }) => (
                  <>
                    <span className="block truncate">{author}</span>
                    {title && (
                      <span title={title} className="block truncate text-caption text-muted">
                        {title}
                      </span>
                    )}
                  </>
                ),
              },
              {
                title: 'Country',
                cell: ({ territory }) =>
                  territory ? <Territory platform="apple" territory={territory} /> : '—',
              },
              { title: 'Rating', numeric: true, cell: ({ rating }) => `${rating}★` },
              { title: 'Version', cell: ({ appVersion }) => appVersion ?? '—' },
              {
                title: 'Last seen',
                className: 'whitespace-nowrap',
                cell: ({ createdAt }) => formatSeenAt(createdAt),
              },
            ]}
            rows={reviews.slice(0, SHOWN)}
            keyOf={({ id }) => id}
          />
        </Table>
      )}
    </QueryView>
  );
}

export function formatSeenAt(value: string | null): string {
  if (!value) return '—';
  const time = new Date(value);
  if (Number.isNaN(time.getTime())) return value;
  const isToday = time.toDateString() === new Date().toDateString();
  return isToday ? `Today at ${formatTime(time)}` : formatDay(time);
}
