/** One audit: how far it is, or what it has found. */

import { useState } from 'react';
import { capitalized } from '#common/capitalized.ts';
import type { AuditIssueCode, AuditPage, AuditSeverity, SeoSiteAuditDetail } from '#common/seo.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { DashboardPanel, DashboardPanelBody } from '#renderer/ui/layout/panel.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { KpiTile, MetricStrip, type StatTone } from '#renderer/ui/layout/tiles.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import {
  FeedbackBanner,
  Progress,
  Skeleton,
  Status,
  type StatusTone,
} from '#renderer/ui/states.tsx';
import { isAuditActive, useSiteAudit } from '../data/site.ts';
import { PageAddress } from '../links-and-domains/page-address.tsx';
import { formatCheckTime } from '../overview/figures.ts';
import { AUDIT_ISSUE_INFO } from './audit-issues.ts';

export function AuditDetail({ id }: { id: string }) {
  return (
    <QueryView query={useSiteAudit(id)} dense loading={<Skeleton className="h-60" />}>
      {(audit) => {
        if (isAuditActive(audit)) return <Crawling audit={audit} />;
        if (audit.status === 'failed') {
          return (
            <FeedbackBanner>{audit.error ?? 'The audit failed. Run it again.'}</FeedbackBanner>
          );
        }
        return <AuditResults audit={audit} />;
      }}
    </QueryView>
  );
}

type AuditProps = { audit: SeoSiteAuditDetail };

function Crawling({ audit: { startUrl, pagesCrawled, maxPages } }: AuditProps) {
  return (
    <DashboardPanel title="Crawling">
      <DashboardPanelBody className="grid gap-2">
        <div className="flex justify-between gap-4 text-label text-muted">
          <span className="truncate" title={startUrl}>
            {startUrl}
          </span>
          <span className="shrink-0 tabular-nums">
            {pagesCrawled} / {maxPages} pages
          </span>
        </div>
        <Progress
          aria-label="Pages crawled"
          value={maxPages > 0 ? (pagesCrawled / maxPages) * 100 : 0}
        />
      </DashboardPanelBody>
    </DashboardPanel>
  );
}

const HEALTHY = 80;
const SICK = 50;

function healthTone(score: number | null): StatTone {
  if (score === null) return 'default';
  if (score >= HEALTHY) return 'success';
  return score >= SICK ? 'warning' : 'destructive';
}

const SEVERITY_TONE: Readonly<Record<AuditSeverity, StatusTone>> = {
  error: 'destructive',
  warning: 'warning',
  notice: 'muted',
};

/** A newer service may find what has no text here. */
const infoOf = (code: AuditIssueCode): { label: string; fix?: string } =>
  AUDIT_ISSUE_INFO[code] ?? { label: code };

function AuditResults({ audit }: AuditProps) {
  const { startUrl, pagesCrawled, finishedAt, healthScore, issueCounts, summary, pages } = audit;
  const [openCode, setOpenCode] = useState<AuditIssueCode | null>(null);
  return (
    <>
      <PageMeta>
        {startUrl} · {pagesCrawled} pages crawled · Finished {formatCheckTime(finishedAt)}
      </PageMeta>
      <MetricStrip>
        <KpiTile label="Health score" value={healthScore ?? '—'} tone={healthTone(healthScore)} />
        <KpiTile
          label="Errors"
          value={issueCounts.error}
          tone={issueCounts.error > 0 ? 'destructive' : 'default'}
        />
        <KpiTile
          label="Warnings"
          value={issueCounts.warning}
          tone={issueCounts.warning > 0 ? 'warning' : 'default'}
        />
        <KpiTile label="Notices" value={issueCounts.notice} />
      </MetricStrip>
      <DashboardTablePanel title="Issues">
        <DataTable
          columns={[
            {
              title: 'Severity',
              className: 'w-28',
              cell: ({ severity }) => (
                <Status tone={SEVERITY_TONE[severity]}>{capitalized(severity)}</Status>
              ),
            },
            {
              title: 'Issue',
              className: 'py-1.5',
              cell: ({ code }) => (
                <>
                  <span className="block text-body font-medium">{infoOf(code).label}</span>
                  <span className="text-muted">{infoOf(code).fix}</span>
                </>
              ),
            },
            { title: 'Pages', numeric: true, cell: ({ count }) => count },
          ]}
          rows={summary}
          keyOf={({ code }) => code}
          onOpen={({ code }) => setOpenCode(code)}
          empty="No issues found."
        />
      </DashboardTablePanel>
      <PagesTable pages={pages} />
      <IssueDialog audit={audit} code={openCode} onClose={() => setOpenCode(null)} />
    </>
  );
}

const PAGES_SHOWN = 100;
const FIRST_ERROR = 400;

function PagesTable({ pages }: { pages: readonly AuditPage[] }) {
  return (
    <DashboardTablePanel
      title="Pages"
      footer={
        pages.length > PAGES_SHOWN && (
          <PageMeta>
            Showing {PAGES_SHOWN} of {pages.length} pages.
          </PageMeta>
        )
      }
    >
      <DataTable
        columns={[
          {
            title: 'URL',
            className: 'w-1/2 max-w-0',
            cell: ({ url, redirectTo }) => (
              <>
                <PageAddress url={url} />
                {redirectTo && (
                  <span className="block truncate text-caption text-faint" title={redirectTo}>
                    → {redirectTo}
                  </span>
                )}
              </>
            ),
          },
          {
            title: 'Status',
            numeric: true,
            cell: ({ status }) =>
              status !== null && status >= FIRST_ERROR ? (
                <span className="text-destructive">{status}</span>
              ) : (
                (status ?? '—')
              ),
          },
          {
            title: 'Response',
            numeric: true,
            cell: ({ responseMs }) => (responseMs === null ? '—' : `${responseMs} ms`),
          },
          {
            title: 'Title',
            className: 'w-1/2 max-w-0 truncate',
            cell: ({ title }) => <span title={title ?? undefined}>{title ?? '—'}</span>,
          },
          { title: 'Words', numeric: true, cell: ({ wordCount }) => wordCount ?? '—' },
          { title: 'Issues', numeric: true, cell: ({ issueCount }) => issueCount },
        ]}
        rows={pages.slice(0, PAGES_SHOWN)}
        keyOf={({ url }) => url}
        empty="No pages could be crawled."
      />
    </DashboardTablePanel>
  );
}

type IssueDialogProps = AuditProps & { code: AuditIssueCode | null; onClose: () => void };

function IssueDialog({ audit, code, onClose }: IssueDialogProps) {
  const info = code && infoOf(code);
  return (
    <Dialog open={code !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-2xl">
        <DialogHeader>
          <DialogTitle>{info?.label}</DialogTitle>
          {info?.fix && <DialogDescription>{info.fix}</DialogDescription>}
        </DialogHeader>
        <ul className="max-h-[60vh] divide-y divide-border overflow-y-auto">
          {audit.issues
            .filter((issue) => issue.code === code)
            .map(({ url, detail }, place) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: one page may have the same issue twice
              <li key={place} className="py-2">
                <PageAddress url={url} />
                {detail && <p className="text-label wrap-anywhere text-muted">{detail}</p>}
              </li>
            ))}
        </ul>
      </DialogContent>
    </Dialog>
  );
}
