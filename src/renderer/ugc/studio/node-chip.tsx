import { cx } from '#renderer/ui/cx.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import type { ChipTone } from './node-specs.ts';

const TONES: Readonly<Record<ChipTone, string>> = {
  muted: 'bg-muted text-muted',
  success: 'bg-success/12 text-success',
  info: 'bg-info/12 text-info',
  highlight: 'bg-highlight/12 text-highlight',
  warning: 'bg-warning/12 text-warning',
};

type NodeChipProps = { tone: ChipTone; icon: Icon; size?: 'sm' | 'default' };

/** The mark of a kind of node, in lists of them. */
export const NodeChip = ({ tone, icon: Mark, size = 'default' }: NodeChipProps) => (
  <span
    aria-hidden
    className={cx(
      'grid shrink-0 place-items-center rounded-control',
      size === 'sm' ? 'size-5' : 'size-8',
      TONES[tone],
    )}
  >
    <Mark className={size === 'sm' ? 'size-3' : 'size-4'} />
  </span>
);
