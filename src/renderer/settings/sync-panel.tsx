import { CloudDownload } from 'lucide-react';
import { useState } from 'react';
import type { DesktopOverview, SyncRun } from '#bridge/sync.ts';
import { isAdNetwork } from '#common/ad-connections.ts';
import { capitalized } from '#common/capitalized.ts';
import { LOCAL_DATASETS, syncRouteKey } from '#common/datasets.ts';
import { capabilityLabel, providerLabel, type SyncTarget } from '#common/providers.ts';
import { isConnected } from '#renderer/app-stores/local-data/sync-action.tsx';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import {
  cancelSync,
  isProviderSyncRunning,
  type SyncMessage,
  useSyncLastMessages,
  useSyncPendingKeys,
  useSyncRunningKeys,
  useSyncRuns,
} from '#renderer/data/sync-activity.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDate, formatNumber } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Tabs, TabsContent, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { SettingsGroup, SettingsTabsBar } from '#renderer/ui/settings-page.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge, FeedbackBanner, Status } from '#renderer/ui/states.tsx';
import {
  getSyncableRoutesForProvider,
  hasRoutes,
  type SyncRoute,
  syncProvidersInOverview,
} from './routes.ts';

type SyncPanelProps = {
  overview: DesktopOverview;
  /** The provider that somebody came for. */
  firstOpen: string | null;
  onSync: (target: SyncTarget) => Promise<SyncRun>;
  /** Opens the place of the provider's keys. */
  onConnect: (provider: string) => void;
};

export function SyncPanel({ overview, firstOpen, onSync, onConnect }: SyncPanelProps) {
  const syncRuns = useSyncRuns();
  const providers = syncProvidersInOverview(syncRuns);
  const [chosen, setChosen] = useState(firstOpen ?? providers[0]);
  const active = providers.find((provider) => provider === chosen) ?? providers[0];
  const messages = useSyncLastMessages();
  return (
    <Tabs value={active} onValueChange={setChosen} className="gap-6">
      <SettingsTabsBar aria-label="Providers">
        {providers.map((provider) => (
          <TabsTrigger key={provider} value={provider}>
            {providerLabel(provider)}
            {syncRuns.find((run) => run.provider === provider)?.status === 'error' && (
              <span
                role="img"
                aria-label="Last sync failed"
                title="Last sync failed"
                className="size-1.5 rounded-full bg-destructive"
              />
            )}
          </TabsTrigger>
        ))}
      </SettingsTabsBar>
      {active && (
        <TabsContent value={active} className="grid gap-8">
          <ProviderSyncTab
            provider={active}
            routes={getSyncableRoutesForProvider(active, overview.routingPreferences)}
            runs={syncRuns.filter((run) => run.provider === active)}
            messages={messages.filter(({ provider }) => provider === active)}
            onConnect={isConnected(active, overview.connections) ? null : () => onConnect(active)}
            onRunRoute={(route) => onSync(route).catch(console.warn)}
          />
        </TabsContent>
      )}
    </Tabs>
  );
}

const MESSAGE_TONE = {
  error: 'error',
  partial: 'warning',
  success: 'success',
  running: 'success',
} as const;

/** One that can't be synced any more keeps its tab for its history. */
const descriptionOf = (provider: string) =>
  LOCAL_DATASETS.find((dataset) => dataset.provider === provider)?.description ??
  `Pull live data from this provider into the local connector cache on ${THIS_MACHINE}.`;

const ROUTED = `Sync always writes to ${THIS_MACHINE}; routing only controls which source the app reads in dashboards.`;

type ProviderSyncTabProps = {
  provider: string;
  routes: readonly SyncRoute[];
  /** Newest first. */
  runs: readonly SyncRun[];
  messages: readonly SyncMessage[];
  /** Null where nothing has to be connected first. */
  onConnect: (() => void) | null;
  onRunRoute: (route: SyncRoute) => void;
};

function ProviderSyncTab({
  provider,
  routes,
  runs,
  messages,
  onConnect,
  onRunRoute,
}: ProviderSyncTabProps) {
  const runningKeys = useSyncRunningKeys();
  const pendingKeys = useSyncPendingKeys();
  const running = runs.filter((run) => run.status === 'running');
  const latest = runs.find((run) => run.status !== 'running');
  const isProviderBusy = isProviderSyncRunning(provider, runs);
  return (
    <>
      <SettingsGroup
        title="Run sync"
        description={`${descriptionOf(provider)}${hasRoutes() ? ` ${ROUTED}` : ''}`}
        plain
      >
        {running.map((run) => (
          <Panel key={run.id} tone="info" padding="sm" className="flex items-center gap-2">
            <Spinner className="text-info" />
            <span className="min-w-0 flex-1 truncate tabular-nums">{run.message}</span>
            <Button variant="ghost" size="xs" onClick={() => cancelSync(run.id)}>
              Stop
            </Button>
          </Panel>
        ))}
        {latest && (
          <p className="text-label text-muted tabular-nums">
            Last run: <RunStatus status={latest.status} /> · {formatDate(latest.startedAt)}
            {latest.rowsImported > 0 && ` · ${formatNumber(latest.rowsImported)} rows`}
          </p>
        )}
        {messages.map(({ capability, status, text }) => (
          <FeedbackBanner key={capability} tone={MESSAGE_TONE[status]}>
            {text}
          </FeedbackBanner>
        ))}
        {onConnect && <ConnectFirst provider={provider} onConnect={onConnect} />}
        {!onConnect && routes.length > 0 && (
          <Panel padding="none" className="divide-y divide-border">
            {routes.map((route) => {
              const key = syncRouteKey(provider, route.capability);
              const isBusy = isProviderBusy || runningKeys.has(key) || pendingKeys.has(key);
              return (
                <RouteRow key={key} route={route} isBusy={isBusy} onRun={() => onRunRoute(route)} />
              );
            })}
          </Panel>
        )}
        {!onConnect && routes.length === 0 && (
          <p className="text-muted">No sync targets configured for {providerLabel(provider)}.</p>
        )}
      </SettingsGroup>
      <SettingsGroup title="History">
        {runs.map((run) => (
          <HistoryRow key={run.id} run={run} />
        ))}
        {runs.length === 0 && <p className="text-muted">No sync runs for this provider yet.</p>}
      </SettingsGroup>
    </>
  );
}

function ConnectFirst({ provider, onConnect }: { provider: string; onConnect: () => void }) {
  const name = providerLabel(provider);
  return (
    <Panel tone="warning" className="grid justify-items-start gap-2">
      <p className="font-medium">Connect {name}</p>
      <p className="text-muted">
        {isAdNetwork(provider)
          ? `Authorize ${name} in Ads integrations, then run Sync to cache data on ${THIS_MACHINE}.`
          : 'Save its key under Connections, then run Sync.'}
      </p>
      <Button size="sm" onClick={onConnect}>
        Connect {name}
      </Button>
    </Panel>
  );
}

type RouteRowProps = { route: SyncRoute; isBusy: boolean; onRun: () => void };

function RouteRow({ route, isBusy, onRun }: RouteRowProps) {
  return (
    <div className="flex items-center justify-between gap-4 px-4 py-2.5">
      <div className="min-w-0">
        <p className="flex items-center gap-2 font-medium">
          {capabilityLabel(route.capability)}
          {hasRoutes() && route.mode === 'cloud' && <Badge variant="outline">Also on cloud</Badge>}
        </p>
        <p className="truncate text-label text-muted">
          {isBusy ? 'Syncing local cache…' : route.hint}
        </p>
      </div>
      <Button variant="outline" size="sm" isBusy={isBusy} onClick={onRun}>
        <CloudDownload aria-hidden />
        {isBusy ? 'Syncing…' : 'Sync'}
      </Button>
    </div>
  );
}

function HistoryRow({ run }: { run: SyncRun }) {
  return (
    <div className="flex items-start justify-between gap-6">
      <div className="min-w-0">
        <p className="flex items-center gap-2 font-medium">
          {capabilityLabel(run.capability)}
          <RunStatus status={run.status} />
        </p>
        {[run.message, ...(run.status === 'success' ? run.failures : []).map((one) => one.message)]
          .filter((text) => text !== null)
          .map((text) => (
            <p key={text} title={text} className="line-clamp-2 text-label wrap-anywhere text-muted">
              {text}
            </p>
          ))}
      </div>
      <p className="shrink-0 text-right text-label text-muted tabular-nums">
        {run.status !== 'running' && (
          <span className="block leading-5 text-foreground">
            {formatNumber(run.rowsImported)} rows
          </span>
        )}
        {formatDate(run.startedAt)}
      </p>
    </div>
  );
}

const TONES = { success: 'success', running: 'info', error: 'destructive' } as const;

const RunStatus = ({ status }: Pick<SyncRun, 'status'>) => (
  <Status tone={TONES[status]}>{capitalized(status)}</Status>
);
