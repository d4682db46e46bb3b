/** What the user looked at lately, and the analyses that were saved: ways back to earlier work. */

import {
  Crosshair,
  Eye,
  FileText,
  Lightbulb,
  Link2,
  Pencil,
  TextSearch,
  Trash2,
  TrendingUp,
  Users,
} from 'lucide-react';
import { useState } from 'react';
import { trimmedText } from '#common/loose-values.ts';
import { platformLabel } from '#common/store-platform.ts';
import {
  changeReport,
  deleteAppExplorerHistoryEntry,
  deleteReport,
  REPORT_TYPE_LABELS,
  type Report,
  reportDisplayTitle,
} from '#renderer/data/hosted-api/reports.ts';
import { appTitle, normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatNumber, formatRelativeTime } from '#renderer/ui/formatters.ts';
import type { Icon } from '#renderer/ui/icon.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, IconSquare } from '#renderer/ui/states.tsx';
import {
  useExplorerHistory,
  useHistoryChange,
  useReportChange,
  useSavedReports,
} from './app-intelligence/queries.ts';
import { AppPicture } from './local-keyword-tracker/marks.tsx';
import { UserAppSelect } from './user-app-select.tsx';

/** Shows with the row under the pointer, or when the keyboard gets there. */
const ROW_ACTION = 'opacity-0 group-hover:opacity-100 focus-visible:opacity-100';

type ExplorerHistoryPanelProps = { userId: string; onOpenApp: (appId: string) => void };

export function ExplorerHistoryPanel({ userId, onOpenApp }: ExplorerHistoryPanelProps) {
  const history = useExplorerHistory(userId);
  const removal = useHistoryChange(deleteAppExplorerHistoryEntry);
  return (
    <QueryView
      query={history}
      failure="Couldn't load recent apps"
      dense
      isEmpty={({ length }) => length === 0}
      empty={
        <EmptyState
          tone="dashed"
          dense
          icon={Eye}
          title="No recent apps yet"
          description="Apps you open from App Intelligence appear here automatically."
        />
      }
    >
      {(entries) => (
        <DashboardTablePanel title={`Recent (${entries.length})`}>
          <DataTable
            columns={[
              {
                title: 'App',
                cell: (entry) => (
                  <span className="flex items-center gap-2.5">
                    <AppPicture src={entry.icon_url} className="size-7" />
                    <span className="truncate text-body font-medium" title={entry.title ?? ''}>
                      {entry.title}
                    </span>
                  </span>
                ),
              },
              {
                title: 'Developer',
                className: 'text-muted max-md:hidden',
                cell: ({ developer }) => developer ?? '—',
              },
              {
                title: 'Country',
                className: 'text-muted max-lg:hidden',
                cell: ({ country }) => country?.toUpperCase(),
              },
              {
                title: 'Last viewed',
                className: 'text-muted',
                cell: (entry) => formatRelativeTime(entry.last_viewed_at),
              },
              {
                title: 'Remove',
                isTitleHidden: true,
                className: 'w-0',
                cell: ({ id }) => (
                  <Button
                    variant="ghost"
                    size="xs"
                    className={ROW_ACTION}
                    disabled={removal.isPending && removal.variables === id}
                    onClick={() => removal.mutate(id)}
                  >
                    Remove
                  </Button>
                ),
              },
            ]}
            rows={entries}
            keyOf={({ id }) => id}
            onOpen={(entry) => onOpenApp(entry.app_id)}
          />
        </DashboardTablePanel>
      )}
    </QueryView>
  );
}

const REPORT_ICONS: Readonly<Record<string, Icon>> = {
  aso_audit: TextSearch,
  aso_opportunities: Lightbulb,
  keyword_inspector: Crosshair,
  keyword_performance: TrendingUp,
  competitor_aso: Users,
  app_intelligence: Eye,
};

/** Country, store, device and keyword of the analysis, as far as it had them. */
export function formatInputSummary({ input_params }: Pick<Report, 'input_params'>): string {
  const { country, platform, device, keyword } = input_params ?? {};
  return [
    country && String(country).toUpperCase(),
    platform && platformLabel(normalizePlatform(String(platform))),
    device && String(device),
    keyword && `"${keyword}"`,
  ]
    .filter(Boolean)
    .join(' · ');
}

export function appFromReportResult({
  app,
}: Pick<Report, 'app'>): { title: string | null; iconUrl: string | null } | null {
  const title = trimmedText(app?.title);
  const iconUrl =
    [app?.iconUrl, app?.icon, app?.app_icon_url].find((value) => typeof value === 'string') ?? null;
  return title || iconUrl ? { title, iconUrl: trimmedText(iconUrl) } : null;
}

type ReportHistoryTableProps = {
  userId: string;
  /** All builds. */
  apps: readonly UserApp[];
  onLoad: (report: Report) => void;
};

type Change = { kind: 'rename' | 'attach'; report: Report };

const REPORTS_SHOWN = 30;

export function ReportHistoryTable({ userId, apps, onLoad }: ReportHistoryTableProps) {
  const reports = useSavedReports(userId);
  const [change, setChange] = useState<Change | null>(null);
  const [shown, setShown] = useState(REPORTS_SHOWN);
  const removal = useReportChange(deleteReport);
  return (
    <QueryView
      query={reports}
      failure="Couldn't load your reports"
      dense
      isEmpty={({ length }) => length === 0}
      empty={
        <EmptyState
          tone="dashed"
          dense
          icon={FileText}
          title="No saved reports yet"
          description="The audit of each app that you add, and what you save of other apps, will be here."
        />
      }
    >
      {(saved) => (
        <>
          <DashboardTablePanel title={`Reports (${saved.length})`}>
            <DataTable
              columns={[
                { title: 'Report', cell: (report) => <ReportTitle report={report} /> },
                {
                  title: 'App',
                  className: 'max-lg:hidden',
                  cell: (report) => (
                    <AttachedApp app={apps.find(({ id }) => id === report.user_app_id)} />
                  ),
                },
                {
                  title: 'Saved',
                  className: 'text-muted max-md:hidden',
                  cell: (report) => formatRelativeTime(report.created_at),
                },
                {
                  title: 'Type',
                  className: 'text-muted max-lg:hidden',
                  cell: ({ report_type: type }) => REPORT_TYPE_LABELS[type] ?? type,
                },
                {
                  title: 'Actions',
                  isTitleHidden: true,
                  className: 'w-0',
                  cell: (report) => (
                    <ReportActions
                      title={reportDisplayTitle(report)}
                      onChange={(kind) => setChange({ kind, report })}
                      onDelete={() => removal.mutateAsync(report.id)}
                    />
                  ),
                },
              ]}
              rows={saved.slice(0, shown)}
              keyOf={({ id }) => id}
              onOpen={onLoad}
              footer={
                saved.length > shown && (
                  <Button variant="ghost" size="sm" onClick={() => setShown(shown + REPORTS_SHOWN)}>
                    Show more of {formatNumber(saved.length)}
                  </Button>
                )
              }
            />
          </DashboardTablePanel>
          {change && (
            <ReportDialog
              {...change}
              apps={apps}
              recentUserAppIds={saved.flatMap((report) => report.user_app_id ?? [])}
              onClose={() => setChange(null)}
            />
          )}
        </>
      )}
    </QueryView>
  );
}

function ReportTitle({ report }: { report: Report }) {
  const { report_type: type } = report;
  const iconUrl = type === 'app_intelligence' ? appFromReportResult(report)?.iconUrl : null;
  const title = reportDisplayTitle(report);
  return (
    <span className="flex items-center gap-2.5">
      {iconUrl ? (
        <AppPicture src={iconUrl} className="size-8" />
      ) : (
        <IconSquare icon={REPORT_ICONS[type] ?? FileText} />
      )}
      <span className="grid min-w-0">
        <span className="truncate text-body font-medium" title={title}>
          {title}
        </span>
        <span className="truncate text-muted">{formatInputSummary(report)}</span>
      </span>
    </span>
  );
}

function AttachedApp({ app }: { app: UserApp | undefined }) {
  if (!app) return <span className="text-faint">—</span>;
  return (
    <span className="flex items-center gap-2">
      {app.app_icon_url && <AppPicture src={app.app_icon_url} className="size-5" />}
      <span className="truncate">{appTitle(app)}</span>
    </span>
  );
}

type ReportActionsProps = {
  title: string;
  onChange: (kind: Change['kind']) => void;
  onDelete: () => Promise<unknown>;
};

function ReportActions({ title, onChange, onDelete }: ReportActionsProps) {
  const action = { variant: 'ghost', size: 'icon-xs', className: ROW_ACTION } as const;
  return (
    <span className="flex justify-end">
      <Button {...action} aria-label="Rename" title="Rename" onClick={() => onChange('rename')}>
        <Pencil aria-hidden />
      </Button>
      <Button
        {...action}
        aria-label="Attach to app"
        title="Attach to app"
        onClick={() => onChange('attach')}
      >
        <Link2 aria-hidden />
      </Button>
      <ConfirmDialog
        title="Delete this report?"
        description={title}
        run={onDelete}
        trigger={
          <Button {...action} aria-label="Delete report" title="Delete report">
            <Trash2 aria-hidden />
          </Button>
        }
      />
    </span>
  );
}

const NO_APP = '__none__';

type ReportDialogProps = Change & {
  apps: readonly UserApp[];
  recentUserAppIds: readonly string[];
  onClose: () => void;
};

function ReportDialog({ kind, report, apps, recentUserAppIds, onClose }: ReportDialogProps) {
  const [title, setTitle] = useState(report.title);
  const [appId, setAppId] = useState(report.user_app_id ?? NO_APP);
  const save = useReportChange(() =>
    changeReport(
      report.id,
      kind === 'rename'
        ? { title: title.trim() }
        : { user_app_id: appId === NO_APP ? null : appId },
    ),
  );
  return (
    <Dialog open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent>
        <form
          className="contents"
          onSubmit={(event) => {
            event.preventDefault();
            save.mutate(undefined, { onSuccess: onClose });
          }}
        >
          <DialogHeader>
            <DialogTitle>{kind === 'rename' ? 'Rename report' : 'Attach to app'}</DialogTitle>
          </DialogHeader>
          {kind === 'rename' ? (
            <Input
              aria-label="Name"
              value={title}
              onChange={(event) => setTitle(event.target.value)}
            />
          ) : (
            <UserAppSelect
              {...{ apps, recentUserAppIds }}
              value={appId}
              onValueChange={setAppId}
              includeNone
              noneValue={NO_APP}
            />
          )}
          <Failure error={save.error} />
          <DialogAnswers isPending={save.isPending} disabled={!title.trim()}>
            Save
          </DialogAnswers>
        </form>
      </DialogContent>
    </Dialog>
  );
}
