/** The first thing to know of an app: its figures, and what its store's charts and customers say. */

import { lazy, type ReactNode, Suspense } from 'react';
import { normalizePlatform, type UserApp } from '#renderer/shell/user-apps.ts';
import { Tabs, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { StoreAnalyticsTab } from '../store-analytics/store-analytics-tab.tsx';
import type { AppPage } from './tabs.tsx';

const Rankings = lazy(async () => ({ default: (await import('./rankings.tsx')).Rankings }));
const Reviews = lazy(async () => ({ default: (await import('./reviews.tsx')).Reviews }));

/** Only the App Store's charts and reviews can be read from here. */
const appStoreBuild = ({ app, siblings }: AppPage): UserApp | undefined =>
  [app, ...siblings].find((build) => normalizePlatform(build.platform) === 'apple');

type Part = {
  /** As links name it. */
  id: string;
  label: string;
  /** Null where the app has no such part. */
  content: (page: AppPage) => ReactNode;
};

const FIGURES: Part = {
  id: 'overview',
  label: 'Figures',
  content: (page) => (
    <StoreAnalyticsTab
      app={page.app}
      siblings={page.siblings}
      activePlatform={page.activePlatform}
      onPlatformChange={page.siblings.length > 1 ? page.onPlatformChange : undefined}
      rangeDays={page.rangeDays}
      onRangeDaysChange={page.onRangeDaysChange}
    />
  ),
};

export const OVERVIEW_PARTS: readonly Part[] = [
  FIGURES,
  {
    id: 'rankings',
    label: 'Chart ranks',
    content: (page) => {
      const build = appStoreBuild(page);
      return build && <Rankings storeAppId={build.store_app_id} />;
    },
  },
  {
    id: 'reviews',
    label: 'Reviews',
    content: (page) => {
      const build = appStoreBuild(page);
      return build && <Reviews storeAppId={build.store_app_id} country={page.storeCountry} />;
    },
  },
];

export function OverviewTab(page: AppPage) {
  const parts = OVERVIEW_PARTS.filter((part) => part.content(page));
  const open = parts.find(({ id }) => id === page.sub) ?? FIGURES;
  return (
    <div className="flex flex-col gap-4">
      {parts.length > 1 && (
        <Tabs value={open.id} onValueChange={page.onTabChange}>
          <TabsList aria-label="Parts of the overview">
            {parts.map(({ id, label }) => (
              <TabsTrigger key={id} value={id}>
                {label}
              </TabsTrigger>
            ))}
          </TabsList>
        </Tabs>
      )}
      <Suspense fallback={<LoadingState />}>{open.content(page)}</Suspense>
    </div>
  );
}
