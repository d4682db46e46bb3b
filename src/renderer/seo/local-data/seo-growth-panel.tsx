/** The websites whose search positions lie on this machine. */

import { ScanSearch } from 'lucide-react';
import { useCallback, useState } from 'react';
import type { SeoProject } from '#common/seo.ts';
import {
  type DatasetPanelProps,
  LocalBadge,
  useLocalDataRefresh,
} from '#renderer/app-stores/local-data/panel-header.tsx';
import { SyncFailures } from '#renderer/app-stores/local-data/sync-run-note.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardPageContent, PageEmptyState } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState, Status } from '#renderer/ui/states.tsx';
import { formatCheckTime } from '../overview/figures.ts';
import type { SeoPlace } from '../workspace/context.tsx';
import { LocalKeywordDetail } from './keyword-detail.tsx';
import { LocalProjectDetail } from './project-detail.tsx';
import { useLocalProjects } from './queries.ts';

type SeoGrowthLocalDataPanelProps = DatasetPanelProps & {
  /** To the workspace, where projects are made. */
  onOpenSeo: (place: SeoPlace) => void;
};

type Place = { projectId?: string; keywordId?: string };

export function SeoGrowthLocalDataPanel({
  apps,
  headerSyncAction,
  onRegisterRefresh,
  onOpenSeo,
}: SeoGrowthLocalDataPanelProps) {
  const query = useLocalProjects();
  const [{ projectId, keywordId }, setPlace] = useState<Place>({});
  const backToProjects = useCallback(() => setPlace({}), []);
  const backToProject = useCallback(() => setPlace({ projectId }), [projectId]);
  useLocalDataRefresh(onRegisterRefresh);
  usePageHeaderExtension({ inlineMeta: <LocalBadge />, extraActions: headerSyncAction });
  return (
    <QueryView
      query={query}
      loading={<LoadingState size="page" />}
      failure="Your SEO projects did not load"
      className="m-6"
      isEmpty={({ length }) => length === 0}
      empty={
        <DashboardPageContent className="min-h-full">
          <PageEmptyState
            icon={ScanSearch}
            title="No SEO project on this machine"
            description="Google positions of your websites will be here, day by day."
          >
            <Button size="sm" onClick={() => onOpenSeo({})}>
              Open SEO
            </Button>
          </PageEmptyState>
        </DashboardPageContent>
      }
    >
      {(projects) => {
        const project = projects.find(({ id }) => id === projectId);
        if (!project) {
          return <ProjectTable projects={projects} onOpen={(id) => setPlace({ projectId: id })} />;
        }
        if (keywordId) {
          return (
            <LocalKeywordDetail
              {...{ project, keywordId }}
              onBack={backToProject}
              onBackToProjects={backToProjects}
            />
          );
        }
        return (
          <LocalProjectDetail
            {...{ project, apps, onOpenSeo }}
            onBack={backToProjects}
            onOpenKeyword={(id) => setPlace({ projectId, keywordId: id })}
          />
        );
      }}
    </QueryView>
  );
}

type ProjectTableProps = { projects: readonly SeoProject[]; onOpen: (id: string) => void };

const ProjectTable = ({ projects, onOpen }: ProjectTableProps) => (
  <>
    <div className="px-6 py-3 empty:hidden">
      <SyncFailures provider="dataforseo" />
    </div>
    <Table className="ui-table-bleed" aria-label="SEO projects">
      <DataTable
        columns={[
          {
            title: 'Project',
            cell: (project) => <span className="text-body font-medium">{project.name}</span>,
          },
          {
            title: 'Website',
            className: 'text-muted',
            cell: (project) => project.websiteDomain ?? '—',
          },
          {
            title: 'Country',
            cell: (project) => (
              <span className="flex items-center gap-2">
                <CountryFlag code={project.country} />
                {project.country.toUpperCase()}
              </span>
            ),
          },
          {
            title: 'Scans',
            cell: (project) => (
              <Status tone={project.enabled ? 'success' : 'muted'}>
                {project.enabled ? 'On' : 'Off'}
              </Status>
            ),
          },
          {
            title: 'Last scan',
            className: 'text-muted',
            cell: (project) => formatCheckTime(project.lastScannedAt),
          },
        ]}
        rows={projects}
        keyOf={(project) => project.id}
        onOpen={(project) => onOpen(project.id)}
      />
    </Table>
  </>
);
