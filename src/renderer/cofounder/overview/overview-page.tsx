/** Where the area opens: what the co-founder does, what it wrote, and what waits for the owner. */

import type { BriefingSummary } from '#common/api/runs.ts';
import { useSession } from '#renderer/data/session.ts';
import { appTitle, type UserApp, useProductApps } from '#renderer/data/user-apps.ts';
import { useWorkspaceStore } from '#renderer/data/workspaces.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { PendingActions, usePendingActions } from '../actions/pending-actions.tsx';
import { appsById } from '../briefings/briefing-entry.tsx';
import { BriefingList, BriefingsView } from '../briefings/briefings-view.tsx';
import {
  EconomicsStrip,
  economicsTiles,
  FigureStrip,
  retentionTiles,
} from '../briefings/figures.tsx';
import { useFinance } from '../data/ledger.ts';
import { useIsStoreMissing } from '../data/onboarding.ts';
import { usePreferences } from '../data/preferences.ts';
import { useLastReports, useReport, useReports } from '../data/runs.ts';
import { cofounderPath, useCofounderBreadcrumb, useCofounderNav } from '../navigation.tsx';
import { AnalysisProgress, RunAnalysis } from '../runs/run-analysis.tsx';
import { useAnalysis } from '../runs/use-analysis.ts';
import { useIsModelKeyMissing } from '../settings/add-model-key.tsx';
import { useCofounderRuntime } from '../settings/runtime.ts';
import { scheduleLine } from '../settings/schedule-line.ts';
import { CommitmentsPanel, GoalsProgressPanel, HeadingLink, ManageLink } from './ledger-panels.tsx';
import { PausedBanner, SetupBanner } from './setup-banners.tsx';
import { UrgentAlerts, urgentFirst, urgentOf } from './urgent-alerts.tsx';

const BRIEFINGS_PREVIEW_LIMIT = 8;
const ACTIONS_PREVIEW_LIMIT = 5;

export function CofounderOverviewPage() {
  useCofounderBreadcrumb([]);
  const { navigate, openLink } = useCofounderNav();
  const { userId } = useSession();
  const apps = useProductApps(userId).data ?? [];
  const known = appsById(apps);
  const { data: preferences, isPending: areSettingsPending } = usePreferences();
  const isTeammate = useWorkspaceStore(({ active }) => active?.isOwn === false);
  const isInCloud = useCofounderRuntime().data?.mode === 'cloud';
  const analysis = useAnalysis();
  const reports = useReports({ limit: BRIEFINGS_PREVIEW_LIMIT });
  const lastWords = useLastReports();
  const urgent = urgentOf(lastWords.data?.reports ?? [], new Date());
  const shown = [...(reports.data?.reports ?? []), ...urgent];
  const briefings = urgentFirst([...new Map(shown.map((one) => [one.id, one])).values()]);
  const pending = usePendingActions({ limit: ACTIONS_PREVIEW_LIMIT }, known);
  // They come together: where a briefing stood, nobody presses "Approve" instead.
  const isLoading =
    areSettingsPending || reports.isPending || lastWords.isPending || pending.isPending;
  const live = apps.filter(({ is_live }) => is_live);
  const toRun = { analysis, apps: live, openLink };
  usePageHeaderExtension({
    extraActions: preferences && <RunAnalysis {...toRun} />,
  });
  return (
    <DashboardPageContent maxWidth="5xl" className="content-start gap-6">
      {isLoading && <Skeleton className="h-60" />}
      {preferences === null && <SetupBanner onNavigate={navigate} />}
      {preferences?.enabled === false && <PausedBanner />}
      <AnalysisProgress analysis={analysis} apps={known} />
      {!reports.error && <LoadFailure query={lastWords} what="urgent alerts" />}
      {!isLoading && urgent.length > 0 && <UrgentAlerts briefings={urgent} apps={known} />}
      {!isLoading && !pending.isEmpty && (
        <DashboardSection
          title="Waiting for you"
          action={
            pending.total > ACTIONS_PREVIEW_LIMIT && (
              <HeadingLink href={cofounderPath({ section: 'actions' })}>
                All {formatNumber(pending.total)} →
              </HeadingLink>
            )
          }
        >
          <PendingActions {...pending} />
        </DashboardSection>
      )}
      <DashboardSection
        title="Briefings"
        className={isLoading ? 'hidden' : undefined}
        description={preferences && <NextBriefing app={live[0]} />}
        action={
          <HeadingLink href={cofounderPath({ section: 'reports' })}>All briefings →</HeadingLink>
        }
      >
        <BriefingsView
          reports={reports}
          advice={
            isTeammate
              ? 'Once the owner of this workspace lets your co-founder use the key of a store in the cloud, it writes one every morning.'
              : isInCloud
                ? 'Once it may use the key of a store in the cloud, under Settings → Connections, your co-founder writes one every morning.'
                : 'Once a store is synced and a model key is saved, your co-founder writes one every morning.'
          }
          action={preferences && <RunAnalysis {...toRun} variant="default" />}
        >
          {() => (
            <BriefingList briefings={briefings.slice(0, BRIEFINGS_PREVIEW_LIMIT)} apps={known} />
          )}
        </BriefingsView>
      </DashboardSection>
      <GoalsProgressPanel appById={known} />
      <CommitmentsPanel />
      <BusinessPanels
        briefing={urgent[0] ?? briefings[0]}
        newestId={reports.data?.reports[0]?.id}
        apps={known}
      />
    </DashboardPageContent>
  );
}

/** Known where the co-founder runs on this machine. */
function NextBriefing({ app }: { app: UserApp | undefined }) {
  const { data: runtime } = useCofounderRuntime({ isWatched: true });
  const isKeyMissing = useIsModelKeyMissing();
  const isStoreMissing = useIsStoreMissing(app?.app_id);
  const canCome = runtime?.mode === 'local' && !isKeyMissing && !isStoreMissing;
  return canCome ? scheduleLine(runtime.scheduler) : null;
}

/** Of the briefing that comes first; nothing while its figures tell nothing. */
function BusinessPanels({
  briefing,
  newestId,
  apps,
}: {
  briefing: BriefingSummary | undefined;
  newestId: string | undefined;
  apps: ReadonlyMap<string, UserApp>;
}) {
  const report = useReport(briefing?.id ?? null).data?.report;
  const app = apps.get(briefing?.app_id ?? '');
  const name = app && appTitle(app);
  // What the newest briefing knew, with the costs that the owner has entered since.
  const present = useFinance().data?.economics;
  // The briefing has none where the owner wants no money in briefings.
  const told = report?.health.economics;
  const economics = told && ((briefing?.id === newestId && present) || told);
  const retention = retentionTiles(report?.retention);
  const severity = report?.retention?.churnCrisisSeverity;
  return (
    <>
      {economics && economicsTiles(economics).length > 0 && (
        <DashboardSection
          title="Unit economics"
          description={name}
          action={<ManageLink tab="finance" />}
        >
          <EconomicsStrip economics={economics} />
        </DashboardSection>
      )}
      {retention.length > 0 && (
        <DashboardSection
          title={severity ? `Retention · churn spike (${severity})` : 'Retention'}
          description={name}
          action={
            briefing && (
              <HeadingLink
                href={cofounderPath({ section: 'report-detail', reportId: briefing.id })}
              >
                View →
              </HeadingLink>
            )
          }
        >
          <FigureStrip tiles={retention} />
        </DashboardSection>
      )}
    </>
  );
}
