/** How visible any website is: its keywords, the visits they bring, its best pages and its rivals. */

import type { DomainOverview } from '#common/seo.ts';
import { formatCompact, formatShortUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Difficulty, Intent } from '../keywords/metrics.tsx';
import { formatPosition } from '../overview/figures.ts';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { DomainReportView } from './domain-report.tsx';
import { DomainsPanel, FiguresPanel } from './figures-panel.tsx';
import { PageAddress } from './page-address.tsx';

export const SeoDomainPanel = () => (
  <SeoProjectGate>
    {(project) => (
      <DomainReportView
        kind="overview"
        project={project}
        name="overview"
        description="Keywords the site ranks for, the traffic they bring, its top pages and closest search competitors."
      >
        {({ data }, openDomain) => <OverviewReport overview={data} onOpenDomain={openDomain} />}
      </DomainReportView>
    )}
  </SeoProjectGate>
);

/** They are estimated, so parts of one say nothing. */
const formatVisits = (visits: number | null) =>
  formatCompact(visits === null ? null : Math.round(visits));

type OverviewReportProps = { overview: DomainOverview; onOpenDomain: (domain: string) => void };

function OverviewReport({ overview, onOpenDomain }: OverviewReportProps) {
  const { organicKeywords, organicTraffic, trafficValueUsd, positions, movement } = overview;
  const { topKeywords, topPages, competitors } = overview;
  return (
    <DashboardPageContent>
      <MetricStrip>
        <KpiTile
          label="Keywords"
          value={formatCompact(organicKeywords)}
          meta={`${formatCompact(movement.new)} new · ${formatCompact(movement.lost)} lost`}
        />
        <KpiTile
          label="Visits a month"
          value={formatVisits(organicTraffic)}
          meta={
            trafficValueUsd === null
              ? 'estimated'
              : `worth ${formatShortUsd(trafficValueUsd)} in ads`
          }
        />
        <KpiTile
          label="Top 10"
          value={formatCompact(positions.top10)}
          meta={`${formatCompact(positions.top3)} in the top 3`}
        />
        <KpiTile
          label="Moved up"
          value={formatCompact(movement.up)}
          meta={`${formatCompact(movement.down)} moved down`}
        />
      </MetricStrip>
      <DashboardTablePanel title="Best keywords">
        <DataTable
          columns={[
            {
              title: 'Keyword',
              className: 'whitespace-nowrap',
              cell: (row) => (
                <>
                  <span className="mr-1 text-body font-medium">{row.keyword}</span>{' '}
                  <Intent of={row.intent} />
                </>
              ),
            },
            {
              title: 'Page',
              className: 'w-full max-w-0',
              cell: (row) => row.url && <PageAddress url={row.url} />,
            },
            { title: 'Position', numeric: true, cell: (row) => formatPosition(row.position) },
            { title: 'Volume', numeric: true, cell: (row) => formatCompact(row.searchVolume) },
            { title: 'Visits', numeric: true, cell: (row) => formatVisits(row.traffic) },
            {
              title: 'Difficulty',
              numeric: true,
              cell: (row) => <Difficulty value={row.difficulty} />,
            },
          ]}
          rows={topKeywords}
          keyOf={(row) => `${row.keyword} ${row.url}`}
          empty="It ranks for no keyword yet."
        />
      </DashboardTablePanel>
      <div className="grid grid-cols-2 items-start gap-4">
        <FiguresPanel
          title="Best pages"
          heads={['Page', 'Keywords', 'Visits']}
          entries={topPages}
          empty="No page is visited."
          nameOf={({ url }) => <PageAddress url={url} />}
          figuresOf={({ keywords, traffic }) => [
            <ShortFigure key="keywords" value={keywords} />,
            formatVisits(traffic),
          ]}
        />
        <DomainsPanel
          title="Closest competitors"
          heads={['Domain', 'In common', 'Visits']}
          entries={competitors}
          empty="Nobody ranks for the same keywords."
          figuresOf={({ commonKeywords, traffic }) => [
            <ShortFigure key="common" value={commonKeywords} />,
            formatVisits(traffic),
          ]}
          onOpenDomain={onOpenDomain}
        />
      </div>
    </DashboardPageContent>
  );
}
