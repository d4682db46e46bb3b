/** One project as this machine has it: how its keywords stand, and which of them moved. */

import { ArrowUpRight } from 'lucide-react';
import { useEffect } from 'react';
import type { SeoKeyword, SeoProject } from '#bridge/seo.ts';
import { getLocalDataset } from '#common/datasets.ts';
import { RankDelta } from '#renderer/app-stores/local-keyword-tracker/marks.tsx';
import { UserAppSelect } from '#renderer/app-stores/user-app-select.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatCompact } from '#renderer/ui/formatters.ts';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { DashboardPageContent, PageMeta } from '#renderer/ui/layout/page.tsx';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { DomainStack } from '../overview/domain-icon.tsx';
import { formatCheckTime, formatPosition } from '../overview/figures.ts';
import { Movers } from '../overview/movers-panel.tsx';
import { VisibilityChart } from '../overview/visibility-chart.tsx';
import { useIsLocalSeo } from '../request-routing.ts';
import { stepThroughRows } from '../row-keys.ts';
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
      <DashboardPanel
        title="Visibility over time"
        description="Average website position across every tracked keyword, by day."
        bodyClassName="p-4"
      >
        <QueryView
          query={visibility}
          dense
          loading={<Skeleton className="h-55" />}
          failure="Couldn't load the positions"
        >
          {(series) => <VisibilityChart series={series} />}
        </QueryView>
      </DashboardPanel>
      <Movers
        query={movers}
        empty={{ gains: 'No upward moves yet.', drops: 'Nothing has slipped.' }}
        onOpen={open}
      />
      <QueryView
        query={keywords}
        dense
        loading={<Skeleton className="h-80" />}
        failure="Couldn't load the keywords"
      >
        {(rows) => <KeywordTable keywords={rows} onOpen={onOpenKeyword} />}
      </QueryView>
    </DashboardPageContent>
  );
}

type KeywordTableProps = { keywords: readonly SeoKeyword[]; onOpen: (id: string) => void };

const KeywordTable = ({ keywords, onOpen }: KeywordTableProps) => (
  <DashboardTablePanel title="Keywords">
    <TableHeader>
      <TableRow>
        <TableHead>Keyword</TableHead>
        <TableHead numeric>Website</TableHead>
        <TableHead numeric>App Store</TableHead>
        <TableHead numeric>Change</TableHead>
        <TableHead numeric>Volume</TableHead>
        <TableHead>Last check</TableHead>
        <TableHead>Top results</TableHead>
      </TableRow>
    </TableHeader>
    <TableBody onKeyDown={(event) => stepThroughRows(event, false)}>
      {keywords.length === 0 && <TableEmpty colSpan={7}>No keywords yet.</TableEmpty>}
      {keywords.map((row) => (
        <TableRow key={row.id} onClick={() => onOpen(row.id)}>
          <TableCell className="text-body font-medium">{row.keyword}</TableCell>
          <TableCell numeric>{formatPosition(row.latestWebsitePosition)}</TableCell>
          <TableCell numeric className="text-muted">
            {formatPosition(row.latestAppStorePosition)}
          </TableCell>
          <TableCell numeric>
            <RankDelta current={row.latestWebsitePosition} previous={row.previousWebsitePosition} />
          </TableCell>
          <TableCell numeric>{formatCompact(row.metrics?.searchVolume)}</TableCell>
          <TableCell className="text-muted">{formatCheckTime(row.lastCheckedAt)}</TableCell>
          <TableCell>
            <DomainStack domains={row.latestTopDomains} />
          </TableCell>
        </TableRow>
      ))}
    </TableBody>
  </DashboardTablePanel>
);
