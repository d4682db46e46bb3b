import { TriangleAlert } from 'lucide-react';
import type { SyncRun } from '#bridge/sync.ts';
import { parseNumber } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { capabilityLabel } from '#common/providers.ts';
import { latestSyncRuns, useSyncRuns } from '#renderer/data/sync-activity.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { PageMeta } from '#renderer/ui/layout/page.tsx';

const LONGEST_RESULT = 100;
const LONGEST_MESSAGE = 80;

/** What a sync brought, in one line: its own words when they are short, else the number of rows. */
export function formatSyncRunSummary({ message, rowsImported }: SyncRun): string {
  const result = message ? parseRecord(message) : null;
  if (typeof result?.message === 'string' && result.message.length <= LONGEST_RESULT) {
    return result.message;
  }
  const rows = parseNumber(result?.rows);
  if (rows !== null) return `${formatNumber(rows)} rows imported`;
  if (message && !message.startsWith('{') && message.length <= LONGEST_MESSAGE) return message;
  return `${formatNumber(rowsImported)} rows`;
}

/** Some syncs only say that they are done, and call themselves by their ids. */
const saysNothing = ({ message, provider, capability }: SyncRun) =>
  message?.startsWith(`${provider}:${capability} `);

const describeRun = (run: SyncRun): string =>
  formatSyncRunSummary(saysNothing(run) ? { ...run, message: null } : run);

/** When a provider's figures were last brought, and what that sync says of itself. */
export function useLastSync(provider: string): { time: string; told: string } | null {
  const run = useSyncRuns().find((one) => one.provider === provider && one.status === 'success');
  return run ? { time: run.finishedAt ?? run.startedAt, told: describeRun(run) } : null;
}

type SyncFailuresProps = {
  provider: string;
  /** Opens the form for the provider's keys, where what is entered there may be wrong. */
  onConnect?: (provider: string) => void;
};

/** What the figures of a provider lack. */
export function SyncFailures({ provider, onConnect }: SyncFailuresProps) {
  const runs = latestSyncRuns(provider, useSyncRuns());
  const lines = runs.flatMap(missingOrFailed);
  if (lines.length === 0) return null;
  return (
    <PageMeta className="flex items-start gap-1.5 text-warning">
      <TriangleAlert aria-hidden className="mt-0.5 size-3.5 shrink-0" />
      <span className="line-clamp-3 min-w-0" title={lines.join('\n')}>
        {lines.join(' ')}
      </span>
      {onConnect && runs.some(isRefused) && (
        <Button variant="outline" size="xs" onClick={() => onConnect(provider)}>
          Check the connection
        </Button>
      )}
    </PageMeta>
  );
}

const REFUSALS: readonly unknown[] = ['auth', 'forbidden', 'rejected'];

const isRefused = ({ status, failures }: SyncRun) =>
  status === 'error' && failures.some(({ kind }) => REFUSALS.includes(kind));

const missingIn = ({ status, failures }: SyncRun): string[] =>
  status === 'success' ? failures.map(({ message }) => message) : [];

const missingOrFailed = (run: SyncRun): string[] =>
  run.status === 'error'
    ? [`${capabilityLabel(run.capability)} could not be synced: ${run.message}`]
    : missingIn(run);
