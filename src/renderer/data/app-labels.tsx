/** How the co-founder's pages show an app, and how far something has come. */

import { useLayoutEffect, useRef, useState } from 'react';
import { parseStorePlatform } from '#common/store-platform.ts';
import { cx } from '#renderer/ui/cx.ts';
import { Picker, type PickerChoice, PickerField } from '#renderer/ui/overlays/picker.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { appTitle, getUserAppLabel, type UserApp } from './user-apps.ts';

type PlatformBadgeProps = { platform: string | null | undefined; className?: string };

export function PlatformBadge({ platform, className }: PlatformBadgeProps) {
  const isGoogle = parseStorePlatform(platform) === 'google';
  return (
    <Badge size="sm" variant={isGoogle ? 'success' : 'info'} className={cx('shrink-0', className)}>
      {isGoogle ? 'Android' : 'iOS'}
    </Badge>
  );
}

type PictureProps = { app: UserApp | undefined; label?: string; className: string };

/** The app's icon, or the empty place of one. */
function Picture({ app, label = '', className }: PictureProps) {
  const look = cx('shrink-0 rounded-[4px]', className);
  if (!app?.app_icon_url) return <span title={label} className={cx('bg-muted', look)} />;
  return <img src={app.app_icon_url} alt={label} title={label} className={look} />;
}

/** In lists to choose from. */
export function AppOptionLabel({ app, truncate = true }: { app: UserApp; truncate?: boolean }) {
  return (
    <span className="flex min-w-0 items-center gap-2">
      <Picture app={app} className="size-4" />
      <span className={truncate ? 'truncate' : 'whitespace-nowrap'}>{appTitle(app)}</span>
      <PlatformBadge platform={app.platform} />
    </span>
  );
}

type AppOfRecord = {
  /** Records name apps that the owner may have removed. */
  app: UserApp | undefined;
  appId: string;
};

const titleOf = ({ app, appId }: AppOfRecord) => (app ? appTitle(app) : `App ${appId}`);

export function AppIcon({ size = 'md', ...record }: AppOfRecord & { size?: 'sm' | 'md' }) {
  return (
    <Picture
      app={record.app}
      label={titleOf(record)}
      className={size === 'sm' ? 'size-5' : 'size-6'}
    />
  );
}

/** Within a line of text. */
export function AppInline({ compact = false, ...record }: AppOfRecord & { compact?: boolean }) {
  const title = titleOf(record);
  return (
    <span className="inline-flex min-w-0 items-center gap-1.5">
      <Picture app={record.app} className={compact ? 'size-3.5' : 'size-4'} />
      <span title={title} className={cx('truncate text-muted', compact && 'text-label')}>
        {title}
      </span>
      {record.app && <PlatformBadge platform={record.app.platform} />}
    </span>
  );
}

type AppPickerProps = {
  /** One a product. */
  apps: readonly UserApp[];
  /** An `app_id` as text. */
  value: string | null;
  onChange: (appId: string) => void;
};

export function AppPicker({ apps, value, onChange }: AppPickerProps) {
  const selected = apps.find((app) => String(app.app_id) === value);
  if (apps.length === 0) return null;
  return (
    <Picker name="App" choices={apps.map(appChoice)} value={value} onChoose={onChange} align="end">
      <PickerField size="sm" aria-label="App" placeholder="Select an app" className="max-w-60">
        {selected && <PickedApp app={selected} />}
      </PickerField>
    </Picker>
  );
}

/** Its value is the `app_id`. */
export const appChoice = (app: UserApp): PickerChoice => ({
  value: String(app.app_id),
  label: getUserAppLabel(app),
  icon: app.app_icon_url,
});

/** A chosen app in the face of its select. */
export function PickedApp({ app }: { app: UserApp }) {
  return (
    <>
      {app.app_icon_url && <Picture app={app} className="size-4" />}
      <span className="truncate">{getUserAppLabel(app)}</span>
    </>
  );
}

const BAR_WIDTH = 4;
const GAP = 1;
const FALLBACK_SEGMENTS = 48;

/** How many bars the track has room for, and how many are filled: at least one above zero. */
export function progressSegments(value: number, trackWidth: number | null) {
  const count = trackWidth
    ? Math.max(1, Math.floor((trackWidth + GAP) / (BAR_WIDTH + GAP)))
    : FALLBACK_SEGMENTS;
  const percentage = Math.min(Math.max(value, 0), 100);
  const filled = percentage > 0 ? Math.max(1, Math.round((percentage / 100) * count)) : 0;
  return { count, filled, percentage };
}

type SegmentedProgressProps = {
  /** In per cent. */
  value: number;
  destructive?: boolean;
  'aria-label'?: string;
};

export function SegmentedProgress({ value, destructive = false, ...rest }: SegmentedProgressProps) {
  const track = useRef<HTMLDivElement>(null);
  const [width, setWidth] = useState<number | null>(null);
  useLayoutEffect(() => {
    const element = track.current;
    if (!element) return undefined;
    const measure = () => setWidth(element.clientWidth);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);

  const { count, filled, percentage } = progressSegments(value, width);
  const fill = destructive ? 'bg-destructive' : 'bg-foreground';
  return (
    <div
      ref={track}
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(percentage)}
      className="flex h-2.5 w-full gap-px overflow-hidden"
      {...rest}
    >
      {Array.from({ length: count }, (_, index) => (
        <span
          // biome-ignore lint/suspicious/noArrayIndexKey: the bars differ in their place alone
          key={index}
          className={cx(
            'w-1 shrink-0 rounded-full transition-colors duration-300',
            index < filled ? fill : 'bg-muted',
          )}
        />
      ))}
    </div>
  );
}
