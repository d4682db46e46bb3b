/** A post in the calendar: its picture, or its words beside a bar in the platform's colour. */

import { cx } from '#renderer/ui/cx.ts';
import { formatHour, formatTime } from '#renderer/ui/formatters.ts';
import { SocialPlatformIcon } from '../api/platforms.tsx';
import { Picture } from '../picture.tsx';
import { appOf, type SocialCalendarFeature, toneFor } from './features.ts';
import { getSocialPostCover } from './post-look.ts';

type CalendarEventChipProps = {
  feature: SocialCalendarFeature;
  onClick: () => void;
  /** One line, or a small square. */
  compact?: boolean;
  /** Takes all of its box. */
  fill?: boolean;
};

export function CalendarEventChip({
  feature,
  onClick,
  compact = false,
  fill = false,
}: CalendarEventChipProps) {
  const cover = getSocialPostCover(feature.post);
  const app = appOf(feature);
  const appIcon = app?.iconUrl && (
    <img src={app.iconUrl} alt="" className="size-3.5 rounded-[3px]" />
  );
  if (cover) {
    return (
      <button
        type="button"
        title={feature.name}
        aria-label={feature.name}
        onClick={onClick}
        className={cx(
          'relative block overflow-hidden rounded-control border border-border bg-muted',
          fill ? 'size-full' : 'aspect-square w-full',
          feature.isFailed && 'border-destructive',
        )}
      >
        <Picture {...cover} className="size-full" />
        {appIcon && <span className="absolute top-1 left-1">{appIcon}</span>}
        <PlatformBadge platform={feature.platform} className="right-1 bottom-1" />
      </button>
    );
  }
  return (
    <button
      type="button"
      title={feature.name}
      onClick={onClick}
      style={{ borderLeftColor: toneFor(feature) }}
      className={cx(
        'flex w-full min-w-0 gap-1 overflow-hidden rounded-control border-l-3 px-1 text-left text-caption',
        fill ? 'h-full py-0.5' : 'py-1',
        feature.isFailed ? 'bg-destructive/12' : 'bg-muted/85',
      )}
    >
      {appIcon}
      {feature.platform && (
        <SocialPlatformIcon platform={feature.platform} className="mt-px size-3" />
      )}
      {compact ? (
        <span className="truncate">{feature.name}</span>
      ) : (
        <span className="min-w-0">
          <span className="block truncate text-muted tabular-nums">
            {(feature.date.getMinutes() === 0 ? formatHour : formatTime)(feature.date)}
          </span>
          <span className="line-clamp-2 break-words">{feature.name}</span>
        </span>
      )}
    </button>
  );
}

export function PlatformBadge({
  platform,
  className,
}: {
  platform: string | null;
  className?: string;
}) {
  if (!platform) return null;
  return (
    <span
      className={cx('absolute grid size-4.5 place-items-center rounded-full bg-window', className)}
    >
      <SocialPlatformIcon platform={platform} className="size-2.5" />
    </span>
  );
}
