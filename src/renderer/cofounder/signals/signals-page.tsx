/** What the co-founder noticed in the apps' figures and hasn't looked into yet. */

import { SIGNAL_SEVERITIES, type Signal, type SignalSeverity } from '#common/api/signals.ts';
import { AppIcon } from '#renderer/data/app-labels.tsx';
import { useSession } from '#renderer/data/session.ts';
import { appTitle, type UserApp, useUserApps } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { FirstOf } from '#renderer/ui/layout/first-rows.tsx';
import { DashboardPageContent, PageMeta } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton, Status, type StatusTone } from '#renderer/ui/states.tsx';
import { appsById } from '../briefings/briefing-entry.tsx';
import { MOST_SIGNALS, useDismissSignal, useOpenSignals } from '../data/signals.ts';
import { useCofounderBreadcrumb } from '../navigation.tsx';

export function SignalsPage() {
  useCofounderBreadcrumb([{ label: 'Signals' }]);
  const { userId } = useSession();
  const apps = appsById(useUserApps(userId).data ?? []);
  const signals = useOpenSignals();
  const dismiss = useDismissSignal();
  usePageHeaderExtension({
    onRefresh: async () => {
      await signals.refetch();
    },
    refreshing: signals.isFetching,
  });
  return (
    <DashboardPageContent maxWidth="5xl" className="content-start gap-4">
      <QueryView
        query={signals}
        loading={<Skeleton className="h-64" />}
        failure="Couldn't load the signals"
        isEmpty={(reply) => reply.signals.length === 0}
        empty={
          <EmptyState
            tone="plain"
            title="Nothing stands out"
            description="Spikes and drops in your figures, rising churn and missed goals appear here until a briefing takes them up."
          />
        }
      >
        {(reply) => (
          <>
            <ul aria-label="Signals" className="divide-y divide-border">
              <FirstOf
                items={worstFirst(reply.signals)}
                atOnce={50}
                last={(more) => <li className="py-3 text-center">{more}</li>}
              >
                {(signal) => (
                  <SignalEntry
                    key={signal.id}
                    signal={signal}
                    app={apps.get(signal.app_id)}
                    busy={dismiss.isPending && dismiss.variables.signalId === signal.id}
                    onDismiss={() => dismiss.mutate({ signalId: signal.id })}
                  />
                )}
              </FirstOf>
            </ul>
            {reply.signals.length === MOST_SIGNALS && (
              <PageMeta>
                These are the newest {MOST_SIGNALS}. Older ones appear as you dismiss some.
              </PageMeta>
            )}
          </>
        )}
      </QueryView>
      <Failure error={dismiss.error} />
    </DashboardPageContent>
  );
}

/** Dozens of apps have dozens of them. Alike ones stay as they are: the newest first. */
const worstFirst = (signals: readonly Signal[]): Signal[] =>
  signals.toSorted(
    (one, other) =>
      SIGNAL_SEVERITIES.indexOf(other.severity) - SIGNAL_SEVERITIES.indexOf(one.severity),
  );

const SEVERITIES: Readonly<Record<SignalSeverity, { label: string; tone: StatusTone }>> = {
  critical: { label: 'Critical', tone: 'destructive' },
  high: { label: 'High', tone: 'warning' },
  medium: { label: 'Medium', tone: 'info' },
  low: { label: 'Low', tone: 'muted' },
  info: { label: 'Info', tone: 'muted' },
};

type SignalEntryProps = {
  signal: Signal;
  /** Undefined for one that the owner has removed since. */
  app: UserApp | undefined;
  busy: boolean;
  onDismiss: () => void;
};

function SignalEntry({ signal, app, busy, onDismiss }: SignalEntryProps) {
  const { app_id: appId, kind, summary, created_at: createdAt } = signal;
  const { label, tone } = SEVERITIES[signal.severity];
  const words = kind === 'goal_offtrack' ? 'goal off track' : kind.replaceAll('_', ' ');
  return (
    <li className="grid grid-cols-[1.5rem_1fr_auto] gap-x-3 py-5 first:pt-0">
      <AppIcon app={app} appId={appId} />
      <article className="grid min-w-0 gap-1">
        <h2 className="font-semibold first-letter:uppercase">{words}</h2>
        {summary && <p className="max-w-prose text-foreground/85 wrap-anywhere">{summary}</p>}
        <footer className="mt-1 flex flex-wrap items-center gap-3 text-label text-muted">
          <Status tone={tone}>{label}</Status>
          <span>{app ? appTitle(app) : `App ${appId}`}</span>
          <time dateTime={createdAt} title={formatDate(createdAt)} className="text-faint">
            {formatRelativeTime(createdAt)}
          </time>
        </footer>
      </article>
      <Button variant="outline" size="sm" disabled={busy} onClick={onDismiss}>
        Dismiss
      </Button>
    </li>
  );
}
