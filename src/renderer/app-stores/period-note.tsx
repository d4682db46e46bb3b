import { TriangleAlert } from 'lucide-react';
import type { DayWindow } from '#common/days.ts';
import { type MissingDays, missingDaysInWords } from '#common/missing-days.ts';
import { coverageInWords, type Figure } from '#common/periods.ts';
import {
  isProviderSyncRunning,
  latestSyncRuns,
  useSyncRuns,
} from '#renderer/data/sync-activity.ts';
import { formatDate, formatPeriod, formatTime } from '#renderer/ui/formatters.ts';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { SyncProgress } from './local-data/sync-progress.tsx';
import { useLastSync } from './local-data/sync-run-note.tsx';

/** Today's time, else the day. */
function moment(time: string): string {
  const isToday = new Date(time).toDateString() === new Date().toDateString();
  return isToday ? formatTime(time) : formatDate(time);
}

type Told = DayWindow & Partial<Pick<Figure, 'days' | 'asked'>>;

type PeriodNoteProps = {
  /** Whose figures they are. */
  provider: string;
  /** The days of the first figures, and those of others that have days of their own. */
  periods: readonly { of?: string; days: Told | null }[];
  missing: readonly MissingDays[];
};

function periodInWords({ from, to, days = 0, asked = 0 }: Told): string {
  const coverage = coverageInWords({ days, asked });
  return formatPeriod(from, to) + (coverage ? ` (${coverage})` : '');
}

/** Which days the figures tell of, which may be fewer than were asked for, and which they lack. */
export function PeriodNote({ provider, periods, missing }: PeriodNoteProps) {
  const synced = useLastSync(provider);
  const runs = useSyncRuns();
  const isSyncing = isProviderSyncRunning(provider, runs);
  const hasFailed = latestSyncRuns(provider, runs).some(({ status }) => status === 'error');
  const told = periods.flatMap(({ of, days }) =>
    days ? [{ of, period: periodInWords(days) }] : [],
  );
  const [first, ...others] = told;
  if (!first) return null;
  const own = others.filter(({ period }) => period !== first.period);
  return (
    <div className="grid gap-1">
      <p className="text-caption text-muted tabular-nums">
        {[first.period, ...own.map(({ of, period }) => `${of} ${period}`)].join(' · ')}
        {(isSyncing || synced) && ' · '}
        {isSyncing ? (
          <SyncProgress provider={provider} />
        ) : (
          synced && <span title={synced.told}>synced {moment(synced.time)}</span>
        )}
      </p>
      <MissingDaysNote missing={missing} advice={hasFailed ? '' : ': sync again'} />
    </div>
  );
}

type MissingDaysNoteProps = Pick<PeriodNoteProps, 'missing'> & {
  /** None where the sync itself has failed: its reason says what to do. */
  advice: string;
};

/** Nothing when all days are there. */
function MissingDaysNote({ missing, advice }: MissingDaysNoteProps) {
  if (missing.length === 0) return null;
  return (
    <PageMeta className="flex items-start gap-1.5 text-warning">
      <TriangleAlert aria-hidden className="mt-0.5 size-3.5 shrink-0" />
      {missingDaysInWords(missing)}. Totals are without them{advice}.
    </PageMeta>
  );
}
