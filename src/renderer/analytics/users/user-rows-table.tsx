import type { ReactNode } from 'react';
import type { AnalyticsUser } from '#common/analytics.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatUsd } from '#renderer/ui/formatters.ts';
import {
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Status } from '#renderer/ui/states.tsx';
import { timeAgo } from '../figures.ts';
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
export function UserRowsTable({ rows, onOpen, showStatus = false, state }: UserRowsTableProps) {
  const showsActivity = rows.some(({ activity7d }) => activity7d);
  return (
    <>
      <TableHeader>
        <TableRow>
          <TableHead>User</TableHead>
          <TableHead className={FROM.sm}>Location</TableHead>
          <TableHead className={FROM.md}>Device</TableHead>
          <TableHead className={FROM.lg}>Source</TableHead>
          <TableHead numeric>Proceeds</TableHead>
          {showsActivity && <TableHead className={FROM.sm}>Last 7 days</TableHead>}
          {showStatus && <TableHead className={FROM.md}>Status</TableHead>}
        </TableRow>
      </TableHeader>
      <TableBody>
        {state ? (
          <TableEmpty colSpan={5 + Number(showsActivity) + Number(showStatus)}>{state}</TableEmpty>
        ) : (
          rows.map((row) => (
            <UserRow key={row.installId} {...{ row, onOpen, showsActivity, showStatus }} />
          ))
        )}
      </TableBody>
    </>
  );
}

type UserRowProps = Pick<UserRowsTableProps, 'onOpen' | 'showStatus'> & {
  row: AnalyticsUser;
  showsActivity: boolean;
};

function UserRow({ row, onOpen, showsActivity, showStatus }: UserRowProps) {
  const { primary, secondary } = placeOf(row);
  const source = rowLabel('source', row.source);
  const status = statusOf(row.status);
  return (
    <TableRow onClick={() => onOpen(row)}>
      <TableCell>
        <span className="flex min-w-0 items-center gap-2.5">
          <UserAvatar seed={seedOf(row)} />
          <span className="min-w-0">
            <span className="block truncate text-body font-medium">{nameOf(row)}</span>
            <span className="text-muted">
              {timeAgo(row.lastSeenAt)}
              <span className="sm:hidden"> · {primary}</span>
            </span>
          </span>
        </span>
      </TableCell>
      <TableCell className={FROM.sm}>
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
      </TableCell>
      <TableCell className={FROM.md}>
        <span className="flex items-center gap-1.5">
          <PlatformIcon platform={row.platform} />
          <span className="max-w-36 truncate">{deviceText(row)}</span>
        </span>
      </TableCell>
      <TableCell className={cx(FROM.lg, source.muted && 'text-muted')}>{source.text}</TableCell>
      <TableCell numeric className={row.revenueUsd ? undefined : 'text-muted'}>
        {row.revenueUsd ? formatUsd(row.revenueUsd) : '—'}
      </TableCell>
      {showsActivity && (
        <TableCell className={FROM.sm}>
          <ActivityStrip values={row.activity7d} />
        </TableCell>
      )}
      {showStatus && (
        <TableCell className={FROM.md}>
          <Status tone={status.tone}>{status.text}</Status>
        </TableCell>
      )}
    </TableRow>
  );
}
