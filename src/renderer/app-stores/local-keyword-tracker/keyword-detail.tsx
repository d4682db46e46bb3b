/** One keyword: where its app stands, how that changed, and who else is there. */

import { lazy, Suspense, useEffect } from 'react';
import type { LocalKeywordDetails } from '#bridge/keyword-tracker.ts';
import { counted } from '#common/counted.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { formatDate, formatNumber } from '#renderer/ui/formatters.ts';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { Badge, Skeleton } from '#renderer/ui/states.tsx';
import { RankDelta, StoreLabel } from './marks.tsx';
import { RankedAppsList } from './ranked-apps-list.tsx';

/** Brings the chart library along. */
const RankHistoryChart = lazy(() => import('./rank-history-chart.tsx'));

type LocalKeywordDetailViewProps = { row: LocalKeywordDetails; onBack: () => void };

export function LocalKeywordDetailView({ row, onBack }: LocalKeywordDetailViewProps) {
  const { keyword, country, platform, appName, currentRank, previousRank } = row;
  const setBreadcrumb = useSetBreadcrumb();
  useEffect(() => {
    setBreadcrumb([{ label: 'Local Keyword', onClick: onBack }, { label: keyword }]);
    return () => setBreadcrumb(null);
  }, [setBreadcrumb, keyword, onBack]);
  return (
    <DashboardPageContent maxWidth="5xl">
      <div className="flex flex-wrap items-center gap-2">
        <Badge variant="outline">
          <CountryFlag code={country} />
          {country.toUpperCase()}
        </Badge>
        <Badge variant="outline">
          <StoreLabel platform={platform} />
        </Badge>
        {appName && <Badge variant="outline">{appName}</Badge>}
        {currentRank !== null && <Badge variant="success">#{currentRank}</Badge>}
      </div>
      <MetricStrip>
        <KpiTile label="Your Rank" {...rankTile(row)} />
        <KpiTile
          label="Change"
          value={
            currentRank === null || previousRank === null ? (
              '—'
            ) : (
              <RankDelta current={currentRank} previous={previousRank} />
            )
          }
          meta="vs previous"
        />
        <KpiTile label="Pool" value={formatNumber(row.resultCount)} meta="apps competing" />
        <KpiTile
          label="Checks"
          value={formatNumber(row.checks)}
          meta={row.lastCheckedAt ? `last ${formatDate(row.lastCheckedAt)}` : 'never'}
        />
      </MetricStrip>
      <DashboardPanel
        title="Your rank over time"
        description={`${appName ?? 'Your app'} · history from on-demand refreshes`}
        bodyClassName="p-4"
      >
        <RankHistory row={row} />
      </DashboardPanel>
      <RankedAppsList row={row} />
    </DashboardPageContent>
  );
}

function rankTile({ appStoreId, currentRank, lastCheckedAt }: LocalKeywordDetails): {
  value: string;
  meta: string;
} {
  if (!appStoreId) return { value: '—', meta: 'no app tracked' };
  if (!lastCheckedAt) return { value: '—', meta: 'not checked yet' };
  if (currentRank === null) return { value: '—', meta: 'not in top 200' };
  return { value: `#${currentRank}`, meta: 'current position' };
}

function RankHistory({ row }: { row: LocalKeywordDetails }) {
  const missing = whyNoChart(row);
  if (missing) return <p className="py-6 text-center text-muted">{missing}</p>;
  return (
    <Suspense fallback={<Skeleton className="h-45" />}>
      <RankHistoryChart row={row} />
    </Suspense>
  );
}

/** Null once there are two ranks to join with a line. */
export function whyNoChart(
  row: Pick<LocalKeywordDetails, 'appStoreId' | 'keyword' | 'country' | 'history' | 'checks'>,
): string | null {
  const { appStoreId, keyword, country, history, checks } = row;
  if (!appStoreId) {
    return `No app is tracked for “${keyword}” — only the competing pool and ranked apps are recorded. Select an app to chart its rank over time.`;
  }
  const ranked = history.filter(({ rank }) => rank !== null).length;
  if (ranked >= 2) return null;
  if (ranked === 1) return `Refresh again to build rank history for “${keyword}”.`;
  if (history.length === 0) return `Refresh to fetch the first rank for “${keyword}”.`;
  const times = counted(checks, 'time');
  return `Not ranking in the top 200 for “${keyword}” (${country.toUpperCase()}). It has been checked ${times} — try a more specific keyword.`;
}
