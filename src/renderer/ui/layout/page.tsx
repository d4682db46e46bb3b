/** The frame of a page: its header bar and its content column. */

import { RefreshCw } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { Button } from '../controls.tsx';
import { cx } from '../cx.ts';
import type { Icon } from '../icon.ts';
import { EmptyState, IconSquare } from '../states.tsx';

export const PAGE_MAX_WIDTH = {
  full: '',
  '5xl': 'max-w-5xl',
  '4xl': 'max-w-4xl',
  '3xl': 'max-w-3xl',
} as const;

export function DashboardPageContent({
  maxWidth = 'full',
  className,
  ...rest
}: ComponentProps<'div'> & { maxWidth?: keyof typeof PAGE_MAX_WIDTH }) {
  return <div className={cx('ui-page', PAGE_MAX_WIDTH[maxWidth], className)} {...rest} />;
}

export function PageMeta({ className, ...rest }: ComponentProps<'p'>) {
  return <p className={cx('text-label text-muted', className)} {...rest} />;
}

export function PageSectionDescription({ children }: { children: ReactNode }) {
  return <p className="max-w-prose text-muted">{children}</p>;
}

type DashboardPageHeaderProps = {
  title: ReactNode;
  description?: ReactNode;
  inlineMeta?: ReactNode;
  appPicker?: ReactNode;
  meta?: ReactNode;
  platformSwitch?: ReactNode;
  extraActions?: ReactNode;
  onRefresh?: () => void;
  refreshing?: boolean;
  refreshTitle?: string;
};

export function DashboardPageHeader({
  title,
  description,
  inlineMeta,
  appPicker,
  meta,
  platformSwitch,
  extraActions,
  onRefresh,
  refreshing = false,
  refreshTitle = 'Refresh',
}: DashboardPageHeaderProps) {
  const hasToolbar = Boolean(platformSwitch || extraActions || onRefresh);
  const secondRow = appPicker || meta;
  return (
    <header className="ui-page-header">
      <div className="flex min-h-7 flex-wrap items-center justify-between gap-x-4 gap-y-2">
        <div className="flex min-w-0 flex-1 basis-80 items-center gap-2.5">
          <h1 className="shrink-0 text-title">{title}</h1>
          {inlineMeta}
          {description && (
            <p
              className="min-w-0 truncate text-muted"
              title={typeof description === 'string' ? description : undefined}
            >
              {description}
            </p>
          )}
        </div>
        {hasToolbar && (
          <div className="flex flex-wrap items-center gap-2">
            {platformSwitch}
            {extraActions}
            {onRefresh && (
              <Button
                variant="outline"
                size="icon-sm"
                title={refreshTitle}
                aria-label={refreshTitle}
                isBusy={refreshing}
                onClick={() => onRefresh()}
              >
                <RefreshCw aria-hidden />
              </Button>
            )}
          </div>
        )}
      </div>
      {secondRow && <div className="flex items-center gap-2">{secondRow}</div>}
    </header>
  );
}

export function PageEmptyState({
  icon,
  title,
  description,
  children,
}: {
  icon: Icon;
  title: ReactNode;
  description?: ReactNode;
  children?: ReactNode;
}) {
  return (
    <EmptyState
      tone="plain"
      leading={<IconSquare icon={icon} />}
      title={title}
      description={description}
      action={children}
      className="py-20"
    />
  );
}
