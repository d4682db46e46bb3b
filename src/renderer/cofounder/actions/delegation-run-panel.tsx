/** How far a coding agent is with its task, and what it delivered. */

import {
  Ban,
  CircleCheck,
  CircleHelp,
  CircleX,
  Clock,
  LoaderCircle,
  type LucideIcon,
  RotateCw,
} from 'lucide-react';
import { useState } from 'react';
import type { CofounderAction } from '#common/api/actions.ts';
import type { DelegationRunState } from '#common/delegation-runs.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge, type BadgeVariant } from '#renderer/ui/states.tsx';
import { useRefreshDelegationRun } from '../data/actions.ts';

type RunMeta = { label: string; variant: BadgeVariant; icon: LucideIcon; spin?: true };

const RUN_META: Readonly<Record<DelegationRunState, RunMeta>> = {
  queued: { label: 'Queued', variant: 'muted', icon: Clock },
  running: { label: 'Running', variant: 'info', icon: LoaderCircle, spin: true },
  completed: { label: 'Completed', variant: 'success', icon: CircleCheck },
  failed: { label: 'Failed', variant: 'destructive', icon: CircleX },
  cancelled: { label: 'Cancelled', variant: 'muted', icon: Ban },
  unknown: { label: 'Unknown', variant: 'muted', icon: CircleHelp },
};

/** A run of which nothing was heard yet waits for its agent. */
function normalizeRunState(status: string | null): DelegationRunState {
  if (!status) return 'queued';
  return Object.hasOwn(RUN_META, status) ? (status as DelegationRunState) : 'unknown';
}

function DelegationRunBadge({ status }: { status: string | null }) {
  const { label, variant, icon: Icon, spin } = RUN_META[normalizeRunState(status)];
  return (
    <Badge size="sm" variant={variant} className="font-mono uppercase">
      {spin ? <Spinner /> : <Icon aria-hidden />}
      {label}
    </Badge>
  );
}

type Run = Pick<
  CofounderAction,
  'id' | 'payload' | 'run_status' | 'run_output' | 'external_id' | 'run_status_checked_at'
>;

type DelegationRunPanelProps = { action: Run; variant?: 'card' | 'sheet' };

export function DelegationRunPanel({ action, variant = 'card' }: DelegationRunPanelProps) {
  const isSheet = variant === 'sheet';
  const [isExpanded, setIsExpanded] = useState(isSheet);
  const { mutate: refresh, isPending, error } = useRefreshDelegationRun();
  const { id, payload, run_status, external_id, run_status_checked_at } = action;
  const provider = trimmedText(fieldsOf(payload).provider) ?? 'coding agent';
  const state = normalizeRunState(run_status);
  const output = trimmedText(action.run_output);
  return (
    <Panel
      tone={state === 'failed' ? 'destructive' : 'muted'}
      padding={isSheet ? 'sm' : 'none'}
      className={cx('grid min-w-0 gap-2', isSheet ? 'text-body' : 'p-2 text-label')}
    >
      <div className="flex flex-wrap items-center justify-between gap-x-1 gap-y-2">
        <span className="flex flex-wrap items-center gap-1.5">
          <span className="font-mono text-caption text-muted uppercase">{provider} run</span>
          <DelegationRunBadge status={run_status} />
        </span>
        <Button
          variant="outline"
          size="xs"
          isBusy={isPending}
          onClick={() => refresh({ actionId: id })}
        >
          <RotateCw aria-hidden />
          {isPending ? 'Checking…' : 'Refresh'}
        </Button>
      </div>
      <Failure error={error} />
      {!output && (state === 'failed' || state === 'cancelled') && (
        <p>
          The {provider} reported this run as{' '}
          <em className="text-destructive not-italic">{RUN_META[state].label.toLowerCase()}</em> and
          returned no output. The detailed logs live on your agent host — check the run there to see
          why it failed.
        </p>
      )}
      {output && (
        <div className="grid justify-items-start gap-1">
          <pre
            className={cx(
              'w-full font-mono text-caption whitespace-pre-wrap wrap-anywhere',
              !isExpanded && 'line-clamp-4',
            )}
          >
            {output}
          </pre>
          {!isSheet && (
            <button
              type="button"
              onClick={() => setIsExpanded(!isExpanded)}
              className="text-info hover:underline"
            >
              {isExpanded ? 'Show less' : 'Show more'}
            </button>
          )}
        </div>
      )}
      <p className="grid text-caption text-muted">
        {external_id && (
          <span title="Run id on the agent host" className="truncate font-mono">
            {external_id}
          </span>
        )}
        {run_status_checked_at && <span>Checked {formatRelativeTime(run_status_checked_at)}</span>}
      </p>
    </Panel>
  );
}
