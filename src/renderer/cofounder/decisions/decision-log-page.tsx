/** Every proposal for an app with what was decided, what was done and what happened next. */

import { RotateCw, TrendingUp } from 'lucide-react';
import { useState } from 'react';
import { actionTypeName, isDraftReference } from '#common/action-types.ts';
import type { DecisionLogEntry } from '#common/api/decisions.ts';
import { capitalized } from '#common/capitalized.ts';
import { OUTCOME_UNKNOWN } from '#common/service-error.ts';
import { RangePills } from '#renderer/app-stores/date-ranges.tsx';
import { AddAppButton } from '#renderer/data/add-app-button.tsx';
import { AppPicker } from '#renderer/data/app-labels.tsx';
import { useSession } from '#renderer/data/session.ts';
import { useProductApps } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDate, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { ActionStatusBadge } from '../actions/review-controls.tsx';
import { useChosenApp } from '../chosen-app.ts';
import { CofounderErrorMessage } from '../cofounder-error.tsx';
import { useReviewAction } from '../data/actions.ts';
import { useDecisionLog } from '../data/decisions.ts';
import { CofounderLink, cofounderPath, useCofounderBreadcrumb } from '../navigation.tsx';
import { AutopilotScorecard } from './autopilot-scorecard.tsx';

/** Most outcomes are known only after weeks. */
const LOOKBACK_DAYS = 90;
const MAX_SCORECARD_DAYS = 180;

export function DecisionsPage() {
  useCofounderBreadcrumb([{ label: 'Decisions' }]);
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? [];
  const [appId, setAppId] = useChosenApp(apps);
  const [lookback, setLookback] = useState(LOOKBACK_DAYS);
  const log = useDecisionLog(appId, lookback);
  usePageHeaderExtension({
    extraActions: (
      <>
        <AppPicker apps={apps} value={appId} onChange={setAppId} />
        <RangePills value={lookback} onChange={setLookback} />
      </>
    ),
  });
  return (
    <DashboardPageContent maxWidth="5xl" className="gap-6">
      <p className="text-muted">
        Every action the agent proposed — what you decided, and (when measurable) what happened
        next.{' '}
        <span className="text-faint">
          <b className="font-medium text-foreground">Pending</b> = needs your call ·{' '}
          <b className="font-medium text-info">Approved</b> = you said yes, provider not done ·{' '}
          <b className="font-medium text-success">Applied</b> = shipped to GitHub / Linear / etc.
        </span>
      </p>
      {appId === null ? (
        <EmptyState
          tone="plain"
          title="Pick an app"
          description="Decision log is per-app."
          action={<AddAppButton />}
        />
      ) : (
        <>
          <AutopilotScorecard appId={appId} days={Math.min(lookback, MAX_SCORECARD_DAYS)} />
          <QueryView
            query={log}
            loading={<Placeholders />}
            failure="Couldn't load the decision log"
            isEmpty={(decisions) => decisions.length === 0}
            empty={
              <EmptyState
                tone="plain"
                title="No decisions logged yet"
                description="Once the agent proposes actions (or you approve them), they'll show up here with measured outcomes."
              />
            }
          >
            {(decisions) => (
              <>
                <ol aria-label="Decisions" className="ml-1 border-l border-border">
                  {decisions.map((decision) => (
                    <Decision key={decision.actionId} decision={decision} />
                  ))}
                </ol>
                {log.hasNextPage && (
                  <Button
                    variant="ghost"
                    size="sm"
                    isBusy={log.isFetchingNextPage}
                    onClick={() => void log.fetchNextPage()}
                    className="self-start"
                  >
                    Older decisions
                  </Button>
                )}
              </>
            )}
          </QueryView>
        </>
      )}
    </DashboardPageContent>
  );
}

const Placeholders = () => (
  <div className="grid gap-4">
    <Skeleton className="h-20" />
    <Skeleton className="h-20" />
    <Skeleton className="h-20" />
  </div>
);

const WAITING = 'Waiting for your approve / decline in Actions.';
const FAILED = 'You approved this, but the provider call failed. Open Actions and hit Retry.';
const RUNNING = 'You approved this — provider has not finished yet (or is queued).';

function statusHelper({ status, lastError }: DecisionLogEntry): string | null {
  if (status === 'proposed') return WAITING;
  if (status !== 'approved') return null;
  if (!lastError) return RUNNING;
  // That error says itself what to do first.
  return lastError.startsWith(OUTCOME_UNKNOWN) ? null : FAILED;
}

function Decision({ decision }: { decision: DecisionLogEntry }) {
  const { status, lastError, appliedAt, externalId, reviewedAt } = decision;
  const helper = statusHelper(decision);
  const isDraft = isDraftReference(externalId);
  return (
    <li className="relative grid gap-1 pb-6 pl-6 last:pb-0">
      <span
        aria-hidden
        className="absolute top-1 -left-1 size-2 rounded-full bg-strong outline-4 outline-window"
      />
      <p className="flex flex-wrap items-center gap-2 text-caption text-faint">
        <span>{capitalized(actionTypeName(decision.actionType))}</span>
        <ActionStatusBadge status={status} externalId={externalId} />
        <time dateTime={decision.proposedAt} title={formatDate(decision.proposedAt)}>
          {formatRelativeTime(decision.proposedAt)}
        </time>
      </p>
      <h3 className="font-medium wrap-anywhere">{decision.title}</h3>
      {helper && <p className="text-label text-muted">{helper}</p>}
      {status === 'approved' && lastError && (
        <FailedExecution actionId={decision.actionId} error={lastError} />
      )}
      {decision.outcomeSummary && <p className="text-muted">{decision.outcomeSummary}</p>}
      {decision.measuredOutcome && (
        <p className="flex items-center gap-1.5 text-label text-success">
          <TrendingUp aria-hidden className="size-3.5 shrink-0" />
          {decision.measuredOutcome}
        </p>
      )}
      {appliedAt ? (
        <p className="text-label text-muted">
          {isDraft ? 'Saved as a draft' : 'Applied'} {formatDate(appliedAt)}
          {externalId && !isDraft && ` · ref ${externalId}`}
        </p>
      ) : (
        reviewedAt &&
        status !== 'proposed' && (
          <p className="text-label text-muted">Reviewed {formatDate(reviewedAt)}</p>
        )
      )}
    </li>
  );
}

function FailedExecution({ actionId, error }: { actionId: string; error: string }) {
  const { mutate, isPending, error: refusal } = useReviewAction();
  return (
    <>
      <CofounderErrorMessage error={refusal?.message ?? error} />
      <div className="mt-1 flex gap-2">
        <Button
          variant="outline"
          size="sm"
          isBusy={isPending}
          onClick={() => mutate({ actionId, decision: 'approved' })}
        >
          <RotateCw aria-hidden />
          Retry execution
        </Button>
        <Button asChild variant="ghost" size="sm">
          <CofounderLink href={cofounderPath({ section: 'actions' })}>
            Open in Actions
          </CofounderLink>
        </Button>
      </div>
    </>
  );
}
