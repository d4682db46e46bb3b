/** Tracked keywords, each with where the project stands for it. */

import { RefreshCw } from 'lucide-react';
import { type Dispatch, memo, type ReactNode, type SetStateAction } from 'react';
import type { KeywordSort, SeoKeyword } from '#common/seo.ts';
import { RankDelta } from '#renderer/app-stores/local-keyword-tracker/marks.tsx';
import { Button, Checkbox } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatCurrencyAmount } from '#renderer/ui/formatters.ts';
import { stepThroughRows } from '#renderer/ui/layout/row-keys.ts';
import { SortHead, type Sorting } from '#renderer/ui/layout/sort-head.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { useLiveCheck } from '../data/keywords.ts';
import { DomainStack } from '../overview/domain-icon.tsx';
import { formatCheckTime, formatPosition } from '../overview/figures.ts';
import { Difficulty, HINTS, Intent } from './metrics.tsx';

export type Selection = ReadonlySet<string>;

type KeywordTableProps = {
  keywords: readonly SeoKeyword[];
  /** Whether the project has a page in the App Store. */
  hasApp: boolean;
  sorting: Sorting<KeywordSort>;
  onSort: (sorting: Sorting<KeywordSort>) => void;
  selection: Selection;
  onSelect: Dispatch<SetStateAction<Selection>>;
  openId: string | null;
  onOpen: Dispatch<SetStateAction<string | null>>;
  /** Under the last row. */
  footer?: ReactNode;
};

export function KeywordTable(props: KeywordTableProps) {
  const { keywords, hasApp, sorting, onSort, selection, onSelect, openId, onOpen, footer } = props;
  const ids = keywords.map(({ id }) => id);
  const areAllSelected = ids.length > 0 && ids.every((id) => selection.has(id));
  const isOpen = openId !== null;
  // What the pane tells as well gives way to the names.
  const beside = isOpen ? 'hidden' : '';
  const hasAppColumn = hasApp && !isOpen;
  const sort = { sorting, onSort, numeric: true };
  return (
    <Table
      // So that names have room in the smallest window.
      className="ui-table-bleed max-xl:[&_:is(td,th):not(:first-child,:last-child)]:px-1.5"
      containerClassName="@container flex-1"
      aria-label="Tracked keywords"
    >
      <TableHeader>
        <TableRow>
          <TableHead>
            <Checkbox
              aria-label="Select all"
              checked={areAllSelected || (ids.some((id) => selection.has(id)) && 'indeterminate')}
              onCheckedChange={() => onSelect(new Set(areAllSelected ? [] : ids))}
            />
          </TableHead>
          <SortHead label="Keyword" column="keyword" {...sort} numeric={false} />
          <SortHead label="Website" column="position" hint={HINTS.position} {...sort} />
          {hasAppColumn && (
            <SortHead
              label="App Store"
              column="appStorePosition"
              hint={HINTS.appStorePosition}
              {...sort}
            />
          )}
          <TableHead numeric title={HINTS.change}>
            Change
          </TableHead>
          <SortHead label="Volume" column="volume" hint={HINTS.volume} {...sort} />
          <SortHead
            label="Difficulty"
            column="difficulty"
            hint={HINTS.difficulty}
            className={beside}
            {...sort}
          />
          <SortHead label="CPC" column="cpc" hint={HINTS.cpc} className={beside} {...sort} />
          <SortHead
            label="Last check"
            column="lastCheckedAt"
            className={beside}
            {...sort}
            numeric={false}
          />
          <TableHead className={cx('@max-4xl:hidden', beside)}>Top results</TableHead>
          <TableHead>
            <span className="sr-only">Check now</span>
          </TableHead>
        </TableRow>
      </TableHeader>
      <TableBody onKeyDown={(event) => stepThroughRows(event, isOpen)}>
        {keywords.length === 0 && (
          <TableEmpty colSpan={11}>No keywords match the current filters.</TableEmpty>
        )}
        {keywords.map((keyword) => (
          <KeywordRow
            key={keyword.id}
            {...{ keyword, beside, onSelect, onOpen }}
            hasApp={hasAppColumn}
            isOpen={keyword.id === openId}
            isSelected={selection.has(keyword.id)}
          />
        ))}
        {footer}
      </TableBody>
    </Table>
  );
}

type KeywordRowProps = Pick<KeywordTableProps, 'onSelect' | 'onOpen'> & {
  keyword: SeoKeyword;
  hasApp: boolean;
  beside: string;
  isOpen: boolean;
  isSelected: boolean;
};

/** There are hundreds, and a click changes one. */
const KeywordRow = memo(function KeywordRow(props: KeywordRowProps) {
  const { keyword: row, hasApp, beside, isOpen, isSelected, onSelect, onOpen } = props;
  const { id, keyword, metrics, tags } = row;
  return (
    <TableRow
      data-state={isOpen ? 'selected' : undefined}
      onClick={() => onOpen((open) => (open === id ? null : id))}
    >
      <TableCell onClick={(event) => event.stopPropagation()}>
        <Checkbox
          aria-label={`Select ${keyword}`}
          checked={isSelected}
          onCheckedChange={() =>
            onSelect((selection) => selection.symmetricDifference(new Set([id])))
          }
        />
      </TableCell>
      <TableCell>
        <span className={cx('flex items-center gap-2', !row.isActive && 'opacity-50')}>
          <span className="max-w-72 truncate text-body font-medium xl:max-w-md" title={keyword}>
            {keyword}
          </span>
          <AiOverviewBadge keyword={row} />
          <Intent of={metrics?.searchIntent} />
          {!row.isActive && (
            <Badge size="sm" variant="outline">
              Paused
            </Badge>
          )}
        </span>
        {tags.length > 0 && (
          <span className="block truncate text-caption text-faint">{tags.join(' · ')}</span>
        )}
      </TableCell>
      <TableCell numeric>{formatPosition(row.latestWebsitePosition)}</TableCell>
      {hasApp && (
        <TableCell numeric className="text-muted">
          {formatPosition(row.latestAppStorePosition)}
        </TableCell>
      )}
      <TableCell numeric>
        <RankDelta current={row.latestWebsitePosition} previous={row.previousWebsitePosition} />
      </TableCell>
      <TableCell numeric>
        {typeof metrics?.searchVolume === 'number' ? (
          <ShortFigure value={metrics.searchVolume} />
        ) : (
          '—'
        )}
      </TableCell>
      <TableCell numeric className={beside}>
        <Difficulty value={metrics?.difficulty} />
      </TableCell>
      <TableCell numeric className={cx('text-muted', beside)}>
        {formatCurrencyAmount(metrics?.cpc, 'USD')}
      </TableCell>
      <TableCell className={cx('whitespace-nowrap text-muted', beside)}>
        {formatCheckTime(row.lastCheckedAt)}
      </TableCell>
      <TableCell className={cx('@max-4xl:hidden', beside)}>
        <DomainStack domains={row.latestTopDomains} />
      </TableCell>
      <TableCell className="w-0" onClick={(event) => event.stopPropagation()}>
        <LiveCheck id={id} />
      </TableCell>
    </TableRow>
  );
});

function AiOverviewBadge({ keyword }: { keyword: SeoKeyword }) {
  const { aiOverviewPresent, aiOverviewCitesProject } = keyword;
  if (!aiOverviewPresent && !aiOverviewCitesProject) return null;
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Badge size="sm" variant={aiOverviewCitesProject ? 'highlight' : 'outline'}>
          AI
        </Badge>
      </TooltipTrigger>
      <TooltipContent>
        {aiOverviewCitesProject
          ? "Google's AI Overview cites you for this query."
          : "This query has an AI Overview, but it doesn't cite you."}
      </TooltipContent>
    </Tooltip>
  );
}

/** Each row checks by itself, and tells its own failure. */
function LiveCheck({ id }: { id: string }) {
  const check = useLiveCheck();
  const hint = check.error
    ? check.error.message || 'Check failed.'
    : 'Check this keyword now (uses provider credits).';
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label="Check rank now"
          isBusy={check.isPending}
          onClick={() => check.mutate({ id })}
          className={check.error ? 'text-destructive' : undefined}
        >
          <RefreshCw aria-hidden />
        </Button>
      </TooltipTrigger>
      <TooltipContent>{hint}</TooltipContent>
    </Tooltip>
  );
}
