import {
  CircleCheck,
  CircleStop,
  CircleX,
  HardDrive,
  ListTree,
  MonitorCheck,
  TriangleAlert,
} from 'lucide-react';
import { type DesktopOverview, SYNC_STOPPED, type SyncRun } from '#bridge/sync.ts';
import { capitalized } from '#common/capitalized.ts';
import { LOCAL_SYNCS } from '#common/datasets.ts';
import { capabilityLabel, providerLabel } from '#common/providers.ts';
import { isConnected } from '#renderer/app-stores/local-data/sync-action.tsx';
import { usePreferences } from '#renderer/cofounder/data/preferences.ts';
import type { CofounderNav } from '#renderer/cofounder/navigation.tsx';
import { SetupBanner } from '#renderer/cofounder/overview/setup-banners.tsx';
import { AddAppButton } from '#renderer/data/add-app-button.tsx';
import { AppMark } from '#renderer/data/app-mark.tsx';
import {
  type AppsQuery,
  appTitle,
  storesOfProduct,
  type UserApp,
} from '#renderer/data/user-apps.ts';
import { countRoutes, hasRoutes } from '#renderer/settings/routes.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { findable } from '#renderer/ui/findable.ts';
import { formatBytes, formatDate, formatNumber } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { KpiTile, MetricGrid } from '#renderer/ui/layout/tiles.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { EmptyState, Skeleton, Status } from '#renderer/ui/states.tsx';

const SHOWN_RUNS = 8;

type OverviewHomeProps = {
  overview: DesktopOverview;
  /** One row a product. */
  apps: readonly UserApp[];
  /** With all builds of each. */
  allApps: readonly UserApp[];
  appsQuery: AppsQuery;
  onSelectApp?: (rowId: string) => void;
  onOpenSettings: (section: string) => void;
  onOpenCofounder: (nav: CofounderNav) => void;
};

export function OverviewHome({
  overview,
  onOpenSettings,
  onOpenCofounder,
  ...apps
}: OverviewHomeProps) {
  const { domains } = overview.connectorStorage;
  const { data: preferences } = usePreferences();
  return (
    <DashboardPageContent>
      {preferences === null && apps.apps.length > 0 && <SetupBanner onNavigate={onOpenCofounder} />}
      <StateTiles overview={overview} />
      {domains.length > 0 && (
        <DashboardTablePanel title="Local cache by source">
          <DataTable
            columns={[
              { title: 'Source', cell: (domain) => domain.label },
              { title: 'Rows', numeric: true, cell: (domain) => formatNumber(domain.rows) },
              { title: 'Size', numeric: true, cell: (domain) => formatBytes(domain.sizeBytes) },
            ]}
            rows={domains}
            keyOf={(domain) => domain.domain}
          />
        </DashboardTablePanel>
      )}
      <YourApps {...apps} />
      <RecentSync overview={overview} onOpenSettings={onOpenSettings} />
    </DashboardPageContent>
  );
}

function StateTiles({ overview }: { overview: DesktopOverview }) {
  const { connector, connectorStorage, routingPreferences } = overview;
  const { local, cloud } = countRoutes(routingPreferences);
  const connectorNote = connector.error || connector.url || 'Not running';
  return (
    <MetricGrid columns={hasRoutes() ? '3' : '2'}>
      <KpiTile
        icon={MonitorCheck}
        label="Connector"
        value={capitalized(connector.state)}
        meta={<span title={connectorNote}>{connectorNote}</span>}
      />
      <KpiTile
        icon={HardDrive}
        label="Local Store"
        value={formatBytes(connectorStorage.dbSizeBytes)}
        meta={<span title={connectorStorage.dbPath}>{connectorStorage.dbPath}</span>}
      />
      {hasRoutes() && (
        <KpiTile icon={ListTree} label="Routes" value={`${local} local`} meta={`${cloud} cloud`} />
      )}
    </MetricGrid>
  );
}

type AppsProps = Pick<OverviewHomeProps, 'apps' | 'allApps' | 'appsQuery' | 'onSelectApp'>;

function YourApps({ apps, allApps, appsQuery, onSelectApp }: AppsProps) {
  if (apps.length === 0) {
    return (
      <DashboardSection title="Your apps">
        <QueryView
          query={appsQuery}
          loading={<Skeleton className="h-28" />}
          failure="Your apps did not load"
          dense
        >
          {() => (
            <EmptyState
              tone="dashed"
              dense
              title="No apps yet"
              description="Your apps will be here, and lead to their figures."
              action={<AddAppButton />}
            />
          )}
        </QueryView>
      </DashboardSection>
    );
  }
  return (
    <DashboardTablePanel title="Your apps">
      <DataTable
        columns={[
          { title: 'App', cell: (app) => <AppName app={app} /> },
          {
            title: 'Status',
            className: 'whitespace-nowrap',
            cell: (app) => (
              <Status tone={app.is_live ? 'success' : 'warning'}>
                {app.is_live ? 'In Prod' : 'Development'}
              </Status>
            ),
          },
          {
            title: 'Category',
            className: 'whitespace-nowrap max-lg:hidden',
            cell: (app) => app.category || '—',
          },
          {
            title: 'Platform',
            className: 'whitespace-nowrap',
            cell: (app) => storesOfProduct(app, allApps),
          },
        ]}
        rows={findable(apps, appTitle)}
        keyOf={(app) => app.id}
        onOpen={onSelectApp && ((app) => onSelectApp(app.id))}
      />
    </DashboardTablePanel>
  );
}

function AppName({ app }: { app: UserApp }) {
  const title = appTitle(app);
  return (
    <div className="flex items-center gap-2.5 py-0.5">
      <AppMark app={app} className="size-7 rounded-control" />
      <div className="grid min-w-0">
        <span className="truncate font-medium" title={title}>
          {title}
        </span>
        {app.developer_name && (
          <span className="truncate text-muted" title={app.developer_name}>
            {app.developer_name}
          </span>
        )}
      </div>
    </div>
  );
}

type RecentSyncProps = Pick<OverviewHomeProps, 'overview' | 'onOpenSettings'>;

function RecentSync({ overview, onOpenSettings }: RecentSyncProps) {
  const { syncRuns, connections } = overview;
  if (syncRuns.length === 0) {
    const canSync = LOCAL_SYNCS.some(({ provider }) => isConnected(provider, connections));
    return (
      <DashboardSection title="Recent sync">
        <EmptyState
          tone="dashed"
          dense
          title="No sync runs yet"
          description={
            canSync
              ? 'Your accounts are connected: a sync brings their figures.'
              : 'Connect a store or RevenueCat, and its figures come here.'
          }
          action={
            <Button
              variant="outline"
              size="sm"
              onClick={() => onOpenSettings(canSync ? 'sync' : 'connections')}
            >
              {canSync ? 'Open Sync' : 'Open Connections'}
            </Button>
          }
        />
      </DashboardSection>
    );
  }
  return (
    <DashboardTablePanel title="Recent sync">
      <DataTable
        columns={[
          {
            title: 'Provider',
            cell: (run) => (
              <>
                {providerLabel(run.provider)}{' '}
                <span className="text-muted">{capabilityLabel(run.capability)}</span>
              </>
            ),
          },
          { title: 'Status', cell: (run) => <RunStatus run={run} /> },
          { title: 'Rows', numeric: true, cell: (run) => formatNumber(run.rowsImported) },
          {
            title: 'When',
            numeric: true,
            className: 'whitespace-nowrap',
            cell: (run) => formatDate(run.startedAt),
          },
        ]}
        rows={syncRuns.slice(0, SHOWN_RUNS)}
        keyOf={(run) => run.id}
      />
    </DashboardTablePanel>
  );
}

const OUTCOMES = {
  success: {
    words: 'Success',
    mark: <CircleCheck aria-hidden className="size-3.5" />,
    colour: 'text-success',
  },
  partial: {
    words: 'In part',
    mark: <TriangleAlert aria-hidden className="size-3.5" />,
    colour: 'text-warning',
  },
  error: {
    words: 'Error',
    mark: <CircleX aria-hidden className="size-3.5" />,
    colour: 'text-destructive',
  },
  stopped: {
    words: 'Stopped',
    mark: <CircleStop aria-hidden className="size-3.5" />,
    colour: 'text-muted',
  },
  running: { words: 'Syncing', mark: <Spinner />, colour: 'text-warning' },
};

function outcomeOf({ status, message, failures }: SyncRun): keyof typeof OUTCOMES {
  if (message === SYNC_STOPPED) return 'stopped';
  return status === 'success' && failures.length > 0 ? 'partial' : status;
}

function RunStatus({ run }: { run: SyncRun }) {
  const { words, mark, colour } = OUTCOMES[outcomeOf(run)];
  return (
    <span
      title={run.failures.map(({ message }) => message).join('\n')}
      className={`flex items-center gap-1.5 ${colour}`}
    >
      {mark}
      {words}
    </span>
  );
}
