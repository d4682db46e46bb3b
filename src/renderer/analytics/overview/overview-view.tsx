/** What an app's analytics tell at a glance; its breakdowns narrow every tab of the app. */

import { useState } from 'react';
import type {
  AnalyticsDashboard,
  AnalyticsFilter,
  AnalyticsRange,
  AnalyticsUser,
} from '#common/analytics.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { DAY_MS } from '#common/times.ts';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { LoadFailure, QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { useAnalyticsDashboard, useOrganicPosts } from '../data/views.ts';
import { FilterList, type FilterListProps } from '../filter-list.tsx';
import { FunnelSection } from '../funnel.tsx';
import { AccountsPanel, ContentPanel } from '../organic/reach-panels.tsx';
import { AnomaliesBanner, useUnusualDays } from '../performance-charts/anomalies-banner.tsx';
import { AppleAdsPerformance } from '../performance-charts/apple-ads.tsx';
import { RetentionSection } from '../retention.tsx';
import { UserSheet } from '../users/user-sheet.tsx';
import { BreakdownSection } from './breakdown-section.tsx';
import { toggleFilter } from './filters.ts';
import { KpiSection } from './kpi-section.tsx';
import { RecentUsers } from './recent-users.tsx';

const RANGE_MS: Readonly<Record<AnalyticsRange, number>> = {
  today: DAY_MS,
  '7d': 7 * DAY_MS,
  '30d': 30 * DAY_MS,
};

type OverviewViewProps = FilterListProps & {
  appId: string;
  range: AnalyticsRange;
  platform: StorePlatform;
  /** The hosted service knows posts and ad accounts besides. */
  hosted: boolean;
  onNavigate: (target: 'organic' | 'users' | 'setup') => void;
};

export function OverviewView({
  appId,
  range,
  filters,
  onFiltersChange,
  platform,
  hosted,
  onNavigate,
}: OverviewViewProps) {
  const [user, setUser] = useState<AnalyticsUser | null>(null);
  const [openedAt] = useState(Date.now);
  const sinceMs = openedAt - RANGE_MS[range];
  const dashboard = useAnalyticsDashboard(appId, range, filters);
  const organic = useOrganicPosts(appId, range, hosted);
  // They stand above the figures, and would push them down.
  const isWaiting = useUnusualDays(appId, range).isPending;
  const onFilter = (filter: AnalyticsFilter) => onFiltersChange(toggleFilter(filters, filter));
  const shared = { appId, range, filters, onFilter };
  if (isWaiting && dashboard.data) return <OverviewSkeleton />;
  return (
    <QueryView query={dashboard} loading={<OverviewSkeleton />} className="mb-4">
      {(figures) => (
        <div className="grid min-w-0 gap-4">
          <AnomaliesBanner appId={appId} range={range} isFiltered={filters.length > 0} />
          {filters.length > 0 && <FilterList {...{ filters, onFiltersChange }} />}
          <KpiSection
            dashboard={figures}
            {...{ range, sinceMs }}
            organic={organic.data}
            dimmed={dashboard.isPlaceholderData}
            onOpenSetup={() => onNavigate('setup')}
            onClearFilters={filters.length > 0 ? () => onFiltersChange([]) : null}
          />
          <div className="grid min-w-0 gap-4 lg:grid-cols-2">
            <BreakdownSection
              {...shared}
              dims={['country', 'region', 'city']}
              title="Install locations"
              description="Installs and revenue by place. Click a row to filter."
            />
            <BreakdownSection
              {...shared}
              dims={['device', 'version']}
              title="Device models"
              description="Installs and revenue by device and app version."
            />
            <BreakdownSection
              {...shared}
              dims={['source', 'campaign', 'keyword', 'adgroup']}
              title="Where installs come from"
              description="Installs and revenue by source, campaign and Apple Search Ads keyword."
            />
            <BreakdownSection
              {...shared}
              dims={['screen', 'entry', 'exit']}
              title="What they do in the app"
              description="Screens seen, and where sessions start and end."
            />
          </div>
          {hosted && <LoadFailure what="organic posts" query={organic} />}
          {hosted &&
            organic.data &&
            (organic.data.accounts?.length || organic.data.posts.length > 0) && (
              <div className="grid min-w-0 gap-4 lg:grid-cols-2">
                <AccountsPanel query={organic} />
                <ContentPanel
                  query={organic}
                  sinceMs={sinceMs}
                  onSeeAll={() => onNavigate('organic')}
                />
              </div>
            )}
          {hosted && platform === 'apple' && <AppleAdsPerformance appId={appId} range={range} />}
          <RecentUsers
            {...{ appId, range, filters }}
            onOpen={setUser}
            onSeeAll={() => onNavigate('users')}
          />
          <FunnelSection {...{ appId, range, filters }} fallbackArpuUsd={perInstall(figures)} />
          <RetentionSection {...{ appId, range, filters }} />
          <PageMeta>
            {filters.length > 0 &&
              'With filters, revenue only counts customers linked to a matching install. '}
            Revenue is net of refunds. Screen revenue counts purchases made after seeing the screen,
            so one sale can appear on several screens.
          </PageMeta>
          <UserSheet appId={appId} row={user} onClose={() => setUser(null)} />
        </div>
      )}
    </QueryView>
  );
}

function perInstall({ kpis: { revenueUsd, installs } }: AnalyticsDashboard): number | null {
  return installs.value ? revenueUsd.value / installs.value : null;
}

const OverviewSkeleton = () => (
  <div className="grid gap-4 lg:grid-cols-2">
    <Skeleton className="h-88 lg:col-span-2" />
    <Skeleton className="h-64" />
    <Skeleton className="h-64" />
  </div>
);
