/** The first thing to know of an app: its figures, and what its store's charts and customers say. */

import { lazy, type ReactNode, Suspense } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { StoreAnalyticsTab } from '#renderer/app-stores/store-analytics/store-analytics-tab.tsx';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Tabs, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import type { AppPage } from './tabs.tsx';

const Rankings = lazy(async () => ({
  default: (await import('#renderer/app-stores/app-intelligence/rankings.tsx')).Rankings,
}));
const Reviews = lazy(async () => ({
  default: (await import('#renderer/app-stores/app-intelligence/reviews.tsx')).Reviews,
}));

type Builds = Pick<AppPage, 'app' | 'siblings'>;

/** Only the App Store's charts and reviews can be read from here, and only of an app that is in it. */
const appStoreBuild = ({ app, siblings }: Builds): UserApp | undefined =>
  [app, ...siblings].find(
    (build) => build.is_live && normalizePlatform(build.platform) === 'apple',
  );

type Part = {
  /** As links name it. */
  id: string;
  label: string;
  isOffered: (builds: Builds) => boolean;
  /** The one store that it tells of, whichever the user looks at elsewhere. */
  platform?: StorePlatform;
  content: (page: AppPage) => ReactNode;
};

const DATASET = { apple: 'asc-analytics', google: 'google-play' };

const FIGURES: Part = {
  id: 'overview',
  label: 'Figures',
  isOffered: () => true,
  content: (page) => (
    <StoreAnalyticsTab
      app={page.app}
      siblings={page.siblings}
      activePlatform={page.activePlatform}
      onPlatformChange={page.siblings.length > 0 ? page.onPlatformChange : undefined}
      onLinkPlatform={page.onLinkPlatform}
      rangeDays={page.rangeDays}
      onRangeDaysChange={page.onRangeDaysChange}
      syncAction={(platform) => page.syncAction(DATASET[platform])}
      onConnect={page.onConnect}
    />
  ),
};

const appStorePart = (
  id: string,
  label: string,
  content: (storeAppId: string, page: AppPage) => ReactNode,
): Part => ({
  id,
  label,
  isOffered: (builds) => appStoreBuild(builds) !== undefined,
  platform: 'apple',
  content: (page) => (
    <Suspense fallback={<LoadingState />}>
      {content(appStoreBuild(page)?.store_app_id ?? '', page)}
    </Suspense>
  ),
});

type AppReviewsProps = { storeAppId: string; country: string; countryPicker: ReactNode };

function AppReviews({ countryPicker, ...reviews }: AppReviewsProps) {
  usePageHeaderExtension({ extraActions: countryPicker });
  return <Reviews {...reviews} />;
}

export const OVERVIEW_PARTS: readonly Part[] = [
  FIGURES,
  appStorePart('rankings', 'Chart ranks', (id) => <Rankings storeAppId={id} />),
  appStorePart('reviews', 'Reviews', (id, { storeCountry, countryPicker }) => (
    <AppReviews storeAppId={id} country={storeCountry} countryPicker={countryPicker} />
  )),
];

export function OverviewTab(page: AppPage) {
  const offered = OVERVIEW_PARTS.filter((part) => part.isOffered(page));
  const open = offered.find(({ id }) => id === page.sub) ?? FIGURES;
  return (
    <Tabs value={open.id} onValueChange={page.onTabChange}>
      {offered.length > 1 && (
        <TabsList variant="second" aria-label="Parts of the overview" className="-mx-6 -mt-6">
          {offered.map(({ id, label }) => (
            <TabsTrigger key={id} value={id}>
              {label}
            </TabsTrigger>
          ))}
        </TabsList>
      )}
      {open.content(page)}
    </Tabs>
  );
}
