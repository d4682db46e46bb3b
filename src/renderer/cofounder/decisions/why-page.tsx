/** Asks why a figure of an app moved, and keeps the answers. */

import { ChevronDown, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import type { CauseLikelihood, RcaReport, RcaReportEntry } from '#common/api/why.ts';
import { FIRST_RANGE, RangePills } from '#renderer/app-stores/date-ranges.tsx';
import { AddAppButton } from '#renderer/data/add-app-button.tsx';
import { AppPicker } from '#renderer/data/app-labels.tsx';
import { useSession } from '#renderer/data/session.ts';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { normalizePlatform, useProductApps } from '#renderer/data/user-apps.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { formatDate, formatPercent, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import {
  Badge,
  type BadgeVariant,
  EmptyState,
  getErrorMessage,
  Skeleton,
} from '#renderer/ui/states.tsx';
import { useChosenApp } from '../chosen-app.ts';
import { CofounderErrorMessage } from '../cofounder-error.tsx';
import { useRcaReport, useRcaReports, useWhyAnalysis } from '../data/why.ts';
import { useCofounderBreadcrumb } from '../navigation.tsx';
import { IntelligencePanels } from './intelligence-panels.tsx';

const STORE_METRICS = [
  { value: 'asc.revenue', label: 'Revenue' },
  { value: 'asc.downloads', label: 'Downloads' },
];
const METRIC_OPTIONS = [...STORE_METRICS, { value: 'asc.churn', label: 'Churn' }];

/** The agent reads no more of a figure's days. */
const LONGEST_DAYS = 90;

export function WhyPage() {
  useCofounderBreadcrumb([{ label: 'Why' }]);
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? [];
  const [appId, setAppId] = useChosenApp(apps);
  const [metric, setMetric] = useState('asc.revenue');
  const [days, setDays] = useState(FIRST_RANGE);
  const [typed, setTyped] = useUnsaved('why question', '');
  // Stays in sight, but doesn't wait for whoever comes back, nor go along with the next figure.
  const [answered, setAnswered] = useState('');
  const question = typed || answered;
  const [openReportId, setOpenReportId] = useState<string | null>(null);
  const app = apps.find((one) => String(one.app_id) === appId);
  // Google Play tells of no churn.
  const metrics = normalizePlatform(app?.platform) === 'google' ? STORE_METRICS : METRIC_OPTIONS;
  const metricPath = metrics.some(({ value }) => value === metric) ? metric : 'asc.revenue';
  const reports = useRcaReports(appId);
  const analysis = useWhyAnalysis(
    (id) => id && setOpenReportId(id),
    (asked) => {
      setTyped((now) => (now === asked.question ? '' : now));
      setAnswered(asked.question);
    },
  );
  return (
    <DashboardPageContent maxWidth="5xl" className="gap-6">
      <p className="text-muted">
        Root-cause analysis. Ask "why did this metric move?" — the agent digs through releases,
        reviews, keywords, and competitor moves, then ranks candidate causes with evidence.
      </p>
      <form
        className="grid gap-2"
        onSubmit={(event) => {
          event.preventDefault();
          if (appId) analysis.run({ appId, metricPath, days, question });
        }}
      >
        <div className="flex flex-wrap items-center gap-2">
          <AppPicker apps={apps} value={appId} onChange={setAppId} />
          <Choice
            aria-label="Metric"
            size="sm"
            options={metrics}
            value={metricPath}
            onChange={(next) => {
              setMetric(next);
              setAnswered('');
            }}
          />
          <RangePills value={days} onChange={setDays} longest={LONGEST_DAYS} />
        </div>
        <div className="flex items-center gap-2">
          <Input
            aria-label="Question"
            value={question}
            onChange={(event) => {
              setTyped(event.target.value);
              setAnswered('');
            }}
            placeholder="Optional: sharpen the question (e.g. 'why did US revenue drop after v2.4?')"
            className="h-7 min-w-0 flex-1 text-label"
          />
          <Button type="submit" size="sm" disabled={!appId} isBusy={analysis.isPending}>
            {analysis.isPending ? 'Analyzing…' : 'Run analysis'}
          </Button>
        </div>
      </form>
      {analysis.isPending && (
        <p role="status" className="text-muted">
          {analysis.isQueued
            ? 'The co-founder is busy with something else. The analysis starts as soon as that is done.'
            : 'The why-agent is working — usually 30–90 seconds. The report will appear below automatically.'}
        </p>
      )}
      {analysis.error && <CofounderErrorMessage error={getErrorMessage(analysis.error)} />}
      {analysis.data === null && (
        <CofounderErrorMessage error="No report has come so far. If one still does, it appears below." />
      )}
      {appId === null ? (
        <EmptyState
          tone="plain"
          title="Pick an app"
          description="RCA runs are per-app."
          action={<AddAppButton />}
        />
      ) : (
        <QueryView
          query={reports}
          loading={<Placeholders />}
          failure="Couldn't load analyses"
          isEmpty={(reply) => reply.reports.length === 0}
          empty={
            <EmptyState
              tone="plain"
              title="No analyses yet"
              description="Run your first root-cause analysis above, or ask 'why did revenue drop?' in chat or Telegram."
            />
          }
        >
          {(reply) => (
            <ul aria-label="Analyses" className="divide-y divide-border">
              {reply.reports.map((report) => (
                <ReportEntry
                  key={report.id}
                  report={report}
                  isOpen={report.id === openReportId}
                  onToggle={() => setOpenReportId(report.id === openReportId ? null : report.id)}
                />
              ))}
            </ul>
          )}
        </QueryView>
      )}
      {appId && <IntelligencePanels appId={appId} />}
    </DashboardPageContent>
  );
}

const Placeholders = () => (
  <div className="grid gap-3">
    {[1, 2, 3].map((place) => (
      <Skeleton key={place} className="h-12" />
    ))}
  </div>
);

type ReportEntryProps = { report: RcaReportEntry; isOpen: boolean; onToggle: () => void };

function ReportEntry({ report, isOpen, onToggle }: ReportEntryProps) {
  const metric = report.metric_path.replace('asc.', '');
  const Indicator = isOpen ? ChevronDown : ChevronRight;
  return (
    <li>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex w-full items-center gap-3 py-3 text-left"
      >
        <Indicator aria-hidden className="size-4 shrink-0 text-faint" />
        <code className="text-caption text-faint uppercase">{metric}</code>
        <span className="min-w-0 flex-1 truncate font-medium">
          {report.user_question ?? `Why did ${metric} move?`}
        </span>
        <time
          dateTime={report.created_at}
          title={formatDate(report.created_at)}
          className="shrink-0 text-label text-faint"
        >
          {formatRelativeTime(report.created_at)}
        </time>
      </button>
      {isOpen && <RcaReportDetail reportId={report.id} />}
    </li>
  );
}

function RcaReportDetail({ reportId }: { reportId: string }) {
  const { data, isPending } = useRcaReport(reportId);
  if (isPending) {
    return (
      <div className="grid gap-2 pb-5 pl-7">
        <Skeleton className="h-5" />
        <Skeleton className="h-20" />
      </div>
    );
  }
  const report = data?.report.report;
  if (!report) return <p className="pb-5 pl-7 text-muted">Report body unavailable.</p>;
  return <ReportBody report={report} />;
}

const LIKELIHOOD_VARIANT: Readonly<Record<CauseLikelihood, BadgeVariant>> = {
  very_likely: 'success',
  likely: 'info',
  possible: 'warning',
  unlikely: 'muted',
};

function ReportBody({ report }: { report: RcaReport }) {
  const { observation, topPick, candidateCauses, analystNotes } = report;
  return (
    <article className="grid max-w-prose gap-4 pb-6 pl-7 wrap-anywhere">
      <p>{observation}</p>
      <section className="grid gap-1 border-l-2 border-success pl-4">
        <h3 className="text-label text-success">
          Most likely ({formatPercent(topPick.confidence, 0)} confidence)
        </h3>
        <p className="font-medium">{topPick.summary}</p>
        <p className="text-muted">Next step: {topPick.nextStep}</p>
        {topPick.openHypothesisId && (
          <p className="text-caption text-faint">
            hypothesis: <code>{topPick.openHypothesisId}</code>
          </p>
        )}
      </section>
      {candidateCauses.length > 0 && <h3 className="font-semibold">Candidate causes</h3>}
      {candidateCauses.map((cause) => (
        <section key={cause.summary} className="grid justify-items-start gap-1">
          <Badge variant={LIKELIHOOD_VARIANT[cause.likelihood] ?? LIKELIHOOD_VARIANT.unlikely}>
            {cause.likelihood.replace('_', ' ')}
          </Badge>
          <p>{cause.summary}</p>
          <Evidence sign="+" lines={cause.evidenceFor} />
          <Evidence sign="−" lines={cause.evidenceAgainst} />
        </section>
      ))}
      {analystNotes && <p className="text-muted italic">{analystNotes}</p>}
    </article>
  );
}

function Evidence({ sign, lines }: { sign: string; lines: readonly string[] }) {
  if (lines.length === 0) return null;
  return (
    <ul className="text-label text-muted">
      {lines.map((line) => (
        <li key={line}>
          {sign} {line}
        </li>
      ))}
    </ul>
  );
}
