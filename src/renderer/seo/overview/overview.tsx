/** How visible a project is, what has moved, and what it cost. */

import { seoProjectRoutes } from '#common/api/seo.ts';
import { counted } from '#common/counted.ts';
import { rounded } from '#common/rounded.ts';
import type { SeoProject, SeoProjectStats } from '#common/seo.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatNumber, formatPercent } from '#renderer/ui/formatters.ts';
import { DashboardPageContent, PageMeta } from '#renderer/ui/layout/page.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Delta, FeedbackBanner, Skeleton } from '#renderer/ui/states.tsx';
import { KEPT_FRESH } from '../data/outdated.ts';
import { MOVERS, useSeoStats } from '../data/projects.ts';
import { NoKeywords } from '../keywords/no-keywords.tsx';
import { useIsLocalSeo } from '../mode.ts';
import { useSeoProjectContext } from '../workspace/context.tsx';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { formatCents } from './figures.ts';
import { Movers, MoversSkeleton } from './movers-panel.tsx';
import { VisibilityPanel } from './visibility-panel.tsx';

export const SeoOverviewPanel = () => (
  <SeoProjectGate>{(project) => <Overview project={project} />}</SeoProjectGate>
);

function Overview({ project }: { project: SeoProject }) {
  const stats = useSeoStats(project.id);
  return (
    <QueryView
      query={stats}
      loading={<OverviewSkeleton />}
      failure="Couldn't load SEO stats"
      className="m-6"
      isEmpty={({ keywords }) => keywords.tracked === 0}
      empty={<NoKeywords project={project} />}
    >
      {(figures) => (
        <DashboardPageContent>
          {figures.usage.pausedDueToBudget && <BudgetSpent usage={figures.usage} />}
          <Figures stats={figures} />
          <RecentVisibility projectId={project.id} />
          <RecentMovers projectId={project.id} />
        </DashboardPageContent>
      )}
    </QueryView>
  );
}

const OverviewSkeleton = () => (
  <DashboardPageContent>
    <Skeleton className="h-24" />
    <Skeleton className="h-72" />
    <MoversSkeleton />
  </DashboardPageContent>
);

function BudgetSpent({ usage }: Pick<SeoProjectStats, 'usage'>) {
  const { navigate } = useSeoProjectContext();
  return (
    <FeedbackBanner tone="warning">
      Today's data budget of {formatCents(usage.dailyBudgetCents)} is spent, so scans are running on
      pooled results only.{' '}
      <Button variant="link" size="xs" onClick={() => navigate('settings')}>
        Raise the budget
      </Button>{' '}
      to keep buying fresh positions.
    </FeedbackBanner>
  );
}

function Figures({ stats }: { stats: SeoProjectStats }) {
  const { keywords, visibility, aiOverview, outreach, backlinks, usage } = stats;
  const { navigate } = useSeoProjectContext();
  const isLocal = useIsLocalSeo();
  const { scorePct, previousScorePct, avgPosition } = visibility;
  const spent = formatCents(usage.spentCentsToday);
  const limit =
    usage.dailyBudgetCents > 0 ? `of ${formatCents(usage.dailyBudgetCents)}` : 'without a limit';
  const pooled = usage.poolHitsToday;
  return (
    <>
      <MetricStrip>
        <KpiTile
          label="Visibility"
          value={
            <>
              {formatPercent(scorePct && scorePct / 100, 1)}{' '}
              {scorePct !== null && previousScorePct !== null && (
                <Delta value={rounded(scorePct - previousScorePct, 1)} unit=" pt" />
              )}
            </>
          }
          meta="Volume-weighted share of voice"
        />
        <KpiTile
          label="Avg position"
          value={avgPosition === null ? '—' : formatNumber(avgPosition, 1)}
          meta={
            keywords.checked < keywords.active
              ? `${formatNumber(keywords.checked)} of ${counted(keywords.active, 'keyword')} checked so far`
              : `${counted(keywords.active, 'keyword')} tracked`
          }
        />
        <KpiTile
          label="Top 10"
          value={keywords.rankingTop10}
          meta={`${keywords.rankingTop3} in the top 3`}
        />
        <KpiTile
          label="AI Overview"
          value={aiOverview.keywordsCitingUs}
          meta={`of ${counted(aiOverview.keywordsWithOverview, 'overview')} cite you`}
        />
      </MetricStrip>
      {isLocal ? (
        <PageMeta className="tabular-nums">
          Spent today: {spent} {limit}
          {pooled > 0 && ` · ${counted(pooled, 'check')} answered by searches paid for already`}
        </PageMeta>
      ) : (
        <MetricStrip>
          <KpiTile
            label="Link prospects"
            value={outreach.opportunities}
            meta="Pages that could link to you"
            onClick={() => navigate('outreach')}
          />
          <KpiTile
            label="Contacted"
            value={outreach.contacted}
            meta={`${outreach.replied} replied · ${formatPercent(outreach.replyRatePct / 100, 0)} reply rate`}
            onClick={() => navigate('outreach')}
          />
          <KpiTile
            label="Live backlinks"
            value={backlinks.live}
            meta={`${backlinks.pending} pending · ${backlinks.lost} lost`}
            onClick={() => navigate('backlinks')}
          />
          <KpiTile label="Spent today" value={spent} meta={`${limit} · ${pooled} free pool hits`} />
        </MetricStrip>
      )}
    </>
  );
}

function RecentVisibility({ projectId }: { projectId: string }) {
  const query = useApiQuery(
    seoProjectRoutes.getVisibility,
    { id: projectId, days: 30 },
    { ...KEPT_FRESH, select: ({ series }) => series },
  );
  return <VisibilityPanel query={query} />;
}

function RecentMovers({ projectId }: { projectId: string }) {
  const { navigate } = useSeoProjectContext();
  const query = useApiQuery(seoProjectRoutes.getMovers, { id: projectId, ...MOVERS }, KEPT_FRESH);
  return (
    <Movers query={query} onOpen={({ keyword }) => navigate('keywords', { search: keyword })} />
  );
}
