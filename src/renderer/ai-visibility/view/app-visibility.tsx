/** AI visibility of one app in one storefront: its set-up, then its figures, intents and scans. */

import { useQuery, useQueryClient } from '@tanstack/react-query';
import { ArrowLeft, Settings2 } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import {
  type AiVisibilityModel,
  type AiVisibilityStatus,
  isCutShort,
} from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { onThisMachine } from '#common/api/route.ts';
import { seoProviderRoutes } from '#common/api/seo.ts';
import { MINUTE_MS } from '#common/times.ts';
import { isRefusal } from '#renderer/data/api/error.ts';
import { reload, useApiQuery } from '#renderer/data/api/hooks.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Tabs, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { LoadFailure, useLoadError } from '#renderer/ui/query-view.tsx';
import { ErrorState } from '#renderer/ui/states.tsx';
import { AiVisibilityDashboard, AiVisibilityDashboardSkeleton } from '../dashboard/dashboard.tsx';
import { useAiVisibilityBootstrapPending } from '../data/bootstrap-queued.ts';
import { useBootstrapAiVisibility, useRunAiVisibilityScan } from '../data/changes.ts';
import { useAiVisibilityEnabledModels } from '../data/composite.ts';
import {
  intentsQuery,
  SET_UP_POLL_MS,
  settingsQuery,
  useAiVisibilityStatus,
} from '../data/queries.ts';
import { resolveAiVisibilityGate } from '../gate.ts';
import { IntentDetailPage } from '../intent-detail/intent-detail.tsx';
import { IntentFormDialog } from '../intent-editing.tsx';
import { IntentsPerformancePanel } from '../intents-performance.tsx';
import { defaultLanguageFor } from '../reference/language.ts';
import { RunScanButton } from '../run-scan-button.tsx';
import { ScanHistoryPanel } from '../scan-history.tsx';
import { EmptyState } from './set-up.tsx';
import { SettingsDialog } from './settings-dialog.tsx';
import { StatusStrip } from './status-strip.tsx';

export type VisibleApp = {
  appId: string;
  appName: string;
  /** The store's id. */
  ownerTrackId: string | null;
  country: string;
};

type AppVisibilityProps = VisibleApp & {
  /** Within an app's page, which has a strip of tabs already. */
  isTab?: boolean;
} & KeyPlaces;

/** Where the owner adds what a scan can't do without. */
export type KeyPlaces = { onOpenConnections: () => void; onOpenModels: () => void };

type Section = 'dashboard' | 'intents' | 'scans';

const SECTIONS: readonly { value: Section; label: string }[] = [
  { value: 'dashboard', label: 'Dashboard' },
  { value: 'intents', label: 'Intents' },
  { value: 'scans', label: 'Scans' },
];

/** Whoever draws it gives each app and storefront a key: nothing of one may pass for another's. */
export function AppVisibility(props: AppVisibilityProps) {
  const { isTab = false, onOpenConnections, onOpenModels, ...app } = props;
  const { appId, country } = app;
  const settings = useQuery(settingsQuery(appId, country));
  const status = useAiVisibilityStatus(appId, country);
  const { models, primaryModel, ready } = useAiVisibilityEnabledModels(appId, country);
  const saved = settings.data?.settings ?? null;
  const failedSetUp = failedSetUpOf(status.data);
  const isBootstrapQueued = useAiVisibilityBootstrapPending(
    appId,
    country,
    (taskRunId) => Boolean(saved?.lastBootstrapAt) || failedSetUp?.id === taskRunId,
  );
  const intents = useQuery({
    ...intentsQuery(appId, country, primaryModel),
    enabled: ready,
    refetchInterval: isBootstrapQueued && SET_UP_POLL_MS,
  });
  useReloadAfterScan(status.data);

  const gate = resolveAiVisibilityGate({
    bootstrapQueued: isBootstrapQueued,
    settings: saved,
    hasIntents: (intents.data?.length ?? 0) > 0,
    settingsLoaded: settings.data !== undefined,
    intentsLoaded: intents.data !== undefined,
  });
  const settingsFailure = useLoadError(settings);
  const intentsFailure = useLoadError(intents);
  // A set-up that runs asks for the intents again.
  const failure = settingsFailure ?? (isBootstrapQueued ? null : intentsFailure);
  if (!gate.showDashboard) {
    return (
      <DashboardPageContent className="min-h-0 flex-1">
        {failure ? (
          <ErrorState
            title="Couldn't load AI visibility"
            description={null}
            error={failure}
            onRetry={() => void Promise.all([settings.refetch(), intents.refetch()])}
            retrying={settings.isFetching || intents.isFetching}
          />
        ) : gate.isGateLoading || gate.showContentLoading ? (
          <AiVisibilityDashboardSkeleton />
        ) : gate.isBootstrapped ? (
          <FirstIntent {...app} />
        ) : (
          <SetUp
            {...app}
            isQueued={isBootstrapQueued}
            lastFailure={failedSetUp?.degradedReason ?? null}
            {...{ onOpenConnections, onOpenModels }}
          />
        )}
      </DashboardPageContent>
    );
  }
  return (
    <Sections
      {...app}
      isTab={isTab}
      status={status.data}
      settings={saved}
      settingsFailure={
        settingsFailure && (
          <LoadFailure query={settings} what="the settings" className="px-6 pt-4" />
        )
      }
      models={models}
      primaryModel={primaryModel}
    />
  );
}

const failedSetUpOf = (status: AiVisibilityStatus | undefined) => {
  const run = status?.latestRun;
  return run?.triggerSource === 'bootstrap' && run.status === 'failed' ? run : null;
};

/** What a scan has found is shown when it ends, even where nobody has seen it run. */
function useReloadAfterScan(status: AiVisibilityStatus | undefined): void {
  const queryClient = useQueryClient();
  const run = status?.latestRun;
  const endedId = run && run.status !== 'running' ? run.id : null;
  const knownId = useRef<string | null>(undefined);
  useEffect(() => {
    if (!status) return;
    if (endedId && knownId.current !== undefined && endedId !== knownId.current) {
      void reload(queryClient, aiVisibilityRoutes);
    }
    knownId.current = endedId;
  }, [status, endedId, queryClient]);
}

type SetUpProps = VisibleApp & KeyPlaces & { isQueued: boolean; lastFailure: string | null };

function SetUp({ appId, country, appName, isQueued, lastFailure, ...places }: SetUpProps) {
  const bootstrap = useBootstrapAiVisibility();
  const storefronts = useApiQuery(
    aiVisibilityRoutes.getStorefronts,
    { appId },
    { staleTime: MINUTE_MS },
  );
  const provider = useApiQuery(
    onThisMachine(seoProviderRoutes.getProvider),
    hostedService().isLocal ? {} : null,
    { staleTime: 0, select: (reply) => reply.provider },
  );
  const [isWaiting, setIsWaiting] = useState(false);
  const isModelMissing = isRefusal(bootstrap.error, 'NO_MODEL_KEY');
  const isPending = isWaiting || bootstrap.isPending;
  const start = async () => {
    if (isQueued || isPending) return;
    setIsWaiting(true);
    const known = storefronts.data
      ? storefronts
      : await storefronts.refetch({ cancelRefetch: false });
    setIsWaiting(false);
    const { languages, primaryLanguage } = known.data ?? {};
    const language = defaultLanguageFor(country, languages, primaryLanguage);
    bootstrap.mutate({ appId, country, language });
  };
  return (
    <EmptyState
      variant="no-data-yet"
      appName={appName}
      isPending={isPending}
      isQueued={isQueued}
      errorMessage={bootstrap.error?.message ?? lastFailure}
      errorAction={
        <Button
          variant="outline"
          onClick={isModelMissing ? places.onOpenModels : places.onOpenConnections}
        >
          {isModelMissing ? 'Open models' : 'Open connections'}
        </Button>
      }
      onConnect={provider.data?.configured === false ? places.onOpenConnections : undefined}
      onPrimary={start}
    />
  );
}

function FirstIntent({ appId, country, appName }: VisibleApp) {
  const [isAdding, setIsAdding] = useState(false);
  return (
    <>
      <EmptyState variant="no-intents" appName={appName} onPrimary={() => setIsAdding(true)} />
      <IntentFormDialog
        open={isAdding}
        onOpenChange={setIsAdding}
        {...{ appId, country }}
        intent={null}
      />
    </>
  );
}

type SectionTabsProps = {
  isTab: boolean;
  section: Section;
  onChange: (section: Section) => void;
};

const SectionTabs = ({ isTab, section, onChange }: SectionTabsProps) => (
  <Tabs
    value={section}
    onValueChange={(next) => onChange(next as Section)}
    // What scrolls under them lies beside this frame.
    className="contents"
  >
    <TabsList variant={isTab ? 'second' : 'line'} aria-label="AI visibility">
      {SECTIONS.map(({ value, label }) => (
        <TabsTrigger key={value} value={value}>
          {label}
        </TabsTrigger>
      ))}
    </TabsList>
  </Tabs>
);

type SectionsProps = VisibleApp & {
  isTab: boolean;
  /** Undefined while it loads. */
  status: AiVisibilityStatus | undefined;
  settings: Parameters<typeof SettingsDialog>[0]['settings'];
  settingsFailure: ReactNode;
  models: readonly AiVisibilityModel[];
  primaryModel: AiVisibilityModel;
};

function Sections(props: SectionsProps) {
  const { isTab, status, settings, settingsFailure, models, primaryModel, ...app } = props;
  const { appId, country } = app;
  const [section, setSection] = useState<Section>('dashboard');
  const [chosenModel, setModel] = useState(primaryModel);
  const model = models.includes(chosenModel) ? chosenModel : primaryModel;
  const [open, setOpen] = useState<{ intentId: string; model: AiVisibilityModel } | null>(null);
  const [isSettingUp, setIsSettingUp] = useState(false);
  const scan = useRunAiVisibilityScan();
  const isScanning = scan.isPending || status?.latestRun?.status === 'running';
  const [lastScanAt, scanCadenceDays] = [
    settings?.lastScanAt ?? null,
    settings?.scanCadenceDays ?? null,
  ];
  usePageHeaderExtension({
    extraActions: (
      <>
        <RunScanButton
          {...{ lastScanAt, scanCadenceDays }}
          isCutShort={status?.latestRun ? isCutShort(status.latestRun) : false}
          isPending={isScanning}
          // Only they say whether it is time for one.
          disabled={settingsFailure !== null}
          onClick={() => scan.mutate({ appId, country })}
        />
        {settings && (
          <Button variant="outline" size="sm" onClick={() => setIsSettingUp(true)}>
            <Settings2 aria-hidden />
            Settings
          </Button>
        )}
      </>
    ),
  });
  return (
    <>
      {open ? (
        <PageBar>
          <Button variant="ghost" size="sm" onClick={() => setOpen(null)}>
            <ArrowLeft aria-hidden />
            AI Visibility
          </Button>
        </PageBar>
      ) : (
        <SectionTabs {...{ isTab, section }} onChange={setSection} />
      )}
      {settingsFailure}
      <Failure error={scan.error} className="px-6 pt-4" />
      {/* Another section begins at its top. */}
      <div key={open?.intentId ?? section} className="min-h-0 flex-1 overflow-y-auto">
        {open ? (
          <IntentDetailPage {...{ appId, country }} {...open} onBack={() => setOpen(null)} />
        ) : (
          <DashboardPageContent className="gap-6">
            {status && <StatusStrip status={status} />}
            {section === 'dashboard' && (
              <AiVisibilityDashboard
                {...app}
                onViewIntents={() => setSection('intents')}
                onIntentClick={(intentId, chosen) => setOpen({ intentId, model: chosen })}
              />
            )}
            {section === 'intents' && (
              <IntentsPerformancePanel
                {...app}
                {...{ model, models, lastScanAt, scanCadenceDays }}
                onModelChange={setModel}
              />
            )}
            {section === 'scans' && <ScanHistoryPanel {...{ appId, country }} />}
          </DashboardPageContent>
        )}
      </div>
      <SettingsDialog
        settings={isSettingUp ? settings : null}
        modelHealth={status?.modelHealth ?? {}}
        onClose={() => setIsSettingUp(false)}
      />
    </>
  );
}
