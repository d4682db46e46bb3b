/** Crawls of the project's website, and what each has found. */

import { Play, ShieldCheck } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { SeoProject, SeoSiteAudit } from '#common/seo.ts';
import { Button, Input, SegmentedControl } from '#renderer/ui/controls.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { DeleteButton } from '#renderer/ui/overlays/delete-button.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState, Status, type StatusTone } from '#renderer/ui/states.tsx';
import {
  isAuditActive,
  useDeleteSiteAudit,
  useSiteAudits,
  useStartSiteAudit,
} from '../data/site.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { SeoActionError } from '../workspace/notices.tsx';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { AuditDetail } from './audit-detail.tsx';

const PAGE_LIMITS = ['50', '100', '250', '500'] as const;

export const SeoAuditPanel = () => (
  <SeoProjectGate>{(project) => <Audits project={project} />}</SeoProjectGate>
);

function Audits({ project }: { project: SeoProject }) {
  const query = useSiteAudits(project.id);
  const [url, setUrl] = useState(project.websiteUrl ?? '');
  const [limit, setLimit] = useState<(typeof PAGE_LIMITS)[number]>('100');
  const [chosenId, setChosenId] = useState<string | null>(null);
  const starting = useStartSiteAudit();
  const deleting = useDeleteSiteAudit();
  const isBusy = starting.isPending || query.data?.some(isAuditActive);
  const start = (event: FormEvent) => {
    event.preventDefault();
    starting.mutate(
      { projectId: project.id, url: url.trim(), maxPages: Number(limit) },
      { onSuccess: ({ audit }) => setChosenId(audit.id) },
    );
  };
  const remove = async (id: string) => {
    await deleting.mutateAsync({ id });
    if (id === chosenId) setChosenId(null);
  };
  return (
    <>
      <form onSubmit={start}>
        <PageBar
          actions={
            <Button
              type="submit"
              size="sm"
              disabled={isBusy || url.trim() === ''}
              isBusy={starting.isPending}
            >
              <Play aria-hidden />
              Start audit
            </Button>
          }
        >
          <Input
            aria-label="Start URL"
            inputMode="url"
            placeholder="https://example.com"
            value={url}
            onChange={(event) => setUrl(event.target.value)}
            className="h-7 max-w-80"
          />
          <SegmentedControl
            aria-label="Pages to crawl"
            options={PAGE_LIMITS.map((value) => ({ value, label: `${value} pages` }))}
            value={limit}
            onValueChange={setLimit}
          />
        </PageBar>
      </form>
      <SeoActionError error={starting.error} className="mx-6 mt-4" />
      <QueryView
        query={query}
        loading={<LoadingState size="page" />}
        failure="Couldn't load the audits"
        className="m-6"
        isEmpty={({ length }) => length === 0}
        empty={
          <EmptyState
            tone="plain"
            icon={ShieldCheck}
            title="No audits yet"
            description="Crawl the site to find broken pages, missing titles and descriptions, slow pages and other issues that cost rankings."
          />
        }
      >
        {(audits) => {
          const shownId = chosenId ?? audits[0]?.id;
          return (
            <DashboardPageContent>
              {shownId && <AuditDetail key={shownId} id={shownId} />}
              <AuditHistory {...{ audits, shownId }} onChoose={setChosenId} onDelete={remove} />
            </DashboardPageContent>
          );
        }}
      </QueryView>
    </>
  );
}

type AuditHistoryProps = {
  audits: readonly SeoSiteAudit[];
  shownId: string | undefined;
  onChoose: (id: string) => void;
  onDelete: (id: string) => Promise<void>;
};

function AuditHistory({ audits, shownId, onChoose, onDelete }: AuditHistoryProps) {
  return (
    <DashboardTablePanel title="History">
      <DataTable
        columns={[
          {
            title: 'Started',
            className: 'whitespace-nowrap',
            cell: (audit) => formatCheckTime(audit.createdAt),
          },
          {
            title: 'URL',
            className: 'w-full max-w-0 truncate',
            cell: (audit) => <span title={audit.startUrl}>{audit.startUrl}</span>,
          },
          { title: 'Status', cell: (audit) => <AuditStatus audit={audit} /> },
          { title: 'Pages', numeric: true, cell: (audit) => audit.pagesCrawled },
          { title: 'Health', numeric: true, cell: (audit) => audit.healthScore ?? '—' },
          {
            title: 'Actions',
            isTitleHidden: true,
            cell: (audit) =>
              !isAuditActive(audit) && (
                <DeleteButton
                  label="Delete audit"
                  title="Delete this audit?"
                  description="What it has found goes with it."
                  run={() => onDelete(audit.id)}
                />
              ),
          },
        ]}
        rows={audits}
        keyOf={(audit) => audit.id}
        onOpen={(audit) => onChoose(audit.id)}
        isSelected={(audit) => audit.id === shownId}
      />
    </DashboardTablePanel>
  );
}

const ENDED: Readonly<Record<string, readonly [string, StatusTone]>> = {
  done: ['Done', 'success'],
  failed: ['Failed', 'destructive'],
};

function AuditStatus({ audit }: { audit: SeoSiteAudit }) {
  const [label, tone] = ENDED[audit.status] ?? ['Running', 'info'];
  return <Status tone={tone}>{label}</Status>;
}
