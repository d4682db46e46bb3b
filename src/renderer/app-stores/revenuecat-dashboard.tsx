/** What customers paid, as the last RevenueCat sync stored it: of one project, or of all together. */

import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { Database } from 'lucide-react';
import { type ReactNode, useEffect, useMemo } from 'react';
import type { RevenueCatPage, RevenueCatProject, RevenueCatTransaction } from '#bridge/revenue.ts';
import { spanOf } from '#common/periods.ts';
import { matchRevenueCatProject } from '#common/revenuecat-projects.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { HeaderPicker } from '#renderer/ui/layout/header-pickers.tsx';
import { DashboardPageContent, PageEmptyState, PageMeta } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { FIRST_RANGE, RangePills } from './date-ranges.tsx';
import {
  type DatasetPanelProps,
  LocalBadge,
  useLocalDataRefresh,
} from './local-data/panel-header.tsx';
import { SyncFailures } from './local-data/sync-run-note.tsx';
import { PeriodNote } from './period-note.tsx';
import { CountryCard } from './revenuecat-cards/country-card.tsx';
import { sumSeries } from './revenuecat-cards/figures.ts';
import { overviewKpis, seriesOf } from './revenuecat-cards/kpi-figures.ts';
import { OverviewKpiGrid } from './revenuecat-cards/kpi-grid.tsx';
import { MixCard } from './revenuecat-cards/mix-card.tsx';
import { RecentTransactions } from './revenuecat-cards/recent-transactions.tsx';
import { TrendCard } from './revenuecat-cards/trend-card.tsx';
import { localDataKeys } from './store-analytics/queries.ts';

const FAILURE = 'Your RevenueCat figures did not load';

type ProjectId = string | null;

/** Of all projects for null. Another range or project comes without the page going blank. */
function useRevenueCatRevenue(rangeDays: number, projectId: ProjectId, isReady = true) {
  return useQuery({
    queryKey: localDataKeys.revenueCat(rangeDays, projectId),
    queryFn: () => desktop().getRevenueCatRevenue({ days: rangeDays, projectId }),
    enabled: isReady,
    placeholderData: keepPreviousData,
  });
}

type Projects = readonly RevenueCatProject[];

/** Null for a project that isn't listed any more. */
const validProjectId = (projectId: ProjectId, projects: Projects): ProjectId =>
  projects.some((project) => project.projectId === projectId) ? projectId : null;

const ALL_PROJECTS = '';

type RevenueCatProjectSelectProps = {
  projects: Projects;
  value: ProjectId;
  onChange: (projectId: ProjectId) => void;
};

function RevenueCatProjectSelect({ projects, value, onChange }: RevenueCatProjectSelectProps) {
  const [first, ...others] = projects;
  if (!first) return null;
  const chosen = others.length === 0 ? first : projects.find((one) => one.projectId === value);
  const choices = projects.map(({ projectId, projectName, iconUrl }) => ({
    value: projectId,
    label: projectName,
    icon: iconUrl,
  }));
  return (
    <HeaderPicker
      name="RevenueCat project"
      label={chosen?.projectName ?? 'All projects'}
      icon={chosen?.iconUrl}
      value={chosen?.projectId ?? ALL_PROJECTS}
      first={others.length > 0 ? { value: ALL_PROJECTS, label: 'All projects' } : null}
      choices={choices}
      // One project alone is all there is.
      onChoose={(picked) => onChange(others.length > 0 && picked !== ALL_PROJECTS ? picked : null)}
    />
  );
}

type RevenueCatDashboardProps = {
  data: RevenueCatPage | null | undefined;
  loading: boolean;
  /** They are of another range or project, while the chosen one loads. */
  isOutdated: boolean;
  rangeDays: number;
  projectId?: ProjectId;
  /** Fills the local store when it has nothing yet. */
  emptyAction?: ReactNode;
};

export function RevenueCatDashboard({
  data,
  loading,
  isOutdated,
  rangeDays,
  projectId = null,
  emptyAction,
}: RevenueCatDashboardProps) {
  const series = useMemo(() => seriesOf(data), [data]);
  const transactions = useMemo(() => realTransactions(data), [data]);
  const projectNameById = useMemo(
    () => new Map(data?.projects.map((project) => [project.projectId, project.projectName])),
    [data],
  );
  if (!data?.cacheAvailable && !loading) {
    return (
      <PageEmptyState
        icon={Database}
        title="No RevenueCat data yet"
        description="Revenue, subscriptions and customers of every project will be here."
      >
        {emptyAction}
      </PageEmptyState>
    );
  }
  const isWaiting = loading && !data;
  return (
    <div aria-busy={isOutdated} className="ui-reloading flex flex-col gap-4">
      {isWaiting ? (
        <Skeleton className="h-4 w-48" />
      ) : (
        <PeriodNote
          provider="revenuecat"
          periods={[{ days: spanOf(series.revenue.map(({ date }) => ({ from: date, to: date }))) }]}
          missing={[]}
        />
      )}
      {data && data.leftOut.length > 0 && (
        <PageMeta>Without {data.leftOut.join(', ')}, whose newest figures are missing.</PageMeta>
      )}
      <OverviewKpiGrid items={overviewKpis(data, series, rangeDays)} loading={isWaiting} />
      <div className="grid gap-4 lg:auto-cols-fr lg:grid-flow-col">
        {isFairSample(data, transactions) && (
          <MixCard transactions={transactions} loading={isWaiting} />
        )}
        {data && data.countries.length > 0 && <CountryCard countries={data.countries} />}
      </div>
      <TrendCard series={series} loading={isWaiting} />
      <RecentTransactions
        transactions={transactions}
        loading={isWaiting}
        projectNameById={projectNameById}
        showProject={projectId === null && projectNameById.size > 1}
      />
    </div>
  );
}

/**
 * Transactions come from the newest customers alone: what they paid for tells of the others only where it is
 * a good part of all.
 */
function isFairSample(
  data: RevenueCatPage | null | undefined,
  transactions: readonly RevenueCatTransaction[],
): boolean {
  const told = transactions.reduce((total, { periodRevenue }) => total + periodRevenue, 0);
  return told > 0 && told >= sumSeries(data?.chartSeries.proceeds ?? []) / 2;
}

const realTransactions = (data: RevenueCatPage | null | undefined) =>
  (data?.transactions ?? []).filter(({ environment }) => environment?.toLowerCase() !== 'sandbox');

type RevenueCatAppDetailTabProps = {
  appName?: string | null;
  bundleId?: string | null;
  emptyAction?: ReactNode;
};

/** Opens with the project that bears the app's name; without one the user says which it is. */
export function RevenueCatAppDetailTab({
  appName,
  bundleId,
  emptyAction,
}: RevenueCatAppDetailTabProps) {
  const [rangeDays, setRangeDays] = useKeptChoice('app revenue range', FIRST_RANGE);
  const [picked, setPicked] = useKeptChoice<{ projectId: ProjectId } | null>(
    `revenuecat project of ${bundleId ?? appName}`,
    null,
  );
  const all = useRevenueCatRevenue(rangeDays, null);
  const projects = all.data?.projects ?? [];
  const named = matchRevenueCatProject(projects, { appName, bundleId });
  const projectId = validProjectId(picked ? picked.projectId : named, projects);
  const choose = (next: ProjectId) => setPicked({ projectId: next });
  usePageHeaderExtension({
    extraActions: all.data?.cacheAvailable && (
      <>
        <RevenueCatProjectSelect projects={projects} value={projectId} onChange={choose} />
        <RangePills value={rangeDays} onChange={setRangeDays} />
      </>
    ),
  });
  // Which project is the app's is known once all are there.
  const own = useRevenueCatRevenue(rangeDays, projectId, all.data !== undefined);
  // Until its own figures come, those of all projects stand in their place.
  const isOfAll = projectId !== null && own.data === all.data;
  const dashboard = (data: RevenueCatPage | null) => (
    <RevenueCatDashboard
      data={isOfAll ? null : data}
      loading={isOfAll || !data}
      isOutdated={own.isPlaceholderData}
      rangeDays={rangeDays}
      projectId={projectId}
      emptyAction={emptyAction}
    />
  );
  // The figures of all projects would pass for the app's own.
  if (projects.length > 0 && !picked && !named) {
    return (
      <>
        <SyncFailures provider="revenuecat" />
        <ProjectChoice app={appName || bundleId} projects={projects} onChoose={choose} />
      </>
    );
  }
  return (
    <>
      <SyncFailures provider="revenuecat" />
      <QueryView query={all.data ? own : all} loading={dashboard(null)} failure={FAILURE}>
        {dashboard}
      </QueryView>
    </>
  );
}

type ProjectChoiceProps = {
  app: string | null | undefined;
  projects: Projects;
  onChoose: (projectId: ProjectId) => void;
};

const ProjectChoice = ({ app, projects, onChoose }: ProjectChoiceProps) => (
  <PageEmptyState
    icon={Database}
    title="Which RevenueCat project is this app’s?"
    description={`None of them bears the name ${app}.`}
  >
    <div className="flex flex-wrap justify-center gap-2">
      {projects.map(({ projectId, projectName }) => (
        <Button key={projectId} variant="outline" size="sm" onClick={() => onChoose(projectId)}>
          {projectName}
        </Button>
      ))}
    </div>
  </PageEmptyState>
);

export function RevenueCatLocalDataPanel({
  headerSyncAction,
  emptyAction,
  onConnect,
  onRegisterRefresh,
}: DatasetPanelProps) {
  const [rangeDays, setRangeDays] = useKeptChoice('revenuecat range', FIRST_RANGE);
  const [projectId, setProjectId] = useKeptChoice<ProjectId>('revenuecat project', null);
  const query = useRevenueCatRevenue(rangeDays, projectId);
  const { data } = query;
  const projects = data?.projects ?? [];
  const isGone = data !== undefined && projectId !== validProjectId(projectId, projects);
  useEffect(() => {
    if (isGone) setProjectId(null);
  });
  useLocalDataRefresh(onRegisterRefresh);
  usePageHeaderExtension({
    inlineMeta: <LocalBadge />,
    extraActions: (
      <>
        <RevenueCatProjectSelect projects={projects} value={projectId} onChange={setProjectId} />
        <RangePills value={rangeDays} onChange={setRangeDays} />
        {headerSyncAction}
      </>
    ),
    refreshTitle: 'Reload RevenueCat data',
  });
  const dashboard = (shown: RevenueCatPage | null) => (
    <RevenueCatDashboard
      data={shown}
      loading={!shown}
      isOutdated={query.isPlaceholderData}
      rangeDays={rangeDays}
      projectId={projectId}
      emptyAction={emptyAction}
    />
  );
  return (
    <DashboardPageContent>
      <SyncFailures provider="revenuecat" onConnect={onConnect} />
      <QueryView query={query} loading={dashboard(null)} failure={FAILURE}>
        {dashboard}
      </QueryView>
    </DashboardPageContent>
  );
}
