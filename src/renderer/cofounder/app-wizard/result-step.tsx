/** What was begun for the new app, and what could come next. */

import { FileText, Sparkles } from 'lucide-react';
import type { NextStep, OnboardingResult } from '#common/api/onboarding.ts';
import { counted } from '#common/counted.ts';
import { useAiVisibilityBootstrapPending } from '#renderer/ai-visibility/data/bootstrap-queued.ts';
import { useBootstrapAiVisibility } from '#renderer/ai-visibility/data/changes.ts';
import { useAiVisibilityStatus } from '#renderer/ai-visibility/data/queries.ts';
import { scanCosts } from '#renderer/ai-visibility/scan-costs.ts';
import { useCompetitors, useNewsOfScans } from '#renderer/app-stores/competitors/queries.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button, type ButtonVariant } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Status } from '#renderer/ui/states.tsx';
import { CofounderErrorMessage } from '../cofounder-error.tsx';
import { useNextSteps } from '../data/onboarding.ts';
import { isUnfinished, useRuns, useTriggerRun } from '../data/runs.ts';
import { useCofounderNav } from '../navigation.tsx';
import { ConnectStore } from '../runs/connect-store.tsx';
import { AddModelKey } from '../settings/add-model-key.tsx';
import { StepHeading } from './app-wizard.tsx';
import type { PickedApp } from './use-setup.ts';

type ResultStepProps = {
  app: PickedApp;
  /** Its row in the list. */
  added: UserApp;
  result: OnboardingResult;
  onDone: () => void;
  onAddAnother: () => void;
};

export function ResultStep({
  app: { hit, country },
  added,
  result: { steps },
  onDone,
  onAddAnother,
}: ResultStepProps) {
  const appId = String(added.app_id);
  const { aiVisibility, cofounderRun } = useNextSteps(appId, steps);
  const run = useTriggerRun();
  const setUp = useBootstrapAiVisibility();
  const scan = useFirstScan(appId, country);
  const { data } = useRuns({ appId, limit: 1 });
  // The first briefing may begin by itself.
  const newest = data?.runs[0];
  const isWritten = newest?.status === 'completed';
  const isRunning = newest ? isUnfinished(newest) : run.isSuccess;
  const failure = run.error ? run.error.message || 'Failed to start the briefing.' : newest?.error;
  const isFinding = steps.keywords === 'queued';
  return (
    <>
      <StepHeading title="Your co-founder is set up">
        {hit.title} is now connected. Here's what we kicked off.
      </StepHeading>
      <Panel tone="default" padding="none">
        <ul className="divide-y divide-border">
          <StepLine
            state="done"
            label="Co-founder preferences"
            detail="Enabled with sensible defaults."
          />
          <StepLine
            state={isFinding ? 'started' : 'skipped'}
            label="Keyword discovery"
            detail={
              isFinding ? 'Discovering keywords in the background.' : 'Skipped for this platform.'
            }
          />
          <CompetitorLine added={added} isLooking={steps.competitors === 'queued'} />
        </ul>
      </Panel>
      <FollowUp
        icon={Sparkles}
        title="Enable AI Visibility"
        description={[
          'Track how AI assistants (ChatGPT, Claude, Gemini) recommend your app.',
          aiVisibility.eligible && scanCosts(),
        ]
          .filter(Boolean)
          .join(' ')}
        step={aiVisibility}
        app={added}
        outcome={scan.outcome}
        action={{ label: 'Enable', isPending: setUp.isPending }}
        onStart={() => setUp.mutate({ appId, country, language: 'en' })}
      />
      <Failure error={setUp.error ?? scan.failure} otherwise="Failed to enable AI Visibility." />
      <FollowUp
        icon={FileText}
        title="Run first briefing"
        description="Kick off the first co-founder analysis for a full growth briefing."
        step={cofounderRun}
        app={added}
        outcome={isRunning ? 'Running… (~3 min)' : isWritten ? 'Done' : null}
        action={{ label: 'Run now', isPending: run.isPending, variant: 'default' }}
        onStart={() => run.mutate({ appId, country })}
      />
      {!isRunning && !isWritten && <CofounderErrorMessage error={failure ?? null} />}
      {(isRunning || scan.isRunning) && (
        <p className="text-label text-muted">
          These run in the background and take a few minutes. Results appear on the AI Visibility
          and Co-founder pages once they finish — no need to wait here.
        </p>
      )}
      <footer className="flex gap-2">
        <Button variant={isRunning || isWritten ? 'default' : 'outline'} onClick={onDone}>
          Go to co-founder
        </Button>
        <Button variant="ghost" onClick={onAddAnother}>
          Set up another app
        </Button>
      </footer>
    </>
  );
}

/** Another device, or an earlier set-up, may have begun it. */
function useFirstScan(appId: string, country: string) {
  const { data: status } = useAiVisibilityStatus(appId, country);
  const latest = status?.latestRun;
  const isQueued = useAiVisibilityBootstrapPending(appId, country, (id) =>
    Boolean(latest?.id === id && latest.status !== 'running'),
  );
  const isRunning = isQueued || latest?.status === 'running';
  const { lastScanAt = null, nextScanAt = null, enabled = false } = status?.setup ?? {};
  const next = enabled && nextScanAt ? `, next scan ${formatRelativeTime(nextScanAt)}` : '';
  return {
    isRunning,
    outcome: isRunning ? 'Scanning… (~5 min)' : lastScanAt ? `Already on${next}` : null,
    failure: !isRunning && latest?.status === 'failed' ? latest.degradedReason : null,
  };
}

type FollowUpProps = {
  icon: Icon;
  title: string;
  description: string;
  step: NextStep;
  app: UserApp;
  /** In the button's place, once it was started. */
  outcome: string | null;
  action: { label: string; isPending: boolean; variant?: ButtonVariant };
  onStart: () => void;
};

function FollowUp({ icon: Mark, title, description, step, app, outcome, ...start }: FollowUpProps) {
  const { label, isPending, variant = 'soft' } = start.action;
  return (
    <Panel tone="default" className="flex flex-row items-center gap-4">
      <Mark aria-hidden className="size-4 shrink-0 text-muted" />
      <div className="grid flex-1 gap-0.5">
        <h3 className="font-semibold">{title}</h3>
        <p className="text-label text-muted">{description}</p>
        {!step.eligible && <p className="text-label text-muted">{step.reason}</p>}
      </div>
      {outcome && <Status tone="success">{outcome}</Status>}
      {step.eligible && !outcome && (
        <Button variant={variant} size="sm" isBusy={isPending} onClick={() => start.onStart()}>
          {isPending ? 'Starting…' : label}
        </Button>
      )}
      {!outcome && <MissingPart needs={step.needs} app={app} />}
    </Panel>
  );
}

/** Leads to it; the wizard stays as it is meanwhile. */
function MissingPart({ needs, app }: Pick<NextStep, 'needs'> & { app: UserApp }) {
  const { openLink } = useCofounderNav();
  if (needs === 'model-key') return <AddModelKey />;
  if (needs === 'store') return <ConnectStore app={app} openLink={openLink} />;
  if (needs !== 'dataforseo' || !openLink) return null;
  return (
    <Button
      variant="soft"
      size="sm"
      onClick={() => openLink({ kind: 'connections', provider: 'dataforseo' })}
    >
      Connect DataForSEO
    </Button>
  );
}

const NAMED = 3;

/** They are found within seconds. */
function CompetitorLine({ added, isLooking }: { added: UserApp; isLooking: boolean }) {
  useNewsOfScans();
  const { data: found = [] } = useCompetitors({ userId: added.user_id, appId: added.id });
  const names = found
    .slice(0, NAMED)
    .map(({ name }) => name)
    .join(', ');
  const more = found.length > NAMED ? '…' : '';
  const waiting = isLooking
    ? 'No competitors discovered yet — the agent will keep looking.'
    : 'Skipped for this platform.';
  return found.length > 0 ? (
    <StepLine
      state="done"
      label="Competitor tracking"
      detail={`Tracking ${counted(found.length, 'competitor')}: ${names}${more}`}
    />
  ) : (
    <StepLine
      state={isLooking ? 'running' : 'skipped'}
      label="Competitor tracking"
      detail={waiting}
    />
  );
}

const STATES = { done: 'Done', started: 'Started', skipped: 'Skipped' };

type StepLineProps = { state: keyof typeof STATES | 'running'; label: string; detail: string };

const StepLine = ({ state, label, detail }: StepLineProps) => (
  <li className="flex items-center justify-between gap-4 px-4 py-3">
    <span className="grid">
      <span className="font-medium">{label}</span>
      <span className="text-label text-muted">{detail}</span>
    </span>
    {state === 'running' ? (
      <Spinner className="text-muted" />
    ) : (
      <Status tone={state === 'skipped' ? 'muted' : 'success'}>{STATES[state]}</Status>
    )}
  </li>
);
