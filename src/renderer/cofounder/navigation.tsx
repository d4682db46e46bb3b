/**
 * Where in the co-founder's area the user is. Its links are written as web paths, so the same ones
 * serve pages, stored briefings and messages; here they become records and back.
 */

import {
  type ComponentProps,
  createContext,
  type MouseEvent,
  type ReactNode,
  use,
  useLayoutEffect,
  useMemo,
} from 'react';
import { desktop } from '#renderer/data/bridge.ts';
import { cx } from '#renderer/ui/cx.ts';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';

/** A link out of the co-founder's pages. Its `appId` is the store's, not a row's. */
export type AreaLink =
  | { kind: 'app'; appId: string; tab?: string }
  | { kind: 'reviews' }
  /** The settings, where the accounts of stores and services lie. */
  | { kind: 'connections'; provider?: string };

export type CofounderSection =
  | 'overview'
  | 'chat'
  | 'runs'
  | 'run-detail'
  | 'reports'
  | 'report-detail'
  | 'actions'
  | 'missions'
  | 'decisions'
  | 'why'
  | 'signals'
  | 'library'
  | 'vault'
  | 'integrations'
  | 'workflows'
  | 'agents'
  | 'agent-detail'
  | 'integration-detail'
  | 'settings';

export type CofounderNav = {
  section: CofounderSection;
  /** Each of the ids belongs to one section: of a run, a report, an agent, an integration. */
  runId?: string;
  reportId?: string;
  agentId?: string;
  provider?: string;
  /** Of `chat`, `actions`, `library` and `settings`. */
  search?: Record<string, string>;
};

/** The page that the area opens on. */
export const HOME_NAV: CofounderNav = { section: 'overview' };

const WEB_PREFIX = '/dashboard/co-founder';
const SETTINGS_INTEGRATIONS_PREFIX = '/dashboard/settings/integrations';

/** Their path is their name. */
const PLAIN_SECTIONS = [
  'runs',
  'reports',
  'missions',
  'decisions',
  'why',
  'signals',
  'vault',
  'integrations',
  'workflows',
  'agents',
] as const satisfies CofounderSection[];

const SECTIONS_WITH_SEARCH = [
  'chat',
  'actions',
  'library',
  'settings',
] as const satisfies CofounderSection[];

/** Null for a path that leads out of the area. */
export function parseCofounderPath(path: string): CofounderNav | null {
  const [place = ''] = path.split('?', 1);
  if (place.startsWith(SETTINGS_INTEGRATIONS_PREFIX)) {
    const [provider] = place.slice(SETTINGS_INTEGRATIONS_PREFIX.length + 1).split('/');
    return provider ? { section: 'integration-detail', provider } : { section: 'integrations' };
  }
  if (!place.startsWith(WEB_PREFIX)) return null;

  const [segment = '', id] = place.slice(WEB_PREFIX.length).replace(/^\//, '').split('/');
  if (id && segment === 'runs') return { section: 'run-detail', runId: id };
  if (id && segment === 'reports') return { section: 'report-detail', reportId: id };
  if (id && segment === 'agents') return { section: 'agent-detail', agentId: id };
  if (segment === 'company') return { section: 'settings', search: { tab: 'business' } };
  const withSearch = SECTIONS_WITH_SEARCH.find((section) => section === segment);
  if (withSearch) {
    const search = Object.fromEntries(new URLSearchParams(path.slice(place.length)));
    return { section: withSearch, ...(Object.keys(search).length > 0 && { search }) };
  }
  return { section: PLAIN_SECTIONS.find((section) => section === segment) ?? 'overview' };
}

export function cofounderPath(nav: CofounderNav): string {
  const { section, search } = nav;
  switch (section) {
    case 'overview':
      return WEB_PREFIX;
    case 'run-detail':
      return `${WEB_PREFIX}/runs/${nav.runId}`;
    case 'report-detail':
      return `${WEB_PREFIX}/reports/${nav.reportId}`;
    case 'agent-detail':
      return `${WEB_PREFIX}/agents/${nav.agentId}`;
    case 'integration-detail':
      return `${SETTINGS_INTEGRATIONS_PREFIX}/${nav.provider}`;
    default:
      return `${WEB_PREFIX}/${section}${search ? queryOf(search) : ''}`;
  }
}

function queryOf(search: Record<string, string>): string {
  const query = new URLSearchParams(search).toString();
  return query && `?${query}`;
}

export type CofounderNavigation = {
  nav: CofounderNav;
  navigate: (nav: CofounderNav) => void;
  hrefTo: typeof parseCofounderPath;
  hasPage: (section: CofounderSection) => boolean;
  /** Absent where the window has no such view: pages then leave out the link. */
  openLink?: (link: AreaLink) => void;
};

const CofounderNavContext = createContext<CofounderNavigation | null>(null);

type CofounderNavProviderProps = {
  nav: CofounderNav;
  onNavigate: (nav: CofounderNav) => void;
  hasPage: (section: CofounderSection) => boolean;
  onOpenLink?: (link: AreaLink) => void;
  children: ReactNode;
};

export function CofounderNavProvider({
  nav,
  onNavigate,
  hasPage,
  onOpenLink,
  children,
}: CofounderNavProviderProps) {
  const navigation = useMemo(
    () => ({
      nav,
      navigate: onNavigate,
      hrefTo: parseCofounderPath,
      hasPage,
      ...(onOpenLink && { openLink: onOpenLink }),
    }),
    [nav, onNavigate, hasPage, onOpenLink],
  );
  return <CofounderNavContext value={navigation}>{children}</CofounderNavContext>;
}

export function useCofounderNav(): CofounderNavigation {
  const navigation = use(CofounderNavContext);
  if (!navigation) throw new Error('useCofounderNav must be used within the co-founder area');
  return navigation;
}

const COFOUNDER_ROOT_CRUMB = 'Launchmate';

type Trail = readonly { label: string; to?: CofounderNav }[];

/** Shows the trail in the window's bar, after the area's own name, while the calling page is there. */
export function useCofounderBreadcrumb(trail?: Trail): void {
  const navigation = use(CofounderNavContext);
  const setBreadcrumb = useSetBreadcrumb();
  const navigate = navigation?.navigate;
  const isHome = navigation?.nav.section === HOME_NAV.section;
  // A page builds its trail anew at every render.
  const key = trail && JSON.stringify(trail);
  useLayoutEffect(() => {
    if (key === undefined) return undefined;
    const crumbOf = ({ label, to }: Trail[number]) =>
      to && navigate ? { label, onClick: () => navigate(to) } : { label };
    const root = isHome
      ? { label: COFOUNDER_ROOT_CRUMB }
      : { label: COFOUNDER_ROOT_CRUMB, to: HOME_NAV };
    setBreadcrumb([root, ...(JSON.parse(key) as Trail)].map(crumbOf));
    return () => setBreadcrumb(null);
  }, [key, isHome, navigate, setBreadcrumb]);
}

/** Leads to another page of the area, or with a web address out of the application. */
export function CofounderLink({
  href,
  className,
  onClick,
  ...rest
}: ComponentProps<'button'> & { href: string }) {
  const { navigate, hrefTo } = useCofounderNav();
  const follow = (event: MouseEvent<HTMLButtonElement>) => {
    const nav = hrefTo(href);
    if (nav) navigate(nav);
    else {
      event.preventDefault();
      if (href.startsWith('http')) desktop().openExternal(href).catch(console.warn);
    }
    onClick?.(event);
  };
  return <button type="button" onClick={follow} className={cx('text-left', className)} {...rest} />;
}
