import {
  PanelLeftClose,
  PanelLeftOpen,
  Plus,
  Search,
  Settings,
  SquareTerminal,
} from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { CofounderSidebarStats } from '#renderer/cofounder/sidebar-stats.tsx';
import { AppMark } from '#renderer/data/app-mark.tsx';
import { SidebarBetaBadge } from '#renderer/data/beta-and-brands.tsx';
import { useHasActiveSync } from '#renderer/data/sync-activity.ts';
import { appTitle } from '#renderer/data/user-apps.ts';
import { TERMINAL_KEYS } from '#renderer/terminal/keys.ts';
import { useTerminalStore } from '#renderer/terminal/store.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { findable, SHORT_LIST } from '#renderer/ui/findable.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { Eyebrow } from '#renderer/ui/layout/panel.tsx';
import { SIDEBAR_ROW } from '#renderer/ui/layout/sidebar-row.ts';
import { SidebarTooltip } from '#renderer/ui/layout/sidebar-tooltip.tsx';
import { Shortcut } from '#renderer/ui/overlays/menu.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { AppIconThumb, InlineError } from '#renderer/ui/states.tsx';
import type { DashboardView, Shell } from '../shell.ts';
import { PALETTE_KEYS } from '../use-palette.ts';
import { hasView, navItems, type ViewEntry } from '../views.tsx';
import { SidebarChats } from './sidebar-chats.tsx';
import { SidebarDatasets } from './sidebar-datasets.tsx';
import { WorkspaceSwitcher } from './workspace-switcher.tsx';

const SIDEBAR_COLLAPSED_KEY = 'orvanta-desktop:sidebar-collapsed';

function useCollapsed(): [boolean, () => void] {
  const [isCollapsed, setIsCollapsed] = useState(
    () => localStorage.getItem(SIDEBAR_COLLAPSED_KEY) === 'true',
  );
  const toggle = () => {
    localStorage.setItem(SIDEBAR_COLLAPSED_KEY, String(!isCollapsed));
    setIsCollapsed(!isCollapsed);
  };
  return [isCollapsed, toggle];
}

const toggleTerminal = () => useTerminalStore.getState().toggle();

type SidebarProps = { shell: Shell; view: DashboardView; onSearch: () => void };

export function Sidebar({ shell, view, onSearch }: SidebarProps) {
  const [isCollapsed, toggle] = useCollapsed();
  return (
    <aside
      aria-label="Sidebar"
      className={cx(
        'flex shrink-0 flex-col border-r border-border bg-card',
        isCollapsed ? 'w-14' : 'w-60',
      )}
    >
      <div className="px-2.5 py-3">
        <SearchButton isCollapsed={isCollapsed} onClick={onSearch} />
      </div>
      <div className="flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto px-2.5 pb-3">
        <section aria-label="My apps" className="grid gap-2">
          {!isCollapsed && <Eyebrow className="px-1.5">My apps</Eyebrow>}
          <AppTiles shell={shell} view={view} isCollapsed={isCollapsed} />
          {shell.appsQuery.error && !isCollapsed && (
            <InlineError onRetry={shell.reloadApps}>Your apps did not load.</InlineError>
          )}
        </section>
        <nav aria-label="Views" className="grid grid-cols-1 gap-0.5">
          {navItems.map((item) => (
            <div key={item.id} className="relative">
              <NavButton
                item={item}
                isActive={view === item.id}
                isCollapsed={isCollapsed}
                count={countOf(item, shell)}
                onClick={() => shell.navigate(item.id)}
              />
              {item.id === 'cofounder' && view === 'cofounder' && (
                // Inside the row, so that nothing below it moves.
                <div className={isCollapsed ? undefined : 'absolute top-0 right-2 grid h-7'}>
                  <CofounderSidebarStats
                    collapsed={isCollapsed}
                    onOpenActions={() => shell.goTo('cofounder', { section: 'actions' })}
                  />
                </div>
              )}
              {item.id === 'local-data' && !isCollapsed && (
                <SidebarDatasets shell={shell} view={view} />
              )}
              {item.id === 'local-chat' && view === 'local-chat' && !isCollapsed && (
                <SidebarChats shell={shell} />
              )}
            </div>
          ))}
        </nav>
      </div>
      <div
        className={cx(
          'flex gap-0.5 border-t border-border p-2.5',
          isCollapsed ? 'flex-col items-center' : 'items-center',
        )}
      >
        <WorkspaceSwitcher isCollapsed={isCollapsed} />
        <IconButton label={`Terminal (${TERMINAL_KEYS})`} onClick={toggleTerminal}>
          <SquareTerminal aria-hidden />
        </IconButton>
        <IconButton label="Settings" onClick={() => shell.openSettings()}>
          <Settings aria-hidden />
        </IconButton>
        <IconButton label={isCollapsed ? 'Expand sidebar' : 'Collapse sidebar'} onClick={toggle}>
          {isCollapsed ? <PanelLeftOpen aria-hidden /> : <PanelLeftClose aria-hidden />}
        </IconButton>
      </div>
    </aside>
  );
}

/** Opens the command palette, for those who don't know its shortcut yet. */
function SearchButton({ isCollapsed, onClick }: { isCollapsed: boolean; onClick: () => void }) {
  return (
    <SidebarTooltip label={`Search (${PALETTE_KEYS})`} collapsed={isCollapsed}>
      <button
        type="button"
        aria-label="Search"
        aria-keyshortcuts="Control+K Meta+K"
        onClick={onClick}
        className="flex h-8 w-full items-center gap-2 rounded-control border border-border px-2 text-muted transition-colors hover:border-strong hover:text-foreground"
      >
        <Search aria-hidden className="size-4 shrink-0" />
        {!isCollapsed && (
          <>
            Search
            <Shortcut>{PALETTE_KEYS}</Shortcut>
          </>
        )}
      </button>
    </SidebarTooltip>
  );
}

function IconButton({
  label,
  onClick,
  children,
}: {
  label: string;
  onClick: () => void;
  children: ReactNode;
}) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button variant="ghost" size="icon-sm" aria-label={label} onClick={onClick}>
          {children}
        </Button>
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  );
}

type TileLook = { isSidebarCollapsed: boolean; isActive?: boolean; dashed?: boolean };

export function myAppsTileClassName({ isSidebarCollapsed, isActive, dashed }: TileLook): string {
  return cx(
    'grid place-items-center rounded-panel border transition-[color,background-color,border-color,opacity] hover:bg-muted',
    isSidebarCollapsed ? 'size-9' : 'aspect-square w-full',
    dashed && 'border-dashed opacity-60 hover:opacity-100',
    isActive || dashed ? 'border-strong' : 'border-transparent',
    isActive ? 'bg-muted' : 'bg-muted/40',
  );
}

export const MY_APPS_ICON_CLASS = 'size-7 rounded-control';

function AppTiles({
  shell,
  view,
  isCollapsed,
}: {
  shell: Shell;
  view: DashboardView;
  isCollapsed: boolean;
}) {
  const canOpen = hasView('app');
  const openId = view === 'app' ? shell.selectedApp?.id : undefined;
  const tiles = useRef<HTMLDivElement>(null);
  // The search opens apps too whose tiles are out of sight.
  useEffect(() => {
    const open = openId && tiles.current?.querySelector('[aria-current]');
    if (open) open.scrollIntoView({ block: 'nearest' });
  }, [openId]);
  // Behind many apps nobody would find it.
  const isLong = shell.apps.length > SHORT_LIST;
  const adding = (
    <SidebarTooltip label="Add app" collapsed={isCollapsed}>
      <button
        type="button"
        title={isCollapsed ? undefined : 'Add app'}
        aria-label="Add app"
        onClick={shell.openAddApp}
        className={myAppsTileClassName({ isSidebarCollapsed: isCollapsed, dashed: true })}
      >
        <Plus aria-hidden className="size-4" />
      </button>
    </SidebarTooltip>
  );
  return (
    // Many apps scroll by themselves, so that the views below them stay in sight.
    <div
      ref={tiles}
      className={cx(
        '-m-1 grid gap-1.5 overflow-y-auto p-1',
        isCollapsed ? 'max-h-58 justify-items-center' : 'max-h-64 min-h-12 grid-cols-5',
      )}
    >
      {isLong && adding}
      {findable(shell.apps, appTitle).map((app) => {
        const label = appTitle(app);
        const isActive = openId === app.id;
        return (
          <SidebarTooltip key={app.id} label={label} collapsed={isCollapsed}>
            <button
              type="button"
              title={isCollapsed ? undefined : label}
              aria-label={label}
              aria-current={isActive ? 'page' : undefined}
              disabled={!canOpen}
              onClick={() => shell.selectApp(app.id)}
              className={myAppsTileClassName({ isSidebarCollapsed: isCollapsed, isActive })}
            >
              {app.app_icon_url ? (
                <AppIconThumb
                  src={app.app_icon_url}
                  isLive={app.is_live}
                  className={MY_APPS_ICON_CLASS}
                />
              ) : (
                <AppMark app={app} className={MY_APPS_ICON_CLASS} />
              )}
            </button>
          </SidebarTooltip>
        );
      })}
      {!isLong && adding}
    </div>
  );
}

function countOf({ count }: ViewEntry, { overview }: Shell): number {
  const tables = overview?.connectorStorage.tableStats ?? [];
  return tables.find(({ name }) => name === count)?.rows ?? 0;
}

function NavButton({
  item,
  isActive,
  isCollapsed,
  count,
  onClick,
}: {
  item: ViewEntry;
  isActive: boolean;
  isCollapsed: boolean;
  count: number;
  onClick: () => void;
}) {
  const isSyncing = useHasActiveSync() && item.id === 'local-data';
  const Icon = item.icon;
  return (
    <SidebarTooltip label={item.label} collapsed={isCollapsed}>
      <button
        type="button"
        aria-label={isCollapsed || item.isBeta ? item.label : undefined}
        aria-description={item.isBeta ? 'Beta' : undefined}
        aria-current={isActive ? 'page' : undefined}
        onClick={onClick}
        className={SIDEBAR_ROW}
      >
        {isSyncing ? (
          <Spinner className="size-4" />
        ) : (
          <Icon aria-hidden className="size-4 shrink-0" />
        )}
        {!isCollapsed && <span className="truncate">{item.label}</span>}
        {!isCollapsed && item.isBeta && <SidebarBetaBadge className="ml-auto" />}
        {!isCollapsed && count > 0 && (
          <span className="ml-auto text-caption text-faint tabular-nums">
            {formatNumber(count)}
          </span>
        )}
      </button>
    </SidebarTooltip>
  );
}
