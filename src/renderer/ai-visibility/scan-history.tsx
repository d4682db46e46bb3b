/** The latest scans, and what the assistants answered in one of them. */

import { useState } from 'react';
import {
  type AiVisibilityModel,
  type AiVisibilityRun,
  type AiVisibilityRunAnswer,
  assistantLabel,
} from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { counted } from '#common/counted.ts';
import { sumOf } from '#common/figures.ts';
import { pollWhile, useApiQuery } from '#renderer/data/api/hooks.ts';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import {
  EmptyState,
  LoadingState,
  Skeleton,
  Status,
  type StatusTone,
} from '#renderer/ui/states.tsx';
import { AnswerDialog } from './answer-dialog.tsx';
import { SOON_STALE } from './data/queries.ts';
import { ModelMark } from './reference/marks.tsx';

const STATUSES: Readonly<Record<AiVisibilityRun['status'], { label: string; tone: StatusTone }>> = {
  running: { label: 'Scanning', tone: 'info' },
  completed: { label: 'Complete', tone: 'success' },
  partial: { label: 'Partial', tone: 'warning' },
  failed: { label: 'Failed', tone: 'destructive' },
};

const SOURCES: Readonly<Record<string, string>> = {
  schedule: 'Scheduled',
  manual: 'Manual',
  bootstrap: 'Setup',
};

const POLL_MS = 8000;

type ScanHistoryPanelProps = { appId: string; country: string };

export function ScanHistoryPanel({ appId, country }: ScanHistoryPanelProps) {
  const query = useApiQuery(
    aiVisibilityRoutes.listRuns,
    { appId, country, limit: 30 },
    {
      ...SOON_STALE,
      refetchInterval: pollWhile(POLL_MS, ({ runs }) =>
        runs.some(({ status }) => status === 'running'),
      ),
    },
  );
  return (
    <QueryView
      query={query}
      loading={<Skeleton className="h-100" />}
      failure="Couldn't load scan history"
      isEmpty={({ runs }) => runs.length === 0}
      empty={
        <EmptyState
          tone="plain"
          title="No scans yet"
          description="Run a scan to store each model response against this history."
        />
      }
    >
      {({ runs }) => <Scans {...{ appId, country, runs }} />}
    </QueryView>
  );
}

function Scans({ appId, country, runs }: ScanHistoryPanelProps & { runs: AiVisibilityRun[] }) {
  // A new scan on top leaves what somebody is reading.
  const [chosenId, setChosenId] = useState(runs[0]?.id);
  const selected = runs.find(({ id }) => id === chosenId) ?? runs[0];
  return (
    <div className="grid items-start gap-4 lg:grid-cols-[280px_minmax(0,1fr)]">
      <DashboardPanel title="Scans">
        <ul className="divide-y divide-border">
          {runs.map((run) => (
            <li key={run.id}>
              <RunListItem
                run={run}
                isSelected={run === selected}
                onSelect={() => setChosenId(run.id)}
              />
            </li>
          ))}
        </ul>
      </DashboardPanel>
      {selected && <Responses {...{ appId, country }} run={selected} />}
    </div>
  );
}

const RunStatus = ({ status }: Pick<AiVisibilityRun, 'status'>) => (
  <Status tone={STATUSES[status].tone}>{STATUSES[status].label}</Status>
);

const sourceOf = ({ triggerSource }: AiVisibilityRun) =>
  SOURCES[triggerSource ?? ''] ?? triggerSource;

type RunListItemProps = { run: AiVisibilityRun; isSelected: boolean; onSelect: () => void };

function RunListItem({ run, isSelected, onSelect }: RunListItemProps) {
  const failures = formatFailures(run);
  const { answersOk, promptsTotal, models } = run;
  return (
    <button
      type="button"
      aria-pressed={isSelected}
      onClick={onSelect}
      className={cx(
        'grid w-full gap-0.5 px-4 py-2.5 text-left -outline-offset-2 transition-colors',
        isSelected ? 'bg-selected' : 'hover:bg-muted/60',
      )}
    >
      <span className="flex items-center justify-between gap-2 font-medium">
        {formatDate(run.startedAt)}
        <RunStatus status={run.status} />
      </span>
      <span className="text-label text-muted">
        {sourceOf(run)} · {answersOk}/{promptsTotal}
        {models.length > 0 && ` · ${models.map(assistantLabel).join(', ')}`}
      </span>
      <Failure error={failures} />
    </button>
  );
}

/** Whose answers failed, the most first; null when none did. */
function formatFailures({
  failuresByModel,
  answersFailed,
}: Pick<AiVisibilityRun, 'failuresByModel' | 'answersFailed'>): string | null {
  const failures = Object.entries(failuresByModel ?? {})
    .filter(([, count]) => count > 0)
    .sort(([, one], [, other]) => other - one);
  const [first, ...others] = failures;
  if (!first) return !failuresByModel && answersFailed > 0 ? `${answersFailed} failed` : null;
  const total = sumOf(failures.map(([, count]) => count));
  const detail =
    others.length === 0
      ? assistantLabel(first[0])
      : failures.map(([model, count]) => `${assistantLabel(model)} ${count}`).join(', ');
  return `${total} failed · ${detail}`;
}

type ResponsesProps = ScanHistoryPanelProps & { run: AiVisibilityRun };

function Responses({ appId, country, run }: ResponsesProps) {
  const [answerId, setAnswerId] = useState<string | null>(null);
  const detail = useApiQuery(
    aiVisibilityRoutes.getRun,
    { appId, country, runId: run.id },
    SOON_STALE,
  );
  return (
    <DashboardPanel
      title="Responses"
      description={`${formatDate(run.startedAt)} · ${sourceOf(run)} · ${run.answersOk}/${run.promptsTotal} answers`}
      action={<RunStatus status={run.status} />}
    >
      {run.degradedReason && (
        <p className="border-b border-border px-4 py-2 text-label text-warning">
          {run.degradedReason}
        </p>
      )}
      <QueryView
        dense
        query={detail}
        loading={<LoadingState size="sm" label="Loading responses…" />}
        failure="Couldn't load this scan"
        isEmpty={({ answers }) => answers.length === 0}
        empty={
          <EmptyState
            dense
            tone="plain"
            title="No stored answers"
            description={
              run.status === 'running'
                ? 'The first answers take a minute.'
                : 'This scan finished without stored answers.'
            }
          />
        }
      >
        {({ answers }) =>
          groupAnswers(answers).map(({ key, label, rows }) => (
            <section key={key} aria-label={label}>
              <h4 className="bg-raised px-4 py-1.5 text-label font-medium text-muted">{label}</h4>
              <ul className="divide-y divide-border">
                {rows.map((answer) => (
                  <li key={answer.answerId}>
                    <AnswerRow answer={answer} onClick={() => setAnswerId(answer.answerId)} />
                  </li>
                ))}
              </ul>
            </section>
          ))
        }
      </QueryView>
      <AnswerDialog appId={appId} answerId={answerId} onClose={() => setAnswerId(null)} />
    </DashboardPanel>
  );
}

type AnswerGroup = { key: string; label: string; rows: AiVisibilityRunAnswer[] };

/** By intent, in the order of the first answers. */
function groupAnswers(answers: readonly AiVisibilityRunAnswer[]): AnswerGroup[] {
  const order = (one: AiVisibilityRunAnswer, other: AiVisibilityRunAnswer) =>
    one.promptText.localeCompare(other.promptText) || one.modelSlug.localeCompare(other.modelSlug);
  return [...Map.groupBy(answers, ({ intentId }) => intentId || '_none')].map(([key, rows]) => ({
    key,
    label: rows[0]?.intentLabel || 'Uncategorized',
    rows: rows.toSorted(order),
  }));
}

/** One line shows no bold words. */
const EMPHASIS = /\*\*|__/g;

type AnswerRowProps = { answer: AiVisibilityRunAnswer; onClick: () => void };

function AnswerRow({ answer, onClick }: AnswerRowProps) {
  const { promptText, modelSlug, status, excerpt, mentionsCount, ownerMentioned } = answer;
  const isOk = status === 'ok';
  return (
    <button
      type="button"
      onClick={onClick}
      className="grid w-full grid-cols-1 gap-0.5 px-4 py-2.5 text-left -outline-offset-2 transition-colors hover:bg-muted/60"
    >
      <span className="flex items-center justify-between gap-3">
        <span className="truncate font-medium">{promptText || 'Untitled prompt'}</span>
        <Assistant model={modelSlug} />
      </span>
      <span className="flex gap-1 text-label text-muted">
        <span className="truncate">
          {isOk ? excerpt.replaceAll(EMPHASIS, '') || 'Empty response' : `Failed (${status})`}
        </span>
        {isOk && mentionsCount > 0 && (
          <span className="shrink-0">· {counted(mentionsCount, 'app')}</span>
        )}
        {ownerMentioned && <span className="shrink-0 text-success">· your app mentioned</span>}
      </span>
    </button>
  );
}

const Assistant = ({ model }: { model: AiVisibilityModel }) => (
  <span className="flex shrink-0 items-center gap-1.5 text-label text-muted">
    <ModelMark model={model} className="size-3" />
    {assistantLabel(model)}
  </span>
);
