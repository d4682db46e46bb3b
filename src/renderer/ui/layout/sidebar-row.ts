/** The look of every row of the sidebar; the current one is marked with `aria-current`. */
export const SIDEBAR_ROW =
  'flex h-7 w-full min-w-0 items-center gap-2 rounded-control px-2 text-left text-muted transition-colors hover:bg-muted hover:text-foreground aria-[current=page]:bg-muted aria-[current=page]:font-medium aria-[current=page]:text-foreground';
