/** What Apple Search Ads cost and earned: by country, campaign, ad group, keyword or search term. */

import { Database } from 'lucide-react';
import { useState } from 'react';
import { FIRST_RANGE, RangePills } from '#renderer/app-stores/date-ranges.tsx';
import {
  type DatasetPanelProps,
  LocalBadge,
  useLocalDataRefresh,
} from '#renderer/app-stores/local-data/panel-header.tsx';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { normalizePlatform } from '#renderer/data/user-apps.ts';
import { HeaderAppSelect } from '#renderer/ui/layout/header-pickers.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { readAllAdsRows, useAdsIntelligence } from '../intelligence-data.ts';
import { useAdsLevel, useAdsOrder } from '../levels.ts';
import { RoasWorkflowPanel } from '../playbook-panel.tsx';
import { AdsBar, AdsReport } from './ads-report.tsx';

const ALL_APPS = 'all';

export function AdsView({
  apps: allApps,
  headerSyncAction,
  emptyAction,
  onConnect,
  onRegisterRefresh,
}: DatasetPanelProps) {
  const apps = allApps.filter((app) => normalizePlatform(app.platform) === 'apple');
  const [chosenId, setChosenId] = useKeptChoice('ads app', ALL_APPS);
  const app = apps.find(({ id }) => id === chosenId);
  const appId = app?.store_app_id ?? null;
  const [rangeDays, setRangeDays] = useKeptChoice('ads range', FIRST_RANGE);
  const [level, setLevel] = useAdsLevel('apple');
  const [order, setOrder] = useAdsOrder('apple', level);
  const [search, setSearch] = useState('');
  const wanted = { appId, days: rangeDays, level, search, order };
  const query = useAdsIntelligence(wanted);
  useLocalDataRefresh(onRegisterRefresh);
  usePageHeaderExtension({
    inlineMeta: <LocalBadge />,
    extraActions: (
      <>
        <HeaderAppSelect apps={apps} value={app?.id ?? ALL_APPS} onChange={setChosenId} />
        <RangePills value={rangeDays} onChange={setRangeDays} />
        {headerSyncAction}
      </>
    ),
  });

  return (
    <div className="ui-fill">
      <AdsBar
        provider="apple"
        level={level}
        days={query.data?.rowCount ? query.data : null}
        readRows={() => readAllAdsRows(wanted)}
        onLevelChange={setLevel}
        onFilterChange={setSearch}
      />
      <div
        aria-busy={query.isPlaceholderData}
        className="ui-reloading flex min-h-0 flex-1 flex-col"
      >
        <QueryView
          query={query}
          loading={<LoadingState size="page" />}
          failure="Your ad figures did not load"
          className="m-6"
          isEmpty={({ cacheAvailable, rowCount }) => !cacheAvailable && rowCount === 0}
          empty={
            <EmptyState
              tone="plain"
              icon={Database}
              title="No Apple Search Ads figures yet"
              description="Spend, installs and revenue of every campaign will be here."
              action={emptyAction}
              className="m-auto"
            />
          }
        >
          {(payload) => (
            <AdsReport
              key={level}
              provider="apple"
              {...{ payload, level, apps, order }}
              onOrder={setOrder}
              rows={payload.rows}
              rowCount={payload.rowCount}
              onMore={query.fetchNextPage}
            />
          )}
        </QueryView>
      </div>
      <RoasWorkflowPanel appId={appId} rangeDays={rangeDays} onConnect={onConnect} />
    </div>
  );
}
