import { useEffect, useState } from 'react';
import type { NodeResultStatus, PublicNodeResult } from '#common/ugc.ts';
import { Badge, type BadgeVariant } from '#renderer/ui/states.tsx';

export const isBusy = (result: PublicNodeResult | undefined): boolean =>
  result?.status === 'queued' || result?.status === 'running';

const SECOND_MS = 1000;

/** Whole seconds since then, counted on while it is active. */
function useElapsed(time: string | undefined, active: boolean): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!active) return undefined;
    const ticking = setInterval(() => setNow(Date.now()), SECOND_MS);
    return () => clearInterval(ticking);
  }, [active]);
  const since = Date.parse(time ?? '');
  return Number.isNaN(since) ? 0 : Math.max(0, Math.floor((now - since) / SECOND_MS));
}

/** "0:42". */
const formatElapsed = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;

const BADGES: Readonly<Record<NodeResultStatus, { text: string; variant: BadgeVariant }>> = {
  queued: { text: 'Queued', variant: 'info' },
  running: { text: 'Generating', variant: 'info' },
  failed: { text: 'Failed', variant: 'destructive' },
  skipped: { text: 'Skipped', variant: 'muted' },
  completed: { text: 'Done', variant: 'success' },
};

export function StatusBadge({ result }: { result: PublicNodeResult | undefined }) {
  const isRunning = result?.status === 'running';
  const elapsed = useElapsed(result?.updatedAt, isRunning);
  if (!result) return null;
  const { text, variant } = BADGES[result.status];
  return (
    <Badge variant={variant} size="sm" className="tabular-nums">
      {text}
      {isRunning && ` ${formatElapsed(elapsed)}`}
    </Badge>
  );
}
