/** Any app of the stores: found by a search, looked at before, or kept as a report. */

import { Search } from 'lucide-react';
import { useEffect } from 'react';
import type { AsoAudit } from '#common/aso-audit.ts';
import { asRecord } from '#common/loose-values.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { type Report, saveReport } from '#renderer/data/hosted-api/reports.ts';
import { resolveTrendsAppId, useSearchApps } from '#renderer/data/hosted-api/store-data.ts';
import { type StoreHit, StoreHitRow, storeIdOf } from '#renderer/data/store-hits.tsx';
import { useUnsaved } from '#renderer/data/unsaved.ts';
import { appTitle, normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { findable } from '#renderer/ui/findable.ts';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { FirstOf } from '#renderer/ui/layout/first-rows.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { useSettled } from '#renderer/ui/settled.ts';
import { EmptyState } from '#renderer/ui/states.tsx';
import { ExplorerHistoryPanel, ReportHistoryTable } from '../history-lists.tsx';
import { type AppAds, AppIntelligenceDetail } from './app-intelligence-detail.tsx';
import { AsoAuditReport } from './aso-audit-report.tsx';
import { useReportChange, useSavedReport, useSavedReports } from './queries.ts';

/** The open app or report; none of both is the list. */
export type IntelligencePlace = { appId?: string; reportId?: string };

type IntelligenceViewProps = {
  userId: string;
  /** All builds. */
  apps: readonly UserApp[];
  ads: AppAds;
  place: IntelligencePlace;
  onPlaceChange: (place: IntelligencePlace) => void;
};

export function IntelligenceView(props: IntelligenceViewProps) {
  const { userId, apps, ads, place, onPlaceChange } = props;
  const { appId, reportId } = place;
  const openApp = (id: string) => onPlaceChange({ appId: id });
  const onBack = () => onPlaceChange({});
  if (appId) {
    return (
      <AppIntelligenceDetail
        key={appId}
        {...{ appId, userId, apps, ads, onBack }}
        onOpenApp={openApp}
      />
    );
  }
  if (reportId) return <OpenReport {...{ reportId, onBack }} />;
  return (
    <Explorer
      {...{ userId, apps }}
      onOpenApp={openApp}
      onOpenReport={(report) => {
        const app = report.report_type === 'app_intelligence' ? reportedAppId(report) : null;
        onPlaceChange(app ? { appId: app } : { reportId: report.id });
      }}
    />
  );
}

function reportedAppId({ input_params, app }: Report): string | null {
  const id = input_params?.appId ?? app?.id;
  return id ? String(id) : null;
}

type ExplorerProps = Pick<IntelligenceViewProps, 'userId' | 'apps'> & {
  onOpenApp: (appId: string) => void;
  onOpenReport: (report: Report) => void;
};

const STORES = ['apple', 'google'] as const;

function Explorer({ userId, apps, onOpenApp, onOpenReport }: ExplorerProps) {
  // Whoever comes back from an app that was found goes on with the others.
  const [text, setText] = useUnsaved('app search', '');
  const [platform, setPlatform] = useUnsaved<StorePlatform>('app search store', 'apple');
  const query = text.trim();
  return (
    <DashboardPageContent maxWidth="5xl">
      <div className="flex items-center gap-2">
        <span className="relative flex-1">
          <Search aria-hidden className="absolute top-2 left-2.5 size-4 text-muted" />
          <Input
            type="search"
            aria-label="Search the store"
            placeholder="Any app's name…"
            value={text}
            onChange={(event) => setText(event.target.value)}
            className="h-8 w-full pl-8"
          />
        </span>
        <PlatformSelect value={platform} options={STORES} onChange={setPlatform} />
      </div>
      {query.length >= 2 ? (
        <FoundApps {...{ userId, query, platform, onOpenApp }} />
      ) : (
        <>
          <OwnApps {...{ apps, platform, onOpenApp }} />
          <ExplorerHistoryPanel userId={userId} onOpenApp={onOpenApp} />
          <ReportHistoryTable userId={userId} apps={apps} onLoad={onOpenReport} />
        </>
      )}
    </DashboardPageContent>
  );
}

type ListProps = { platform: StorePlatform; onOpenApp: (appId: string) => void };

function FoundApps({
  userId,
  query,
  platform,
  onOpenApp,
}: ListProps & { userId: string; query: string }) {
  const settled = useSettled(query);
  const search = useSearchApps(settled, 'us', { platform });
  const save = useReportChange((hit: StoreHit) => {
    const [id, title] = [storeIdOf(hit), hit.title || `App ${hit.id}`];
    return saveReport(
      userId,
      'app_intelligence',
      title,
      { appId: id, source: 'search', query },
      { app: { id, title, developer: hit.developer || 'Unknown', iconUrl: hit.iconUrl ?? null } },
    );
  });
  const reports = useSavedReports(userId);
  const saved = new Set(reports.data?.map(reportedAppId));
  return (
    <QueryView
      query={search}
      failure="The store did not answer"
      isEmpty={({ length }) => length === 0}
      empty={<EmptyState tone="plain" title={`The store finds nothing for "${settled}"`} />}
    >
      {(hits) => (
        <>
          <Failure error={save.error} what="The report wasn't saved" />
          <ul aria-label="Search results">
            {hits.map((hit) => (
              <StoreHitRow
                key={storeIdOf(hit)}
                hit={hit}
                action={
                  <span className="flex gap-2">
                    {!saved.has(storeIdOf(hit)) && (
                      <Button
                        variant="ghost"
                        size="sm"
                        disabled={save.isPending}
                        onClick={() => save.mutate(hit)}
                      >
                        Save
                      </Button>
                    )}
                    <Button variant="outline" size="sm" onClick={() => onOpenApp(storeIdOf(hit))}>
                      Open
                    </Button>
                  </span>
                }
              />
            ))}
          </ul>
        </>
      )}
    </QueryView>
  );
}

function OwnApps({ apps, platform, onOpenApp }: ListProps & Pick<ExplorerProps, 'apps'>) {
  const listed = apps.flatMap((app) => {
    const id = normalizePlatform(app.platform) === platform && resolveTrendsAppId(app, platform);
    return id ? [{ app, id }] : [];
  });
  if (listed.length === 0) return null;
  return (
    <DashboardSection title="Your apps">
      <ul className="flex flex-wrap gap-2">
        <FirstOf
          items={findable(listed, ({ app }) => appTitle(app))}
          atOnce={20}
          last={(more) => <li className="self-center">{more}</li>}
        >
          {({ app, id }) => (
            <li key={app.id}>
              <Button variant="outline" onClick={() => onOpenApp(id)}>
                {app.app_icon_url && (
                  <img src={app.app_icon_url} alt="" className="size-4 rounded-[4px]" />
                )}
                {appTitle(app)}
              </Button>
            </li>
          )}
        </FirstOf>
      </ul>
    </DashboardSection>
  );
}

type OpenReportProps = { reportId: string; onBack: () => void };

function OpenReport({ reportId, onBack }: OpenReportProps) {
  const query = useSavedReport(reportId);
  const setBreadcrumb = useSetBreadcrumb();
  const title = query.data?.title ?? 'Report';
  // biome-ignore lint/correctness/useExhaustiveDependencies: the way back is always the same
  useEffect(() => {
    setBreadcrumb([{ label: 'App Intelligence', onClick: onBack }, { label: title }]);
    return () => setBreadcrumb(null);
  }, [title, setBreadcrumb]);
  return (
    <QueryView query={query} failure="The report did not load" className="m-6">
      {(report) => {
        const audit = asRecord(report?.result_json);
        return report && audit?.scoreBreakdown ? (
          <AsoAuditReport writtenAt={report.created_at} audit={audit as AsoAudit} />
        ) : (
          <DashboardPageContent maxWidth="3xl">
            {report ? (
              <pre className="overflow-x-auto text-label whitespace-pre-wrap">
                {JSON.stringify(report.result_json, null, 2)}
              </pre>
            ) : (
              <EmptyState tone="plain" title="This report is gone" />
            )}
          </DashboardPageContent>
        );
      }}
    </QueryView>
  );
}
