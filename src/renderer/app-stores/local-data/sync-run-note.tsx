import { TriangleAlert } from 'lucide-react';
import type { SyncRun } from '#bridge/sync.ts';
import { parseNumber } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import { capabilityLabel } from '#common/providers.ts';
import { latestSyncRuns, useSyncRuns } from '#renderer/data/sync-activity.ts';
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

/** What the figures of a provider lack. */
export function SyncFailures({ provider }: { provider: string }) {
  const runs = latestSyncRuns(provider, useSyncRuns());
  return <WhatIsMissing lines={runs.flatMap(missingOrFailed)} />;
}

const missingIn = ({ status, failures }: SyncRun): string[] =>
  status === 'success' ? failures.map(({ message }) => message) : [];

const missingOrFailed = (run: SyncRun): string[] =>
  run.status === 'error'
    ? [`${capabilityLabel(run.capability)} could not be synced: ${run.message}`]
    : missingIn(run);

function WhatIsMissing({ lines }: { lines: readonly string[] }) {
  if (lines.length === 0) return null;
  return (
    <PageMeta className="flex items-center gap-1.5 text-warning">
      <TriangleAlert aria-hidden className="size-3.5 shrink-0" />
      <span className="truncate" title={lines.join('\n')}>
        {lines.join(' ')}
      </span>
    </PageMeta>
  );
}
