/** How a keyword's store, app and rank look wherever they stand. */

import { useState } from 'react';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { AppStore, GooglePlay } from '#renderer/ui/brand-marks.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Delta } from '#renderer/ui/states.tsx';

export function StoreLabel({ platform }: { platform: StorePlatform }) {
  const Mark = platform === 'google' ? GooglePlay : AppStore;
  return (
    <span className="flex items-center gap-1.5 text-label whitespace-nowrap text-muted">
      <Mark className="size-3.5 shrink-0" />
      {platformLabel(platform)}
    </span>
  );
}

/** A muted square where there is none. */
export function AppPicture({ src, className }: { src: string | null; className: string }) {
  const [failed, setFailed] = useState<string | null>(null);
  const look = cx('shrink-0 rounded-[4px] bg-muted', className);
  if (!src || src === failed) return <span aria-hidden className={look} />;
  return (
    <img
      src={src}
      alt=""
      loading="lazy"
      referrerPolicy="no-referrer"
      onError={() => setFailed(src)}
      className={look}
    />
  );
}

function toneOf(rank: number): string {
  if (rank <= 3) return 'bg-warning/10 text-warning';
  return rank <= 10 ? 'bg-success/10 text-success' : 'bg-muted text-muted';
}

export function RankSquare({ rank }: { rank: number }) {
  return (
    <span
      className={cx(
        'inline-grid h-6 min-w-6 place-items-center rounded-control px-1 font-medium tabular-nums',
        toneOf(rank),
      )}
    >
      {rank}
    </span>
  );
}

type RankDeltaProps = { current: number | null; previous: number | null };

/** Up is better: from 12 to 9 is a rise of 3. */
export function RankDelta({ current, previous }: RankDeltaProps) {
  if (current === null || previous === null) return null;
  if (current === previous) return <span className="text-muted">—</span>;
  return <Delta value={previous - current} unit="" />;
}
