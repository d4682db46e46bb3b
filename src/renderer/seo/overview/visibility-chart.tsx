import { lazy, Suspense } from 'react';
import type { SeoVisibilityPoint } from '#common/seo.ts';
import { Skeleton } from '#renderer/ui/states.tsx';

/** Brings the chart library along. */
const RankHistoryChart = lazy(
  () => import('#renderer/app-stores/local-keyword-tracker/rank-history-chart.tsx'),
);

/** The average position of all keywords, day by day. */
export function VisibilityChart({ series }: { series: readonly SeoVisibilityPoint[] }) {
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
