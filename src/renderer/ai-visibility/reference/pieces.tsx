/** Small things that several screens of the area show. */

import type { ReactNode } from 'react';
import { gradeForScore } from '#common/ai-visibility.ts';
import { capitalized } from '#common/capitalized.ts';
import { cx } from '#renderer/ui/cx.ts';
import { formatPercent } from '#renderer/ui/formatters.ts';
import { Badge } from '#renderer/ui/states.tsx';

const GRADE_TONE = {
  excellent: 'text-success',
  good: 'text-success',
  fair: 'text-warning',
  poor: 'text-destructive',
} as const;

/** The word for a score. */
export function Grade({ score }: { score: number }) {
  const grade = gradeForScore(score);
  return <span className={GRADE_TONE[grade]}>{capitalized(grade)}</span>;
}

export const appStoreUrl = (trackId: string | null): string | null =>
  trackId && /^\d+$/.test(trackId) ? `https://apps.apple.com/app/id${trackId}` : null;

type StoreLinkProps = {
  trackId: string | null;
  title?: string;
  className?: string;
  children: ReactNode;
};

/** Leads to the app's page in the store, where one is known. */
export function StoreLink({ trackId, className, ...rest }: StoreLinkProps) {
  const address = appStoreUrl(trackId);
  if (!address) return <span className={className} {...rest} />;
  return (
    <a
      href={address}
      target="_blank"
      rel="noreferrer"
      onClick={(event) => event.stopPropagation()}
      className={cx('hover:underline', className)}
      {...rest}
    />
  );
}

type AppTileProps = {
  app: { name: string; iconUrl?: string | null };
  isOwner?: boolean;
  className?: string;
};

/** The app's icon, or its first letter. */
export function AppTile({ app, isOwner = false, className = 'size-6' }: AppTileProps) {
  const look = cx('shrink-0 rounded-control', className);
  if (app.iconUrl) return <img src={app.iconUrl} alt="" className={look} />;
  return (
    <span
      aria-hidden
      className={cx(
        'grid place-items-center text-caption font-semibold',
        isOwner ? 'bg-primary text-on-primary' : 'bg-muted text-muted',
        look,
      )}
    >
      {app.name.charAt(0).toUpperCase()}
    </span>
  );
}

export const YouBadge = () => (
  <Badge size="sm" variant="outline">
    You
  </Badge>
);

export const wholePct = (value: number | null): string => formatPercent(value && value / 100, 0);
