import { lazy, Suspense } from 'react';
import type { SeoVisibilityPoint } from '#common/seo.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { type Query, QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';

/** Brings the chart library along. */
const RankHistoryChart = lazy(
  () => import('#renderer/app-stores/local-keyword-tracker/rank-history-chart.tsx'),
);

/** The average position of all keywords, day by day. */
export const VisibilityPanel = ({ query }: { query: Query<readonly SeoVisibilityPoint[]> }) => (
  <DashboardPanel
    title="Average position"
    description="Of the website for every tracked keyword, by day."
    bodyClassName="p-4"
  >
    <QueryView
      query={query}
      dense
      loading={<Skeleton className="h-55" />}
      failure="Couldn't load the positions"
    >
      {(series) => <VisibilityChart series={series} />}
    </QueryView>
  </DashboardPanel>
);

function VisibilityChart({ series }: { series: readonly SeoVisibilityPoint[] }) {
  if (series.filter(({ avgPosition }) => avgPosition !== null).length < 2) {
    return (
      <p className="py-6 text-center text-muted">
        Not enough history yet. The chart fills in after a couple of daily scans.
      </p>
    );
  }
  const history = series.map(({ day, avgPosition }) => ({ checkedAt: day, rank: avgPosition }));
  return (
    <Suspense fallback={<Skeleton className="h-55" />}>
      <RankHistoryChart className="h-55" row={{ keyword: 'all tracked keywords', history }} />
    </Suspense>
  );
}
