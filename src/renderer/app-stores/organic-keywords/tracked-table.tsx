/** The keywords that the owner follows, each with where the app stands now. */

import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { resolveTrendsAppId, resolveTrendsCountry } from '#renderer/data/hosted-api/store-data.ts';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import { FirstRows } from '#renderer/ui/layout/first-rows.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { DeltaBadge, EmptyState } from '#renderer/ui/states.tsx';
import { removeTrackedKeyword, type TrackedKeyword } from '../keyword-store.ts';
import { StoreLabel } from '../local-keyword-tracker/marks.tsx';
import { useKeywordChange, useKeywordTrend } from './queries.ts';

const byKeyword = (one: TrackedKeyword, other: TrackedKeyword) =>
  one.keyword.localeCompare(other.keyword) ||
  (one.country ?? '').localeCompare(other.country ?? '');

/** The build to which a keyword belongs, else the one that stands for all. */
export const buildOf = (
  { user_app_id: rowId }: Pick<TrackedKeyword, 'user_app_id'>,
  builds: readonly UserApp[],
  otherwise: UserApp,
): UserApp => builds.find(({ id }) => id === rowId) ?? otherwise;

type AppTrackedKeywordsMatrixProps = {
  userId: string;
  tracked: readonly TrackedKeyword[];
  builds: readonly UserApp[];
  /** Stands for keywords of no app, or of one that is gone. */
  app: UserApp;
  onOpenDetail: (row: TrackedKeyword) => void;
};

export function AppTrackedKeywordsMatrix({
  userId,
  tracked,
  builds,
  app,
  onOpenDetail,
}: AppTrackedKeywordsMatrixProps) {
  const [asked, setAsked] = useState<TrackedKeyword | null>(null);
  const removing = useKeywordChange((row: TrackedKeyword) =>
    removeTrackedKeyword(userId, row.keyword, row.user_app_id, row.country ?? undefined),
  );
  const removingId = removing.isPending ? removing.variables.id : null;
  if (tracked.length === 0) {
    return (
      <EmptyState
        tone="dashed"
        title="No tracked keywords yet"
        description="Add a keyword above and pick the countries you want to monitor."
      />
    );
  }
  return (
    <>
      <Table
        aria-label="Tracked keywords"
        className="ui-table-bleed min-w-130 table-fixed"
        containerClassName="-mx-6 w-auto border-t border-border"
      >
        <TableHeader>
          <TableRow>
            <TableHead className="w-[30%]">Keyword</TableHead>
            <TableHead className="w-[14%] max-lg:hidden">Store</TableHead>
            <TableHead className="w-[14%]">Rank</TableHead>
            <TableHead className="w-[12%]">Country</TableHead>
            <TableHead className="w-[18%]">Last checked</TableHead>
            <TableHead className="w-12">
              <span className="sr-only">Remove</span>
            </TableHead>
          </TableRow>
        </TableHeader>
        <TableBody>
          <FirstRows rows={tracked.toSorted(byKeyword)} colSpan={6}>
            {(row) => (
              <TrackedKeywordTableRow
                key={row.id}
                row={row}
                app={buildOf(row, builds, app)}
                isRemoving={removingId === row.id}
                onRequestRemove={() => setAsked(row)}
                onOpenDetail={() => onOpenDetail(row)}
              />
            )}
          </FirstRows>
        </TableBody>
      </Table>
      <ConfirmDialog
        isOpen={asked !== null}
        onClose={() => setAsked(null)}
        title="Stop tracking this keyword?"
        description={
          <>
            <strong>"{asked?.keyword}"</strong> ({asked?.country?.toUpperCase()}) will be removed
            from your tracked list. Historical rank data stays on the server.
          </>
        }
        confirmLabel="Remove"
        run={() => asked && removing.mutateAsync(asked)}
      />
    </>
  );
}

type TrackedKeywordTableRowProps = {
  row: TrackedKeyword;
  app: UserApp;
  isRemoving: boolean;
  onRequestRemove: () => void;
  onOpenDetail: () => void;
};

function TrackedKeywordTableRow({
  row,
  app,
  isRemoving,
  onRequestRemove,
  onOpenDetail,
}: TrackedKeywordTableRowProps) {
  const { keyword } = row;
  const platform = normalizePlatform(app.platform);
  const country = resolveTrendsCountry(row.country, platform);
  const storeAppId = resolveTrendsAppId(app, platform);
  const trend = useKeywordTrend(storeAppId, { keyword, platform, country });
  const { history = [], rankChange7d = null, isChecking = false } = trend.data ?? {};
  const rank = history.at(-1)?.rank ?? null;
  const isLoading = trend.isLoading || (isChecking && rank === null);
  return (
    <TableRow onClick={onOpenDetail}>
      <TableCell className="truncate text-body font-medium" title={keyword}>
        {keyword}
      </TableCell>
      <TableCell className="max-lg:hidden">
        <StoreLabel platform={platform} />
      </TableCell>
      <TableCell>
        {isLoading ? (
          <Spinner className="text-muted" />
        ) : rank === null ? (
          <span className="text-muted">—</span>
        ) : (
          <span className="flex items-center gap-2 tabular-nums">
            #{rank}
            {rankChange7d !== null && (
              <DeltaBadge value={rankChange7d} size="sm" format={(places) => String(places)} />
            )}
          </span>
        )}
      </TableCell>
      <TableCell>
        <span className="flex items-center gap-1.5">
          <CountryFlag code={country} />
          {country.toUpperCase()}
        </span>
      </TableCell>
      <TableCell>
        <LastCheck
          platform={platform}
          isLoading={isLoading}
          isActive={trend.data?.isActive ?? true}
          age={trend.data?.lastQueriedAt ? formatRelativeTime(trend.data.lastQueriedAt) : null}
        />
      </TableCell>
      <TableCell>
        <Button
          variant="ghost"
          size="icon-xs"
          title="Remove tracking"
          aria-label={`Untrack ${keyword} in ${country.toUpperCase()}`}
          isBusy={isRemoving}
          onClick={(event) => {
            event.stopPropagation();
            onRequestRemove();
          }}
        >
          <Trash2 aria-hidden />
        </Button>
      </TableCell>
    </TableRow>
  );
}

type LastCheckProps = {
  platform: StorePlatform;
  isLoading: boolean;
  isActive: boolean;
  age: string | null;
};

function LastCheck({ platform, isLoading, isActive, age }: LastCheckProps) {
  if (isLoading) return <span className="text-muted">…</span>;
  if (!isActive) {
    return (
      <span className="text-warning" title="Backend scraper is paused for this keyword.">
        paused
      </span>
    );
  }
  const store = platform === 'google' ? 'Google Play' : 'Apple';
  return (
    <span className="text-muted" title={age ? `Backend hit ${store} ${age}.` : undefined}>
      {age ?? '—'}
    </span>
  );
}
