import type { ReactNode } from 'react';
import type { AnalyticsUser } from '#common/analytics.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { formatRelativeTime, formatUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Status } from '#renderer/ui/states.tsx';
import { rowLabel } from '../labels.ts';
import { ActivityStrip } from '../live-users/activity-strip.tsx';
import { UserAvatar } from '../live-users/user-avatar.tsx';
import { PlatformIcon } from '../platform-icon.tsx';
import { deviceText, nameOf, placeOf, seedOf, statusOf } from './user-texts.ts';

type UserRowsTableProps = {
  rows: readonly AnalyticsUser[];
  onOpen: (row: AnalyticsUser) => void;
  showStatus?: boolean;
  /** In place of the rows. */
  state?: ReactNode;
};

/** From which width of the window a column shows. */
const FROM = {
  sm: 'hidden sm:table-cell',
  md: 'hidden md:table-cell',
  lg: 'hidden lg:table-cell',
};

/** The head and the body of a table that the caller frames. */
export const UserRowsTable = ({ rows, onOpen, showStatus = false, state }: UserRowsTableProps) => (
  <DataTable
    columns={[
      { title: 'User', cell: (row) => <User row={row} /> },
      { title: 'Location', className: FROM.sm, cell: (row) => <Location row={row} /> },
      {
        title: 'Device',
        className: FROM.md,
        cell: (row) => (
          <span className="flex items-center gap-1.5">
            <PlatformIcon platform={row.platform} />
            <span className="max-w-36 truncate">{deviceText(row)}</span>
          </span>
        ),
      },
      {
        title: 'Source',
        className: FROM.lg,
        cell: ({ source }) => {
          const { text, muted } = rowLabel('source', source);
          return muted ? <span className="text-muted">{text}</span> : text;
        },
      },
      {
        title: 'Proceeds',
        numeric: true,
        cell: ({ revenueUsd }) =>
          revenueUsd ? formatUsd(revenueUsd) : <span className="text-muted">—</span>,
      },
      rows.some(({ activity7d }) => activity7d) && {
        title: 'Last 7 days',
        className: FROM.sm,
        cell: ({ activity7d }) => <ActivityStrip values={activity7d} />,
      },
      showStatus && {
        title: 'Status',
        className: FROM.md,
        cell: (row) => {
          const { tone, text } = statusOf(row.status);
          return <Status tone={tone}>{text}</Status>;
        },
      },
    ]}
    rows={state ? [] : rows}
    keyOf={({ installId }) => installId}
    onOpen={onOpen}
    empty={state}
  />
);

function User({ row }: { row: AnalyticsUser }) {
  return (
    <span className="flex min-w-0 items-center gap-2.5">
      <UserAvatar seed={seedOf(row)} />
      <span className="min-w-0">
        <span className="block truncate text-body font-medium">{nameOf(row)}</span>
        <span className="text-muted">
          seen {formatRelativeTime(row.lastSeenAt)}
          <span className="sm:hidden"> · {placeOf(row).primary}</span>
        </span>
      </span>
    </span>
  );
}

function Location({ row }: { row: AnalyticsUser }) {
  const { primary, secondary } = placeOf(row);
  return (
    <span className="flex items-center gap-2">
      {row.country && <CountryFlag code={row.country} />}
      <span className="min-w-0">
        <span className="block max-w-40 truncate" title={primary}>
          {primary}
        </span>
        {secondary && (
          <span className="block max-w-40 truncate text-caption text-muted" title={secondary}>
            {secondary}
          </span>
        )}
      </span>
    </span>
  );
}
