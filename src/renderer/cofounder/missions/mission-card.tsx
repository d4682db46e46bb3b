/** One mission: what it is to do, how far it is, and what the owner can decide about it. */

import { asArray, trimmedText } from '#common/loose-values.ts';
import type { Mission, MissionStatus, MissionStep } from '#common/missions.ts';
import { Card } from '#renderer/ui/card-primitives.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Badge, Status, type StatusTone } from '#renderer/ui/states.tsx';
import { findAgent } from '../agents/agent-catalog.tsx';

const TONES: Readonly<Record<MissionStatus, StatusTone>> = {
  proposed: 'warning',
  approved: 'info',
  running: 'info',
  completed: 'success',
  failed: 'destructive',
  cancelled: 'muted',
};

type MissionCardProps = {
  mission: Mission;
  /** Of its app, where several are shown. */
  appName?: string;
  busy: 'approve' | 'cancel' | null;
  onApprove: () => void;
  onCancel: () => void;
};

export function MissionCard({ mission, appName, busy, onApprove, onCancel }: MissionCardProps) {
  const { status, kind, agentId, source, createdAt, params } = mission;
  const locales = asArray(params.targetLocales).map(String);
  const rationale = trimmedText(params.rationale);
  return (
    <Card className="grid gap-3 p-4">
      <header className="flex flex-wrap items-center gap-x-3 gap-y-1 text-label text-muted">
        <Status tone={TONES[status]}>
          <span className="first-letter:uppercase">{status}</span>
        </Status>
        {appName && <span>{appName}</span>}
        <span>{kind.replace('asc_', 'App Store ').replaceAll('_', ' ')}</span>
        <span>{findAgent(agentId)?.title ?? `${agentId} agent`}</span>
        {source === 'specialist' && <span>proposed by agent</span>}
        <time dateTime={createdAt} title={formatDate(createdAt)} className="text-faint">
          {formatRelativeTime(createdAt)}
        </time>
      </header>
      <div className="grid gap-1">
        <h2 className="font-semibold wrap-anywhere">{mission.title}</h2>
        <p className="max-w-prose text-muted wrap-anywhere">{mission.objective}</p>
      </div>
      {locales.length > 0 && (
        <ul aria-label="Target locales" className="flex flex-wrap gap-1.5">
          {locales.map((locale) => (
            <li key={locale}>
              <Badge variant="outline">{locale}</Badge>
            </li>
          ))}
        </ul>
      )}
      {rationale && (
        <p className="max-w-prose border-l-2 border-border pl-3 text-muted">{rationale}</p>
      )}
      {mission.steps.length > 0 && (
        <ol className="grid gap-1.5">
          {mission.steps.map((step) => (
            <StepLine key={step.id} step={step} />
          ))}
        </ol>
      )}
      {mission.resultSummary && (
        <p className="max-w-prose wrap-anywhere">{mission.resultSummary}</p>
      )}
      <Failure error={status === 'failed' && mission.lastError} />
      <Controls status={status} busy={busy} onApprove={onApprove} onCancel={onCancel} />
    </Card>
  );
}

const DOTS: Readonly<Record<MissionStep['status'], string>> = {
  pending: 'bg-faint/50',
  running: 'bg-info animate-pulse',
  completed: 'bg-success',
  failed: 'bg-destructive',
};

const LABELS: Partial<Record<MissionStep['status'], string>> = {
  completed: 'text-muted',
  failed: 'text-destructive',
};

function StepLine({ step: { label, status, error } }: { step: MissionStep }) {
  return (
    <li className="flex min-w-0 items-center gap-2">
      <span
        role="img"
        aria-label={status}
        className={cx('size-2 shrink-0 rounded-full', DOTS[status])}
      />
      <span className={cx('shrink-0', LABELS[status])}>{label}</span>
      {error && (
        <span title={error} className="truncate text-label text-destructive">
          — {error}
        </span>
      )}
    </li>
  );
}

function Controls({
  status,
  busy,
  onApprove,
  onCancel,
}: Pick<MissionCardProps, 'busy' | 'onApprove' | 'onCancel'> & { status: MissionStatus }) {
  const disabled = busy !== null;
  const cancel = (
    <Button variant="ghost" size="sm" disabled={disabled} onClick={onCancel}>
      Cancel
    </Button>
  );
  if (status === 'approved' || status === 'running') return <footer>{cancel}</footer>;
  if (status === 'failed') {
    return (
      <footer>
        <Button
          variant="outline"
          size="sm"
          disabled={disabled}
          isBusy={busy === 'approve'}
          onClick={onApprove}
        >
          {busy === 'approve' ? 'Retrying…' : 'Retry'}
        </Button>
      </footer>
    );
  }
  if (status !== 'proposed') return null;
  return (
    <footer className="flex flex-wrap items-center gap-2">
      <Button
        variant="soft"
        size="sm"
        disabled={disabled}
        isBusy={busy === 'approve'}
        onClick={onApprove}
      >
        {busy === 'approve' ? 'Approving…' : 'Approve & run'}
      </Button>
      {cancel}
      <span className="text-label text-muted">
        One approval covers the full pipeline, including App Store Connect publish.
      </span>
    </footer>
  );
}
