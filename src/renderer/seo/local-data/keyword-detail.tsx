/** One keyword as this machine has it: where the site stood at each check, and who ranks now. */

import { lazy, Suspense, useEffect } from 'react';
import { capitalized } from '#common/capitalized.ts';
import type { SeoKeyword, SeoProject, SeoRankCheck } from '#common/seo.ts';
import { RankDelta } from '#renderer/app-stores/local-keyword-tracker/marks.tsx';
import { isRefusal } from '#renderer/data/api/error.ts';
import { formatCompact } from '#renderer/ui/formatters.ts';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { DashboardPageContent, PageMeta } from '#renderer/ui/layout/page.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, LoadingState, Skeleton } from '#renderer/ui/states.tsx';
import { SerpResults } from '../keywords/serp-results.tsx';
import { formatCheckTime, formatPosition } from '../overview/figures.ts';
import { DATASET } from './project-detail.tsx';
import { useLocalHistory, useLocalKeyword } from './queries.ts';

/** Brings the chart library along. */
const RankHistoryChart = lazy(
  () => import('#renderer/app-stores/local-keyword-tracker/rank-history-chart.tsx'),
);

type LocalKeywordDetailProps = {
  project: SeoProject;
  keywordId: string;
  onBack: () => void;
  onBackToProjects: () => void;
};

export function LocalKeywordDetail(props: LocalKeywordDetailProps) {
  const { project, keywordId, onBack, onBackToProjects } = props;
  const query = useLocalKeyword(keywordId);
  const label = query.data?.keyword ?? 'Keyword';
  const setBreadcrumb = useSetBreadcrumb();
  useEffect(() => {
    setBreadcrumb([
      { label: DATASET.label, onClick: onBackToProjects },
      { label: project.name, onClick: onBack },
      { label },
    ]);
    return () => setBreadcrumb(null);
  }, [setBreadcrumb, project.name, label, onBack, onBackToProjects]);
  if (isRefusal(query.error, 'NOT_FOUND')) {
    return <EmptyState tone="plain" title="Keyword not found in local store." />;
  }
  return (
    <QueryView query={query} loading={<LoadingState size="page" />} className="m-6">
      {(keyword) => <KeywordHistory project={project} keyword={keyword} />}
    </QueryView>
  );
}

type KeywordHistoryProps = { project: SeoProject; keyword: SeoKeyword };

function KeywordHistory({ project, keyword }: KeywordHistoryProps) {
  const { latestWebsitePosition, previousWebsitePosition, bestWebsitePosition } = keyword;
  const history = useLocalHistory(keyword.id);
  const latest = history.data?.[0];
  return (
    <DashboardPageContent maxWidth="5xl">
      <div className="flex items-center gap-2">
        <Badge variant="outline">
          {`${keyword.country} · ${keyword.languageCode}`.toUpperCase()}
        </Badge>
        <Badge variant="outline">{capitalized(keyword.device)}</Badge>
        <PageMeta>checked {formatCheckTime(keyword.lastCheckedAt)}</PageMeta>
      </div>
      <MetricStrip>
        <KpiTile
          label="Website"
          value={formatPosition(latestWebsitePosition)}
          meta={
            bestWebsitePosition === null
              ? 'Not in the top 100 yet'
              : `Best ${formatPosition(bestWebsitePosition)}`
          }
        />
        <KpiTile
          label="App Store"
          value={formatPosition(keyword.latestAppStorePosition)}
          meta="Store page in these results"
        />
        <KpiTile
          label="Volume"
          value={formatCompact(keyword.metrics?.searchVolume)}
          meta="Searches per month"
        />
        <KpiTile
          label="Change"
          value={
            latestWebsitePosition === null || previousWebsitePosition === null ? (
              '—'
            ) : (
              <RankDelta current={latestWebsitePosition} previous={previousWebsitePosition} />
            )
          }
          meta="vs previous check"
        />
      </MetricStrip>
      <DashboardPanel
        title="Position over time"
        description="Where the site sat on each local check. Lower is better."
        bodyClassName="p-4"
      >
        <QueryView
          query={history}
          dense
          loading={<Skeleton className="h-45" />}
          failure="Couldn't load the positions"
        >
          {(checks) => <Positions keyword={keyword.keyword} checks={checks} />}
        </QueryView>
      </DashboardPanel>
      <DashboardPanel
        title="Who ranks for this"
        description={
          latest
            ? `Top results as of ${formatCheckTime(latest.checkedAt)}.`
            : 'Results appear after the first check.'
        }
        bodyClassName="p-4"
      >
        <SerpResults
          results={latest?.topResults ?? []}
          projectDomain={project.websiteDomain}
          way="a local scan"
        />
      </DashboardPanel>
    </DashboardPageContent>
  );
}

type PositionsProps = { keyword: string; checks: readonly SeoRankCheck[] };

function Positions({ keyword, checks }: PositionsProps) {
  if (checks.length < 2) {
    return (
      <p className="py-6 text-center text-muted">
        Only one check so far. The line appears after the next scan.
      </p>
    );
  }
  const history = checks.map(({ checkedAt, websitePosition: rank }) => ({ checkedAt, rank }));
  return (
    <Suspense fallback={<Skeleton className="h-45" />}>
      <RankHistoryChart row={{ keyword, history: history.reverse() }} />
    </Suspense>
  );
}
