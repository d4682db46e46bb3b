/**
 * Everything that the window can show. Sidebar, command palette and navigation offer exactly what
 * stands here: a new view is one entry.
 */

import {
  AppWindow,
  Bot,
  Clapperboard,
  Database,
  House,
  Megaphone,
  MessageSquareText,
  MessagesSquare,
  ScanSearch,
  Share2,
  Sparkles,
  Telescope,
  TextSearch,
} from 'lucide-react';
import { capitalized } from '#common/capitalized.ts';
import { sectionOfProvider } from '#renderer/settings/connections/provider-section.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { lazyScreen } from '#renderer/ui/screen.tsx';
import { OverviewHome } from './overview-home.tsx';
import type { AreaPlaces, DashboardView, Screen, Shell } from './shell.ts';
import { placeActions } from './use-place.ts';

export type ViewEntry = {
  id: DashboardView;
  /** In the sidebar, and the page's title. */
  label: string;
  icon: Icon;
  isBeta?: boolean;
  /** The table of the local store whose rows the sidebar counts. */
  count?: string;
  /** Left out of the sidebar: something else on the screen leads there. */
  isUnlisted?: boolean;
  screen: Screen;
};

const openConnection = (provider: string) =>
  placeActions.openSettings(sectionOfProvider(provider), provider);

const openInCofounder = (place: AreaPlaces['cofounder']) => placeActions.goTo('cofounder', place);

const openModels = () => openInCofounder({ section: 'settings', search: { tab: 'models' } });

const openInSeo = (place: AreaPlaces['seo']) => placeActions.goTo('seo', place);

const openInSocial = (place: AreaPlaces['social-media']) =>
  placeActions.goTo('social-media', place);

const openInUgc = (place: AreaPlaces['ugc']) => placeActions.goTo('ugc', place);

const openUgcSettings = () => placeActions.openSettings('ugc');

/** Nothing until the overview is there. */
const localDataOf = ({ overview, ...shell }: Shell) =>
  overview && {
    overview,
    apps: shell.allApps,
    appsQuery: shell.appsQuery,
    dataset: shell.localDataset,
    onRefresh: shell.refresh,
    onSync: shell.runLocalSync,
    onConnect: openConnection,
    registerRefresh: shell.registerRefresh,
  };

/** In the order of the sidebar. */
export const VIEWS: readonly ViewEntry[] = [
  {
    id: 'overview',
    label: 'Overview',
    icon: House,
    screen: lazyScreen(
      async () => OverviewHome,
      ({ overview, selectApp, ...shell }) =>
        overview && {
          overview,
          apps: shell.apps,
          allApps: shell.allApps,
          appsQuery: shell.appsQuery,
          onSelectApp: hasView('app') ? selectApp : undefined,
          onOpenSettings: shell.openSettings,
          onOpenCofounder: openInCofounder,
        },
    ),
  },
  {
    id: 'cofounder',
    label: 'Launchmate',
    icon: Bot,
    screen: lazyScreen(
      async () => (await import('#renderer/cofounder/section-router.tsx')).CofounderView,
      ({ places, openLink }) => ({
        nav: places.cofounder,
        onNavigate: openInCofounder,
        onOpenLink: hasView('app') ? openLink : undefined,
      }),
    ),
  },
  {
    id: 'ai-visibility',
    label: 'AI Visibility',
    icon: Sparkles,
    screen: lazyScreen(
      async () =>
        (await import('#renderer/ai-visibility/view/ai-visibility-view.tsx')).AiVisibilityView,
      ({ apps }) => ({
        apps,
        onOpenConnections: () => openConnection('dataforseo'),
        onOpenModels: openModels,
      }),
    ),
  },
  {
    id: 'seo',
    label: 'SEO',
    icon: ScanSearch,
    isBeta: true,
    screen: lazyScreen(
      async () => (await import('#renderer/seo/workspace/seo-view.tsx')).SeoView,
      ({ allApps, places }) => ({
        apps: allApps,
        place: places.seo,
        onPlaceChange: openInSeo,
      }),
    ),
  },
  {
    id: 'social-media',
    label: 'Social Media',
    icon: Share2,
    screen: lazyScreen(
      async () => (await import('#renderer/social/navigation/view.tsx')).SocialMediaView,
      ({ places }) => ({ nav: places['social-media'], onNavigate: openInSocial }),
    ),
  },
  {
    id: 'ugc',
    label: 'UGC',
    icon: Clapperboard,
    isBeta: true,
    screen: lazyScreen(
      async () => (await import('#renderer/ugc/ugc-view.tsx')).UgcView,
      ({ places }) => ({
        nav: places.ugc,
        onNavigate: openInUgc,
        onOpenSocialMedia: openInSocial,
        onOpenUgcSettings: openUgcSettings,
      }),
    ),
  },
  {
    id: 'local-data',
    label: 'Local Data',
    icon: Database,
    screen: lazyScreen(
      async () => (await import('./local-data/local-data-view.tsx')).LocalDataView,
      localDataOf,
    ),
  },
  {
    id: 'keyword-tracker',
    label: 'Local Keyword',
    icon: TextSearch,
    count: 'local_tracked_keywords',
    screen: lazyScreen(
      async () =>
        (await import('#renderer/app-stores/local-keyword-tracker/keyword-tracker.tsx'))
          .LocalKeywordTracker,
      (shell) => ({
        apps: shell.allApps,
        onListChange: shell.refresh,
        registerRefresh: shell.registerRefresh,
      }),
    ),
  },
  {
    id: 'ads',
    label: 'Ads Intelligence',
    icon: Megaphone,
    screen: lazyScreen(
      async () => (await import('./local-data/ads-screen.tsx')).AdsScreen,
      localDataOf,
    ),
  },
  {
    id: 'intelligence',
    label: 'App Intelligence',
    icon: Telescope,
    screen: lazyScreen(
      async () => (await import('./intelligence-screen.tsx')).IntelligenceScreen,
      ({ userId, allApps, places, goTo }) => ({
        userId,
        apps: allApps,
        place: places.intelligence,
        onPlaceChange: (place) => goTo('intelligence', place),
      }),
    ),
  },
  {
    id: 'reviews',
    label: 'Reviews',
    icon: MessageSquareText,
    screen: lazyScreen(
      async () => (await import('#renderer/app-stores/reviews/reviews-view.tsx')).ReviewsView,
      ({ overview, ...shell }) =>
        overview && {
          userId: shell.userId,
          overview,
          apps: shell.allApps,
          appsQuery: shell.appsQuery,
          onConnect: openConnection,
          registerRefresh: shell.registerRefresh,
        },
    ),
  },
  {
    id: 'local-chat',
    label: 'Local Chat',
    icon: MessagesSquare,
    isBeta: true,
    screen: lazyScreen(
      async () => (await import('#renderer/local-chat/local-chat-view.tsx')).LocalChatView,
      ({ places, allApps }) => ({ threadId: places['local-chat'].threadId, apps: allApps }),
    ),
  },
  {
    id: 'app',
    label: 'App',
    icon: AppWindow,
    isUnlisted: true,
    screen: lazyScreen(
      async () => (await import('#renderer/app-page/app-detail.tsx')).AppDetail,
      ({ selectedApp: app, navigate, selectApp, ...shell }) =>
        shell.appsQuery.isLoading
          ? null
          : {
              userId: shell.userId,
              app,
              allApps: shell.allApps,
              tab: shell.appTab,
              onTabChange: (appTab) => navigate('app', { appId: app?.id, appTab }),
              onAppsChanged: shell.reloadApps,
              onAppRemoved: (rowId) => (rowId ? selectApp(rowId) : navigate('overview')),
              onSync: shell.runLocalSync,
              connections: shell.overview?.connections ?? null,
              onConnect: openConnection,
              onOpenCofounder: openInCofounder,
              onOpenSeo: openInSeo,
            },
    ),
  },
];

/** Takes the whole window while it is open. */
export const SETTINGS: Screen = lazyScreen(
  async () => (await import('#renderer/settings/settings-screen.tsx')).SettingsScreen,
  (shell) => ({
    shell: {
      ...shell,
      openDataset: (localDataset) => shell.navigate('local-data', { localDataset }),
    },
  }),
);

export function hasView(id: DashboardView): boolean {
  return VIEWS.some((view) => view.id === id);
}

export const navItems = VIEWS.filter((view) => !view.isUnlisted);

export function getDashboardPageTitle(view: string, localDatasetLabel: string): string {
  if (view === 'local-data') return localDatasetLabel;
  const entry = VIEWS.find(({ id }) => id === view);
  return entry?.label ?? capitalized(view);
}
