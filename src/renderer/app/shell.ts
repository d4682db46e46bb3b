/** What the window offers to the screens that it shows. */

import type { DesktopOverview, RoutingPreference, SyncRun } from '#bridge/sync.ts';
import type { DataMode, SyncTarget } from '#common/providers.ts';
import type { IntelligencePlace } from '#renderer/app-stores/app-intelligence/intelligence-view.tsx';
import type { AreaLink, CofounderNav, CofounderSection } from '#renderer/cofounder/navigation.tsx';
import type { AppsQuery, UserApp } from '#renderer/data/user-apps.ts';
import type { SeoPlace } from '#renderer/seo/workspace/context.tsx';
import type { SocialNavTarget } from '#renderer/social/navigation/paths.ts';
import type { UgcNavTarget } from '#renderer/ugc/navigation.tsx';
import type { RefreshHandler } from '#renderer/ui/layout/page-header.tsx';
import type { LazyScreen } from '#renderer/ui/screen.tsx';

/** Draws a view from what the window offers; null while something that it needs isn't there yet. */
export type Screen = LazyScreen<Shell>;

export type DashboardView =
  | 'overview'
  | 'cofounder'
  | 'phone'
  | 'ai-visibility'
  | 'seo'
  | 'social-media'
  | 'ugc'
  | 'local-data'
  | 'keyword-tracker'
  | 'ads'
  | 'intelligence'
  | 'reviews'
  | 'local-chat'
  | 'app';

/**
 * Areas with pages of their own, and what says which of them is open. The window keeps it while other
 * views are shown. An area adds its line here and its first page to `FIRST_PLACES`.
 */
export type AreaPlaces = {
  cofounder: CofounderNav;
  /** Null for a new chat. */
  'local-chat': { threadId: string | null };
  intelligence: IntelligencePlace;
  'social-media': SocialNavTarget;
  seo: SeoPlace;
  ugc: UgcNavTarget;
};

export const FIRST_PLACES: AreaPlaces = {
  cofounder: { section: 'overview' },
  'local-chat': { threadId: null },
  intelligence: {},
  'social-media': { section: 'hub' },
  seo: {},
  ugc: { section: 'studio' },
};

export type NavigateOptions = {
  /** Of `local-data`. */
  localDataset?: string;
  cofounderSection?: CofounderSection;
  /** The row id of an app: its page shows, whatever view was asked for. */
  appId?: string;
  /** The tab of the app's page. */
  appTab?: string;
};

export type Shell = {
  /** The owner whose rows the screens read and write: not always who signed in. */
  userId: string;
  ownerEmail: string | null;
  /** Of the person who signed in. */
  userEmail: string | null;

  /** One row a product. */
  apps: readonly UserApp[];
  /** One row a store build. */
  allApps: readonly UserApp[];
  /** Whose page the view `app` shows. */
  selectedApp: UserApp | null;
  appTab: string | null;
  /** Until they are there for the first time, both lists are empty: this tells why. */
  appsQuery: AppsQuery;
  /** Loads the apps again; done when they are there. */
  reloadApps: () => Promise<void>;

  /** Null until the main process has answered for the first time. */
  overview: DesktopOverview | null;
  /** Why the last answer failed. */
  overviewError: Error | null;
  refresh: () => Promise<void>;
  /** Answers an `error` run when the main process refuses; throws when it can't be asked. */
  runLocalSync: (sync: SyncTarget) => Promise<SyncRun>;
  changeMode: (preference: RoutingPreference, mode: DataMode) => Promise<void>;

  /** What the window's refresh button runs while this view is shown; null takes it back. */
  registerRefresh: (handler: RefreshHandler | null) => void;

  localDataset: string;
  places: AreaPlaces;
  goTo: <Area extends keyof AreaPlaces>(area: Area, place: AreaPlaces[Area]) => void;
  navigate: (view: DashboardView, options?: NavigateOptions) => void;
  selectApp: (rowId: string) => void;
  openLink: (link: AreaLink) => void;

  /** Where the settings open, once they are; the item is a record of the section, such as a provider. */
  settingsSection: string | null;
  settingsItem: string | null;
  openSettings: (section?: string, item?: string) => void;
  closeSettings: () => void;
  openAddApp: () => void;

  /** After the active workspace was renamed or left. */
  reloadWorkspaces: () => Promise<void>;
  signOut: () => Promise<void>;
};
