import { MOVER_DAYS, type SeoKeywordMover, type SeoKeywordMovers } from '#common/seo.ts';
import { RankDelta } from '#renderer/app-stores/local-keyword-tracker/marks.tsx';
import { formatCompact } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { type Query, QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { formatPosition } from './figures.ts';

type MoversProps = {
  query: Query<SeoKeywordMovers>;
  onOpen: (mover: SeoKeywordMover) => void;
};

export const Movers = ({ query, onOpen }: MoversProps) => (
  <QueryView
    query={query}
    dense
    loading={<MoversSkeleton />}
    failure="Couldn't load what has moved"
  >
    {({ gainers, losers }) => (
      <div className="grid grid-cols-2 items-start gap-4">
        <MoversPanel
          title="Biggest gains"
          rows={gainers}
          empty={`No upward moves in the last ${MOVER_DAYS} days.`}
          onOpen={onOpen}
        />
        <MoversPanel
          title="Biggest drops"
          rows={losers}
          empty={`Nothing slipped in the last ${MOVER_DAYS} days.`}
          onOpen={onOpen}
        />
      </div>
    )}
  </QueryView>
);

export const MoversSkeleton = () => (
  <div className="grid grid-cols-2 gap-4">
    <Skeleton className="h-60" />
    <Skeleton className="h-60" />
  </div>
);

type MoversPanelProps = {
  title: string;
  rows: readonly SeoKeywordMover[];
  empty: string;
  onOpen: (mover: SeoKeywordMover) => void;
};

function MoversPanel({ title, rows, empty, onOpen }: MoversPanelProps) {
  return (
    <DashboardPanel title={title}>
      {rows.length === 0 && <p className="px-4 py-6 text-center text-muted">{empty}</p>}
      <ul className="divide-y divide-border">
        {rows.map((mover) => (
          <li key={`${mover.keywordId} ${mover.target}`}>
            <button
              type="button"
              onClick={() => onOpen(mover)}
              className="flex h-12 w-full items-center gap-4 px-4 text-left -outline-offset-2 transition-colors hover:bg-muted/50"
            >
              <span className="grid min-w-0 flex-1">
                <span className="truncate font-medium" title={mover.keyword}>
                  {mover.keyword}
                </span>
                <span className="text-caption text-faint">
                  {formatCompact(mover.searchVolume)} searches ·{' '}
                  {mover.target === 'app_store' ? 'App Store' : 'Website'}
                </span>
              </span>
              <span className="text-label text-muted tabular-nums">
                {formatPosition(mover.previousPosition)} → {formatPosition(mover.currentPosition)}
              </span>
              <span className="w-8 text-right tabular-nums">
                <RankDelta current={mover.currentPosition} previous={mover.previousPosition} />
              </span>
            </button>
          </li>
        ))}
      </ul>
    </DashboardPanel>
  );
}
