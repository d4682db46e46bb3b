/** Scores from 0 to 100, which say more side by side than alone. */

import type { ReactNode } from 'react';
import { cx } from '#renderer/ui/cx.ts';

type ScoreTone = 'blue' | 'green' | 'amber';

const FILL: Record<ScoreTone, string> = {
  blue: 'bg-info',
  green: 'bg-success',
  amber: 'bg-warning',
};

const HARD = 70;

export const difficultyTone = (difficulty: number | null): ScoreTone =>
  (difficulty ?? 0) >= HARD ? 'amber' : 'green';

export const POPULARITY = {
  title: 'Est. popularity',
  hint: "No store tells how often a term is searched for. This is estimated from the store's search suggestions, and from how many people have rated the apps that rank.",
};

type ScoreBarProps = { value: unknown; tone?: ScoreTone; className?: string };

/** What is no number counts as 0. */
export function ScoreBar({ value, tone = 'blue', className = 'w-12' }: ScoreBarProps) {
  const score = Math.min(Math.max(Number(value) || 0, 0), 100);
  return (
    <span className="inline-flex items-center gap-2">
      <span aria-hidden className={cx('ui-progress', className)}>
        <span className={FILL[tone]} style={{ width: `${score}%` }} />
      </span>
      <span className="w-6 text-right tabular-nums">{Math.round(score)}</span>
    </span>
  );
}

/** With its name before it; "—" for what nobody knows. */
export function ScoreRow({
  label,
  value,
  tone,
}: {
  label: ReactNode;
  value: number | null;
  tone: ScoreTone;
}) {
  return (
    <div className="flex items-center gap-3 text-label">
      <span className="w-24 shrink-0 text-muted">{label}</span>
      {value === null ? '—' : <ScoreBar value={value} tone={tone} className="w-40" />}
    </div>
  );
}
