/** The tabs of a measured app, with one period and one list of filters for all of them. */

import { type ReactNode, useState } from 'react';
import type { AnalyticsFilter, AnalyticsRange, AppLink } from '#common/analytics.ts';
import { isValidStoreAppId, type StorePlatform } from '#common/store-platform.ts';
import { SegmentedControl } from '#renderer/ui/controls.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { type AcquisitionPart, AcquisitionView } from '../acquisition.tsx';
import { OverviewView } from '../overview/overview-view.tsx';
import { SetupView } from '../sdk-setup/setup-view.tsx';
import type { LinkDefaults } from '../smart-links/link-form.ts';
import { UsersView } from '../users/users-view.tsx';
import { SuperwallPanel } from './superwall-panel.tsx';

const RANGES = [
  { value: 'today', label: 'Today' },
  { value: '7d', label: '7D' },
  { value: '30d', label: '30D' },
] as const;

type Tab = 'overview' | 'users' | 'acquisition' | 'setup';

/** Of the app in each store that has it. */
export type StoreIds = Partial<Record<StorePlatform, string>>;

type AttributionViewsProps = {
  analyticsKey: string;
  storeIds: StoreIds;
  link: AppLink;
  platform: StorePlatform;
  canManage: boolean;
  /** Of the owner's server; null for the hosted service. */
  baseUrl: string | null;
  /** Beside the set-up. */
  aside: ReactNode;
};

/** Where new links lead: whoever follows one may have either phone. */
const storeDefaults = ({ apple = '', google }: StoreIds): LinkDefaults => ({
  iosUrl: isValidStoreAppId(apple, 'apple') ? `https://apps.apple.com/app/id${apple}` : '',
  androidUrl: google
    ? `https://play.google.com/store/apps/details?${new URLSearchParams({ id: google })}`
    : '',
});

export function AttributionViews({
  analyticsKey,
  storeIds,
  link,
  platform,
  canManage,
  baseUrl,
  aside,
}: AttributionViewsProps) {
  const [tab, setTab] = useState<Tab>('overview');
  const [range, setRange] = useState<AnalyticsRange>('30d');
  const [filters, setFilters] = useState<AnalyticsFilter[]>([]);
  const [part, setPart] = useState<AcquisitionPart>('links');
  const hosted = baseUrl === null;
  const hasPeriod = tab !== 'setup' && !(hosted && tab === 'acquisition' && part === 'signals');
  usePageHeaderExtension({
    extraActions: hasPeriod && (
      <SegmentedControl
        aria-label="Period"
        value={range}
        onValueChange={setRange}
        options={RANGES}
      />
    ),
  });
  // Each view is keyed by the app: what was typed or loaded of one isn't the other store's.
  return (
    <Tabs value={tab} onValueChange={(next) => setTab(next as Tab)}>
      <TabsList variant="second" aria-label="Analytics" className="-mx-6 -mt-6">
        <TabsTrigger value="overview">Overview</TabsTrigger>
        <TabsTrigger value="users">Users</TabsTrigger>
        <TabsTrigger value="acquisition">Acquisition</TabsTrigger>
        <TabsTrigger value="setup">Setup</TabsTrigger>
      </TabsList>
      <TabsContent value="overview">
        <OverviewView
          key={analyticsKey}
          appId={analyticsKey}
          {...{ range, filters, platform, hosted }}
          onFiltersChange={setFilters}
          onNavigate={(target) => {
            if (target === 'organic') setPart('organic');
            setTab(target === 'organic' ? 'acquisition' : target);
          }}
        />
      </TabsContent>
      <TabsContent value="users">
        <UsersView
          key={analyticsKey}
          appId={analyticsKey}
          {...{ range, filters }}
          onFiltersChange={setFilters}
        />
      </TabsContent>
      <TabsContent value="acquisition">
        <AcquisitionView
          key={analyticsKey}
          appId={analyticsKey}
          {...{ range, filters, platform, part, canManage, hosted }}
          onFiltersChange={setFilters}
          onPartChange={setPart}
          defaults={storeDefaults(storeIds)}
          linkOrigin={link.linkOrigin}
        />
      </TabsContent>
      <TabsContent value="setup">
        <SetupView
          key={analyticsKey}
          appId={analyticsKey}
          {...{ link, baseUrl, canManage }}
          aside={
            <>
              <SuperwallPanel baseUrl={baseUrl} />
              {aside}
            </>
          }
        />
      </TabsContent>
    </Tabs>
  );
}
