/** One keyword: how its position has moved, how much it is searched, and who else ranks for it. */

import { lazy, type ReactNode, Suspense } from 'react';
import { seoKeywordRoutes } from '#common/api/seo.ts';
import type { SeoKeyword, SeoProject, SeoRankCheck } from '#common/seo.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { formatCurrencyAmount } from '#renderer/ui/formatters.ts';
import { Pane, Properties } from '#renderer/ui/layout/bar.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { formatCheckTime, formatPosition } from '../overview/figures.ts';
import { Difficulty, Intent } from './metrics.tsx';
import { SerpResults } from './serp-results.tsx';

/** Both bring the chart library along. */
const RankHistoryChart = lazy(
  () => import('#renderer/app-stores/local-keyword-tracker/rank-history-chart.tsx'),
);
const DemandChart = lazy(() => import('./demand-chart.tsx'));

type KeywordPaneProps = { keyword: SeoKeyword; project: SeoProject; onClose: () => void };

export function KeywordPane({ keyword, project, onClose }: KeywordPaneProps) {
  const { metrics } = keyword;
  const history = useApiQuery(
    seoKeywordRoutes.getKeywordHistory,
    { id: keyword.id, days: 90 },
    { staleTime: MINUTE_MS, select: (reply) => reply.history },
  );
  const facts: [string, ReactNode][] = [
    ['Website', formatPosition(keyword.latestWebsitePosition)],
    ['Best', keyword.bestWebsitePosition && formatPosition(keyword.bestWebsitePosition)],
    ['App Store', project.appStoreUrl && formatPosition(keyword.latestAppStorePosition)],
    ['Searches', metrics?.searchVolume != null && <ShortFigure value={metrics.searchVolume} />],
    ['Difficulty', metrics?.difficulty != null && <Difficulty value={metrics.difficulty} />],
    ['Cost per click', metrics?.cpc != null && formatCurrencyAmount(metrics.cpc, 'USD')],
    ['Intent', metrics?.searchIntent && <Intent of={metrics.searchIntent} />],
    ['Last check', formatCheckTime(keyword.lastCheckedAt)],
  ];
  return (
    <Pane side="right" title={keyword.keyword} onClose={onClose}>
      <div className="grid grid-cols-1 gap-5 p-4">
        <Properties values={facts.filter(([, value]) => value)} />
        <QueryView
          query={history}
          dense
          loading={<Skeleton className="h-45" />}
          failure="Couldn't load the positions"
        >
          {(checks) => (
            <>
              <PositionHistory keyword={keyword.keyword} checks={checks} />
              {metrics && metrics.monthlySearches.length > 1 && (
                <Part title="Searches by month">
                  <Suspense fallback={<Skeleton className="h-35" />}>
                    <DemandChart keyword={keyword.keyword} months={metrics.monthlySearches} />
                  </Suspense>
                </Part>
              )}
              <Part title="Who ranks">
                <SerpResults
                  results={checks[0]?.topResults ?? []}
                  projectDomain={project.websiteDomain}
                />
              </Part>
            </>
          )}
        </QueryView>
      </div>
    </Pane>
  );
}

const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid grid-cols-1 gap-2">
    <h3 className="font-semibold">{title}</h3>
    {children}
  </section>
);

type PositionHistoryProps = { keyword: string; checks: readonly SeoRankCheck[] };

function PositionHistory({ keyword, checks }: PositionHistoryProps) {
  if (checks.filter(({ websitePosition }) => websitePosition !== null).length < 2) return null;
  const history = checks
    .map(({ checkedAt, websitePosition }) => ({ checkedAt, rank: websitePosition }))
    .reverse();
  return (
    <Part title="Position over time">
      <Suspense fallback={<Skeleton className="h-45" />}>
        <RankHistoryChart row={{ keyword, history }} />
      </Suspense>
    </Part>
  );
}
