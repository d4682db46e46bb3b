import { useQueryClient } from '@tanstack/react-query';
import { type ReactNode, useLayoutEffect, useRef, useSyncExternalStore } from 'react';
import { SidebarBetaBadge } from '#renderer/data/beta-and-brands.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { INNER_PAGE, usePageFocus } from '#renderer/ui/layout/page-focus.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { SIDEBAR_ROW } from '#renderer/ui/layout/sidebar-row.ts';
import { SidebarTooltip } from '#renderer/ui/layout/sidebar-tooltip.tsx';
import { COFOUNDER_ANSWERS } from './data/everything.ts';
import { CofounderLink, cofounderPath, useCofounderNav } from './navigation.tsx';
import { SECTIONS, type SectionEntry } from './sections.tsx';

/** The area's pages beside the one that is shown. */
export function CofounderShell({ children }: { children: ReactNode }) {
  const { nav } = useCofounderNav();
  const isCollapsed = useIsNarrow();
  const page = useRef<HTMLDivElement>(null);
  const shown = [nav.section, nav.runId, nav.reportId, nav.agentId, nav.provider].join(' ');
  // biome-ignore lint/correctness/useExhaustiveDependencies: another page begins at its top
  useLayoutEffect(() => {
    page.current?.scrollTo(0, 0);
  }, [shown]);
  usePageFocus(page, shown);
  const queryClient = useQueryClient();
  usePageHeaderExtension({ onRefresh: () => queryClient.invalidateQueries(COFOUNDER_ANSWERS) });
  return (
    <div className="flex h-full">
      <nav
        aria-label="Co-founder"
        className={cx(
          'grid shrink-0 content-start gap-0.5 overflow-y-auto border-r border-border p-2.5',
          !isCollapsed && 'w-44',
        )}
      >
        {SECTIONS.map((item) => (
          <NavItem
            key={item.section}
            item={item}
            isActive={[item.section, item.detail?.section].includes(nav.section)}
            isCollapsed={isCollapsed}
          />
        ))}
      </nav>
      <div ref={page} {...INNER_PAGE} className="min-w-0 flex-1 overflow-y-auto outline-none">
        {children}
      </div>
    </div>
  );
}

type NavItemProps = { item: SectionEntry; isActive: boolean; isCollapsed: boolean };

function NavItem({ item, isActive, isCollapsed }: NavItemProps) {
  const { nav } = useCofounderNav();
  return (
    <SidebarTooltip label={item.label} collapsed={isCollapsed}>
      <CofounderLink
        // Who presses the page that is open stays where they are in it; from a detail it leads back.
        href={cofounderPath(nav.section === item.section ? nav : { section: item.section })}
        title={isCollapsed ? undefined : item.label}
        aria-label={isCollapsed ? item.label : undefined}
        aria-current={isActive ? 'page' : undefined}
        className={cx(SIDEBAR_ROW, isCollapsed && 'w-7 justify-center px-0')}
      >
        <item.icon aria-hidden className="size-4 shrink-0" />
        {!isCollapsed && <span className="truncate">{item.label}</span>}
        {!isCollapsed && item.badge && <SidebarBetaBadge className="ml-auto" />}
      </CofounderLink>
    </SidebarTooltip>
  );
}

const NARROW = '(width < 1100px)';

/** In a small window the page needs the room more than the labels do. */
function useIsNarrow(): boolean {
  return useSyncExternalStore(
    (onChange) => {
      const query = matchMedia(NARROW);
      query.addEventListener('change', onChange);
      return () => query.removeEventListener('change', onChange);
    },
    () => matchMedia(NARROW).matches,
  );
}
