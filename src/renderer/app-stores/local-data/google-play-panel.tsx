import { useQuery } from '@tanstack/react-query';
import { Database } from 'lucide-react';
import { useState } from 'react';
import { desktop } from '#renderer/data/bridge.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { HeaderPackageSelect } from '#renderer/ui/layout/header-pickers.tsx';
import { DashboardPageContent, PageEmptyState } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { FIRST_RANGE, RangePills } from '../date-ranges.tsx';
import { GooglePlayStoreAnalyticsView } from '../google-play-analytics-overview.tsx';
import { localDataKeys } from '../store-analytics/queries.ts';
import { type DatasetPanelProps, LocalBadge, useLocalDataRefresh } from './panel-header.tsx';
import { SyncFailures } from './sync-run-note.tsx';

/** Every package that the local store has figures of, newest data first. */
const usePlayVitalsPackages = () =>
  useQuery({
    queryKey: localDataKeys.playPackages(),
    queryFn: () => desktop().listPlayVitalsPackages(),
  });

export function GooglePlayLocalPanel({
  apps,
  headerSyncAction,
  emptyAction,
  onConnect,
  onRegisterRefresh,
}: DatasetPanelProps) {
  const query = usePlayVitalsPackages();
  const { data: packages = [] } = query;
  const [picked, setPicked] = useKeptChoice<string | null>('google-play app', null);
  const [first, setFirst] = useState<string | null>(null);
  // Chosen once and for all: a sync may bring another package to the top of the list.
  if (first === null && packages[0]) setFirst(packages[0].packageName);
  const chosen = packages.some(({ packageName }) => packageName === picked) ? picked : first;
  const [rangeDays, setRangeDays] = useKeptChoice('google-play range', FIRST_RANGE);
  useLocalDataRefresh(onRegisterRefresh);
  usePageHeaderExtension({
    inlineMeta: <LocalBadge />,
    extraActions: (
      <>
        <HeaderPackageSelect
          packages={packages}
          apps={apps}
          selectedPackage={chosen}
          onSelect={setPicked}
        />
        <RangePills value={rangeDays} onChange={setRangeDays} />
        {headerSyncAction}
      </>
    ),
  });

  const app = apps.find(({ store_app_id: id, bundle_id }) => id === chosen || bundle_id === chosen);
  return (
    <DashboardPageContent className="gap-2">
      <SyncFailures provider="google_play" onConnect={onConnect} />
      <QueryView
        query={query}
        loading={<LoadingState size="page" />}
        failure="Your Google Play figures did not load"
        isEmpty={({ length }) => length === 0}
        empty={
          <PageEmptyState
            icon={Database}
            title="No Google Play data yet"
            description="Installs, store listing visitors, ratings and vitals will be here."
          >
            {emptyAction}
          </PageEmptyState>
        }
      >
        {([newest]) => (
          <GooglePlayStoreAnalyticsView
            packageName={chosen ?? newest?.packageName ?? ''}
            appName={app?.app_name || chosen}
            rangeDays={rangeDays}
            emptyAction={emptyAction}
          />
        )}
      </QueryView>
    </DashboardPageContent>
  );
}
