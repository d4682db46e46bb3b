/** One project as this machine has it: how its keywords stand, and which of them moved. */

import { ArrowUpRight } from 'lucide-react';
import { useEffect } from 'react';
import { getLocalDataset } from '#common/datasets.ts';
import type { SeoKeyword, SeoProject } from '#common/seo.ts';
import { RankDelta } from '#renderer/app-stores/local-keyword-tracker/marks.tsx';
import { UserAppSelect } from '#renderer/app-stores/user-app-select.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatCompact, formatNumber } from '#renderer/ui/formatters.ts';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardPageContent, PageMeta } from '#renderer/ui/layout/page.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { useIsLocalSeo } from '../mode.ts';
import { DomainStack } from '../overview/domain-icon.tsx';
import { formatCheckTime, formatPosition } from '../overview/figures.ts';
import { Movers } from '../overview/movers-panel.tsx';
import { VisibilityPanel } from '../overview/visibility-panel.tsx';
import type { SeoPlace } from '../workspace/context.tsx';
import { matchUserAppForSeoProject } from '../workspace/project-app.ts';
import { NO_APP } from '../workspace/project-fields.tsx';
import { useLinkApp, useLocalKeywords, useLocalMovers, useLocalVisibility } from './queries.ts';

export const DATASET = getLocalDataset('seo-growth');

type LocalProjectDetailProps = {
  project: SeoProject;
  apps: readonly UserApp[];
  onOpenSeo: (place: SeoPlace) => void;
  onBack: () => void;
  onOpenKeyword: (id: string) => void;
};

export function LocalProjectDetail(props: LocalProjectDetailProps) {
  const { project, apps, onOpenSeo, onBack, onOpenKeyword } = props;
  const { id, name, websiteDomain, lastScannedAt } = project;
  const setBreadcrumb = useSetBreadcrumb();
  useEffect(() => {
    setBreadcrumb([{ label: DATASET.label, onClick: onBack }, { label: name }]);
    return () => setBreadcrumb(null);
  }, [setBreadcrumb, name, onBack]);
  const keywords = useLocalKeywords(id);
  const visibility = useLocalVisibility(id);
  const movers = useLocalMovers(id);
  const isLocal = useIsLocalSeo();
  const linking = useLinkApp(project);
  const open = ({ keywordId }: { keywordId: string }) => onOpenKeyword(keywordId);
  return (
    <DashboardPageContent>
      <div className="flex items-center justify-between gap-4">
        <PageMeta>
          {websiteDomain && `${websiteDomain} · `}scanned {formatCheckTime(lastScannedAt)}
        </PageMeta>
        <div className="flex items-center gap-3">
          <Failure error={linking.error} />
          <div className="w-52">
            <UserAppSelect
              size="sm"
              apps={apps}
              value={matchUserAppForSeoProject(project, apps)?.id ?? NO_APP}
              includeNone
              noneValue={NO_APP}
              onValueChange={(appId) =>
                linking.mutate(apps.find((app) => app.id === appId) ?? null)
              }
            />
          </div>
          {/* In the cloud's workspace it isn't there. */}
          {isLocal && (
            <Button variant="outline" size="sm" onClick={() => onOpenSeo({ projectId: id })}>
              Open in SEO
              <ArrowUpRight aria-hidden />
            </Button>
          )}
        </div>
      </div>
      <VisibilityPanel query={visibility} />
      <Movers query={movers} onOpen={open} />
      <QueryView
        query={keywords}
        dense
        loading={<Skeleton className="h-80" />}
        failure="Couldn't load the keywords"
      >
        {(reply) => <KeywordTable {...reply} onOpen={onOpenKeyword} />}
      </QueryView>
    </DashboardPageContent>
  );
}

type KeywordTableProps = {
  keywords: readonly SeoKeyword[];
  total: number;
  onOpen: (id: string) => void;
};

const KeywordTable = ({ keywords, total, onOpen }: KeywordTableProps) => (
  <DashboardTablePanel
    title="Keywords"
    footer={
      total > keywords.length && (
        <PageMeta>
          The best {formatNumber(keywords.length)} of {formatNumber(total)}.
        </PageMeta>
      )
    }
  >
    <DataTable
      columns={[
        {
          title: 'Keyword',
          cell: (row) => <span className="text-body font-medium">{row.keyword}</span>,
        },
        {
          title: 'Website',
          numeric: true,
          cell: (row) => formatPosition(row.latestWebsitePosition),
        },
        {
          title: 'App Store',
          numeric: true,
          className: 'text-muted',
          cell: (row) => formatPosition(row.latestAppStorePosition),
        },
        {
          title: 'Change',
          numeric: true,
          cell: (row) => (
            <RankDelta current={row.latestWebsitePosition} previous={row.previousWebsitePosition} />
          ),
        },
        { title: 'Volume', numeric: true, cell: (row) => formatCompact(row.metrics?.searchVolume) },
        {
          title: 'Last check',
          className: 'text-muted',
          cell: (row) => formatCheckTime(row.lastCheckedAt),
        },
        { title: 'Top results', cell: (row) => <DomainStack domains={row.latestTopDomains} /> },
      ]}
      rows={keywords}
      keyOf={(row) => row.id}
      onOpen={(row) => onOpen(row.id)}
      empty="No keywords yet."
    />
  </DashboardTablePanel>
);
