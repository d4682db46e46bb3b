/** What the co-founder knows of one app, and proposes for it, on the app's own page. */

import type { BriefingSummary } from '#common/api/runs.ts';
import { daysBriefed, weekOfDownloads, weekOfRevenue } from '#common/briefed-week.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { cx } from '#renderer/ui/cx.ts';
import {
  formatCompact,
  formatPeriod,
  formatRelativeTime,
  formatShortUsd,
} from '#renderer/ui/formatters.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Delta, Skeleton } from '#renderer/ui/states.tsx';
import { PendingActions, usePendingActions } from '../actions/pending-actions.tsx';
import { AppWizard } from '../app-wizard/lazy-wizard.tsx';
import { appsById } from '../briefings/briefing-entry.tsx';
import { BriefingsView } from '../briefings/briefings-view.tsx';
import { HealthStrip } from '../briefings/figures.tsx';
import { usePreferences } from '../data/preferences.ts';
import { useReport, useReports } from '../data/runs.ts';
import {
  CofounderLink,
  type CofounderNav,
  CofounderNavProvider,
  cofounderPath,
  HOME_NAV,
  useCofounderNav,
} from '../navigation.tsx';
import { AnalysisProgress, RunAnalysis } from '../runs/run-analysis.tsx';
import { useAnalysis } from '../runs/use-analysis.ts';
import { PausedBanner, SetupBanner } from './setup-banners.tsx';
import { UrgentAlerts, urgentOf } from './urgent-alerts.tsx';

const BRIEFINGS = 5;
const HIGHLIGHTS = 3;

type AppCofounderTabProps = {
  app: UserApp;
  onOpenCofounder: (nav: CofounderNav) => void;
  /** Leads to a provider's place in the settings. */
  onConnect: (provider: string) => void;
};

export const AppCofounderTab = ({ app, onOpenCofounder, onConnect }: AppCofounderTabProps) => (
  <CofounderNavProvider
    nav={HOME_NAV}
    onNavigate={onOpenCofounder}
    hasPage={() => true}
    // The only links out of the co-founder's area that stand here.
    onOpenLink={(link) => link.kind === 'connections' && link.provider && onConnect(link.provider)}
  >
    <TabContent app={app} />
    <AppWizard />
  </CofounderNavProvider>
);

function TabContent({ app }: { app: UserApp }) {
  const appId = String(app.app_id);
  const { navigate, openLink } = useCofounderNav();
  const { data: preferences } = usePreferences();
  const analysis = useAnalysis(appId);
  const reports = useReports({ appId, limit: BRIEFINGS });
  const pending = usePendingActions({ appId });
  const newestId = reports.data?.reports[0]?.id ?? null;
  const urgent = urgentOf(reports.data?.reports ?? [], new Date());
  const known = appsById([app]);
  const newest = useReport(newestId);
  // They come together, so that none of them pushes the others down.
  const isLoading =
    reports.isPending || pending.isPending || (newestId !== null && newest.isPending);
  usePageHeaderExtension({
    extraActions: preferences && app.is_live !== false && (
      <RunAnalysis analysis={analysis} apps={[app]} openLink={openLink} />
    ),
  });
  return (
    <div className="grid content-start gap-6">
      {preferences === null && <SetupBanner onNavigate={navigate} />}
      {preferences?.enabled === false && <PausedBanner />}
      <AnalysisProgress analysis={analysis} apps={known} />
      {isLoading && <Skeleton className="h-24" />}
      {!isLoading && urgent.length > 0 && <UrgentAlerts briefings={urgent} apps={known} />}
      {!isLoading && newest.data && <HealthStrip health={newest.data.report.health} />}
      {!isLoading && !pending.isEmpty && (
        <DashboardSection title="Waiting for you">
          <PendingActions {...pending} />
        </DashboardSection>
      )}
      <DashboardSection title="Briefings" className={isLoading ? 'hidden' : undefined}>
        <BriefingsView
          reports={reports}
          advice="Once the app's store is synced, your co-founder writes one every morning."
        >
          {(briefings) => (
            <Table containerClassName="rounded-panel border border-border">
              <TableHeader>
                <TableRow>
                  <TableHead>Briefing</TableHead>
                  <TableHead>Week</TableHead>
                  <TableHead numeric>Written</TableHead>
                </TableRow>
              </TableHeader>
              <TableBody>
                {briefings.map((briefing) => (
                  <BriefingTableRows key={briefing.id} briefing={briefing} />
                ))}
              </TableBody>
            </Table>
          )}
        </BriefingsView>
      </DashboardSection>
    </div>
  );
}

type Highlight = DailyReport['highlights'][number];

const DOT: Readonly<Record<Highlight['impact'], string>> = {
  positive: 'bg-success',
  negative: 'bg-destructive',
  opportunity: 'bg-warning',
  neutral: 'bg-faint',
};

function BriefingTableRows({ briefing }: { briefing: BriefingSummary }) {
  const { id, headline, created_at: createdAt } = briefing;
  const href = cofounderPath({ section: 'report-detail', reportId: id });
  const report = useReport(id).data?.report;
  const highlights = report?.highlights.slice(0, HIGHLIGHTS) ?? [];
  const withoutRule = (place: number) => (place < highlights.length ? 'border-b-0' : undefined);
  return (
    <>
      <TableRow className={withoutRule(0)}>
        <TableCell className="whitespace-normal">
          <CofounderLink href={href} className="line-clamp-3 font-medium hover:underline">
            {headline || 'Untitled briefing'}
          </CofounderLink>
        </TableCell>
        <TableCell>{report && <Metrics health={report.health} />}</TableCell>
        <TableCell numeric className="text-muted">
          {formatRelativeTime(createdAt)}
        </TableCell>
      </TableRow>
      {highlights.map(({ title, detail, impact }, index) => (
        <TableRow key={`${title}${detail}`} className={withoutRule(index + 1)}>
          <TableCell colSpan={3} className="max-w-0">
            <CofounderLink href={href} className="flex max-w-full items-center gap-2 text-muted">
              <span
                role="img"
                aria-label={`${impact} impact`}
                title={`${impact} impact`}
                className={cx('size-1.5 shrink-0 rounded-full', DOT[impact])}
              />
              <span className="shrink-0">{title}</span>
              <span title={detail} className="min-w-0 truncate text-foreground">
                {detail}
              </span>
            </CofounderLink>
          </TableCell>
        </TableRow>
      ))}
    </>
  );
}

/** Only those that are known. */
function Metrics({ health }: Pick<DailyReport, 'health'>) {
  const [downloads, revenue] = [weekOfDownloads(health), weekOfRevenue(health)];
  const chips = [
    { ...downloads, value: downloads.value && formatCompact(downloads.value) },
    { ...revenue, value: revenue.value && formatShortUsd(revenue.value) },
    { label: 'ASO', value: health.asoScore, change: null, coverage: null },
  ];
  const days = daysBriefed(health);
  return (
    <span className="flex flex-wrap gap-x-4 gap-y-1">
      {days && (
        <span className="whitespace-nowrap text-muted">{formatPeriod(days.from, days.to)}</span>
      )}
      {chips.map(
        ({ label, value, change, coverage }) =>
          value !== null &&
          value !== undefined && (
            <span key={label} className="whitespace-nowrap tabular-nums">
              <span className="text-muted">{[label, coverage].filter(Boolean).join(', ')}</span>{' '}
              {value} {typeof change === 'number' && <Delta value={Math.round(change)} />}
            </span>
          ),
      )}
    </span>
  );
}
