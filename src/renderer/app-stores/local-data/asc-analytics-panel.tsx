import { Database } from 'lucide-react';
import { AddAppButton } from '#renderer/data/add-app-button.tsx';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { normalizePlatform } from '#renderer/data/user-apps.ts';
import { HeaderAppSelect } from '#renderer/ui/layout/header-pickers.tsx';
import { DashboardPageContent, PageEmptyState } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { AscStoreAnalyticsView } from '../asc-analytics-overview.tsx';
import { FIRST_RANGE, RangePills } from '../date-ranges.tsx';
import { useAscSubscriptions } from '../store-analytics/queries.ts';
import { type DatasetPanelProps, LocalBadge, useLocalDataRefresh } from './panel-header.tsx';
import { SyncFailures } from './sync-run-note.tsx';

export function AscAnalyticsPanel({
  apps: allApps,
  appsQuery,
  headerSyncAction,
  emptyAction,
  onConnect,
  onRegisterRefresh,
}: DatasetPanelProps) {
  const apps = allApps.filter(
    (app) => app.is_live && normalizePlatform(app.platform) === 'apple' && app.store_app_id,
  );
  const [chosenId, setChosenId] = useKeptChoice<string | null>('app-store app', null);
  const app = apps.find(({ id }) => id === chosenId) ?? apps[0];
  const [rangeDays, setRangeDays] = useKeptChoice('app-store range', FIRST_RANGE);
  const subscriptions = useAscSubscriptions(app?.store_app_id, rangeDays);
  useLocalDataRefresh(onRegisterRefresh);
  usePageHeaderExtension({
    inlineMeta: <LocalBadge />,
    extraActions: (
      <>
        <HeaderAppSelect apps={apps} value={app?.id ?? ''} onChange={setChosenId} showAll={false} />
        <RangePills value={rangeDays} onChange={setRangeDays} />
        {headerSyncAction}
      </>
    ),
  });

  return (
    <DashboardPageContent className="gap-2">
      <SyncFailures provider="app_store_connect" onConnect={onConnect} />
      {app ? (
        <AscStoreAnalyticsView
          storeAppId={app.store_app_id}
          appName={app.app_name || app.store_app_id}
          rangeDays={rangeDays}
          subscriptionData={subscriptions.data ?? null}
          emptyAction={emptyAction}
        />
      ) : (
        <QueryView
          query={appsQuery}
          loading={<LoadingState size="page" />}
          failure="Your apps did not load"
        >
          {() => (
            <PageEmptyState
              icon={Database}
              title="No App Store apps yet"
              description="Add an app that is in the App Store to see its figures here."
            >
              <AddAppButton />
            </PageEmptyState>
          )}
        </QueryView>
      )}
    </DashboardPageContent>
  );
}
