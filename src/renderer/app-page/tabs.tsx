/**
 * Every tab of an app's page, in the order of the bar. The bar offers exactly what stands here, and links
 * reach a tab by its `id`: a new tab is one entry.
 */

import { lazy, type ReactNode } from 'react';
import { onboardingRoutes } from '#common/api/onboarding.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import type { CofounderNav } from '#renderer/cofounder/navigation.tsx';
import { callApi } from '#renderer/data/api/call.ts';
import type { StoreListing } from '#renderer/data/store-listings.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import type { SeoPlace } from '#renderer/seo/workspace/context.tsx';
import { OVERVIEW_PARTS, OverviewTab } from './overview-tab.tsx';

/** What a tab may take of the page. */
export type AppPage = {
  userId: string;
  /** The row that the page stands for. */
  app: UserApp;
  /** Its build in the tab's store, or else in the one that the user looks at. */
  build: UserApp;
  /** Of `build`. */
  listing: StoreListing | null;
  /** All builds of the product; none for an app that belongs to no product. */
  siblings: readonly UserApp[];
  activePlatform: StorePlatform;
  onPlatformChange: (platform: StorePlatform) => void;
  /** Finds the product's build in a store that has none yet. */
  onLinkPlatform?: (platform: StorePlatform) => void;
  /** A storefront, in lower case. */
  storeCountry: string;
  countryPicker: ReactNode;
  rangeDays: number;
  onRangeDaysChange: (days: number) => void;
  /** The open part of the overview. */
  sub: string | null;
  onTabChange: (tab: string) => void;
  onOpenCofounder: (nav: CofounderNav) => void;
  onOpenSeo: (place: SeoPlace) => void;
  /** Leads to a provider's place in the settings. */
  onConnect: (provider: string) => void;
  /** The button that fills a dataset. */
  syncAction: (datasetId: string) => ReactNode;
  onAppsChanged: () => Promise<void>;
  onAppMerged: (rowId: string) => void;
  /** Asks first. */
  onRemoveBuild: (build: UserApp) => void;
};

type AppTab = {
  /** As links name it. */
  id: string;
  /** What the bar calls it. */
  page: string;
  /** For the window's search: what owners call what is there. */
  search: string;
  /** The one store that it tells of, whichever the user looks at elsewhere. */
  platform?: StorePlatform;
  content: (page: AppPage) => ReactNode;
};

const AppCofounderTab = lazy(async () => ({
  default: (await import('#renderer/cofounder/overview/app-detail-tab.tsx')).AppCofounderTab,
}));
const AsoReviewPanel = lazy(async () => ({
  default: (await import('#renderer/cofounder/aso-review/aso-review-panel.tsx')).AsoReviewPanel,
}));
const RevenueCatAppDetailTab = lazy(async () => ({
  default: (await import('#renderer/app-stores/revenuecat-dashboard.tsx')).RevenueCatAppDetailTab,
}));

const CompetitorsTab = lazy(async () => ({
  default: (await import('#renderer/app-stores/competitors/competitors-tab.tsx')).CompetitorsTab,
}));
const OrganicKeywordsTab = lazy(async () => ({
  default: (await import('#renderer/app-stores/organic-keywords/organic-keywords-tab.tsx'))
    .OrganicKeywordsTab,
}));
const AppAdsTab = lazy(async () => ({
  default: (await import('#renderer/ads/competitor-ads-tab.tsx')).AppAdsTab,
}));
const AiVisibilityTab = lazy(async () => ({
  default: (await import('#renderer/ai-visibility/view/ai-visibility-tab.tsx')).AiVisibilityTab,
}));
const AnalyticsTab = lazy(async () => ({
  default: (await import('./analytics-tab.tsx')).AnalyticsTab,
}));
const AppSeoTab = lazy(async () => ({
  default: (await import('#renderer/seo/app-seo-tab.tsx')).AppSeoTab,
}));
const ReleasesTab = lazy(async () => ({
  default: (await import('#renderer/app-stores/releases/releases-tab.tsx')).ReleasesTab,
}));
const LocalizationsTab = lazy(async () => ({
  default: (await import('#renderer/app-stores/localizations/localizations-tab.tsx'))
    .LocalizationsTab,
}));
const AppSettingsTab = lazy(async () => ({
  default: (await import('#renderer/app-stores/app-settings/app-settings-tab.tsx')).AppSettingsTab,
}));

const OVERVIEW: AppTab = {
  id: 'overview',
  page: 'Overview',
  search: 'downloads proceeds revenue',
  content: (page) => <OverviewTab {...page} />,
};

export const APP_TABS: readonly AppTab[] = [
  OVERVIEW,
  {
    id: 'cofounder',
    page: 'Co-founder',
    search: 'briefings',
    content: ({ app, onOpenCofounder, onConnect }) => (
      <AppCofounderTab app={app} onOpenCofounder={onOpenCofounder} onConnect={onConnect} />
    ),
  },
  {
    id: 'monetization',
    page: 'RevenueCat',
    search: 'mrr subscriptions churn revenue',
    content: ({ app, syncAction }) => (
      <RevenueCatAppDetailTab
        appName={app.app_name}
        bundleId={app.bundle_id ?? app.store_app_id}
        emptyAction={syncAction('revenuecat')}
      />
    ),
  },
  {
    id: 'keywords',
    page: 'ASO',
    search: 'keywords ranks subtitle title',
    content: ({ userId, app, build, siblings, ...page }) => (
      <OrganicKeywordsTab
        {...{ userId, app }}
        builds={siblings.length > 0 ? siblings : [app]}
        targetApp={build}
        country={page.storeCountry}
        countryPicker={page.countryPicker}
        review={<AsoReviewPanel key={build.id} appId={String(build.app_id)} />}
        onPlatformChange={page.onPlatformChange}
      />
    ),
  },
  {
    id: 'analytics',
    page: 'Analytics',
    search: 'users events funnel retention sdk',
    content: (page) => <AnalyticsTab {...page} />,
  },
  {
    id: 'ai-visibility',
    page: 'AI Visibility',
    search: 'chatgpt claude gemini',
    content: ({ app, storeCountry, countryPicker, onConnect, onOpenCofounder }) => (
      <AiVisibilityTab
        app={app}
        country={storeCountry}
        picker={countryPicker}
        onOpenConnections={() => onConnect('dataforseo')}
        onOpenModels={() => onOpenCofounder({ section: 'settings', search: { tab: 'models' } })}
      />
    ),
  },
  {
    id: 'competitors',
    page: 'Competitors',
    search: 'rivals',
    content: ({ userId, app, build, siblings, ...page }) => (
      <CompetitorsTab
        {...{ userId, app }}
        builds={siblings.length > 0 ? siblings : [app]}
        targetApp={build}
        country={page.storeCountry}
        countryPicker={page.countryPicker}
        onPlatformChange={page.onPlatformChange}
        onTrack={(competitorId, country) =>
          callApi(onboardingRoutes.trackCompetitor, { competitorId, country })
        }
      />
    ),
  },
  {
    id: 'ads',
    page: 'Ads',
    search: 'competitor ads',
    content: ({ userId, app, siblings, storeCountry }) => (
      <AppAdsTab
        {...{ userId, app }}
        builds={siblings.length > 0 ? siblings : [app]}
        country={storeCountry}
      />
    ),
  },
  {
    id: 'seo',
    page: 'SEO',
    search: 'google website',
    content: ({ app, siblings, ...page }) => (
      <AppSeoTab
        app={app}
        builds={siblings.length > 0 ? siblings : [app]}
        userId={page.userId}
        onOpenSeo={page.onOpenSeo}
      />
    ),
  },
  {
    id: 'versions',
    page: 'Releases',
    search: 'versions updates',
    platform: 'apple',
    content: ({ userId, build, listing, storeCountry }) => (
      <ReleasesTab key={build.id} app={build} {...{ userId, listing, storeCountry }} />
    ),
  },
  {
    id: 'localizations',
    page: 'Localizations',
    search: 'languages translations texts screenshots',
    content: ({ userId, app, build, siblings, onPlatformChange }) => (
      <LocalizationsTab
        key={build.id}
        app={build}
        builds={siblings.length > 0 ? siblings : [app]}
        {...{ userId, onPlatformChange }}
      />
    ),
  },
  {
    id: 'settings',
    page: 'Settings',
    search: 'remove delete merge',
    content: ({ app, siblings, ...page }) => (
      <AppSettingsTab
        app={app}
        builds={siblings.length > 0 ? siblings : [app]}
        userId={page.userId}
        storeCountry={page.storeCountry}
        onAppsChanged={page.onAppsChanged}
        onAppMerged={page.onAppMerged}
        onRemoveBuild={page.onRemoveBuild}
        onLinkPlatform={page.onLinkPlatform}
      />
    ),
  },
];

type AppPageName = Pick<AppTab, 'id' | 'page' | 'search'>;

/** Every page of an app that a link reaches, for the window's search. */
export function pagesOf(app: UserApp): AppPageName[] {
  const parts = OVERVIEW_PARTS.filter(
    ({ id, isOffered }) => id !== OVERVIEW.id && isOffered({ app, siblings: [] }),
  );
  return [...APP_TABS, ...parts.map(({ id, label }) => ({ id, page: label, search: '' }))];
}

/** The page behind a link's tab; what isn't there leads to the overview. */
export function resolveAppDetailTab(tab: string | null): { page: string; sub: string | null } {
  const part = OVERVIEW_PARTS.find(({ id }) => id === tab);
  if (part) return { page: OVERVIEW.page, sub: part.id };
  const entry = APP_TABS.find(({ id }) => id === tab);
  return entry ? { page: entry.page, sub: null } : { page: OVERVIEW.page, sub: 'overview' };
}
