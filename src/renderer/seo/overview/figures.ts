/** How the SEO screens write figures. */

import type { SeoScanSummary } from '#common/seo.ts';
import { formatRelativeTime, formatUsd } from '#renderer/ui/formatters.ts';
import type { FeedbackTone } from '#renderer/ui/states.tsx';

export const formatPosition = (position: number | null): string =>
  position === null ? '—' : `#${position}`;

export const formatCents = (cents: number): string => formatUsd(cents / 100);

/** Of a check or a report, which may not have been made yet. */
export const formatCheckTime = (time: string | null): string =>
  time ? formatRelativeTime(time) : 'never';

const SKIPPED: Readonly<Record<string, string>> = {
  no_keywords: 'Nothing to scan yet — add keywords to the rank tracker first.',
  disabled: 'Scanning is off for this project — turn it back on in settings.',
  not_found: 'Project not found.',
};

export function describeScanOutcome(
  mode: 'inline' | 'queued',
  summary: SeoScanSummary | undefined,
): string {
  if (mode === 'queued') return 'Scan queued — positions refresh shortly.';
  if (!summary) return 'Scan finished.';
  const skipped = summary.skipped && SKIPPED[summary.skipped];
  if (skipped) return skipped;
  const { checked, improved, declined, failed, notTried, skippedBudget, failure } = summary;
  const others = [
    [improved, 'up'],
    [declined, 'down'],
    [failed, 'failed'],
    [notTried, 'not tried'],
    [skippedBudget, 'over budget'],
  ] as const;
  const parts = others.flatMap(([count, what]) => (count > 0 ? `${count} ${what}` : []));
  const told = `Scan finished — ${[`checked ${checked}`, ...parts].join(', ')}.`;
  return failure ? `${told} ${failure}` : told;
}

/** Good news only when every keyword was checked. */
export function scanTone(summary: SeoScanSummary | undefined): FeedbackTone {
  if (!summary) return 'success';
  const { skipped, checked, skippedBudget } = summary;
  const missed = summary.failed + summary.notTried;
  if (checked === 0 && missed > 0) return 'error';
  return skipped || missed > 0 || skippedBudget > 0 ? 'warning' : 'success';
}
