/** All plans of pages, until each is live. */

import { type ReactNode, useState } from 'react';
import type { SeoPageBrief } from '#common/seo-outreach.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { DeleteButton } from '#renderer/ui/overlays/delete-button.tsx';
import { Sheet, SheetContent } from '#renderer/ui/overlays/sheet.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Status } from '#renderer/ui/states.tsx';
import { useDeletePageBrief, usePageBriefs } from '../data/pages.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { OpenBrief } from './open-brief.tsx';
import { PAGE_TYPE_LABELS } from './page-types.ts';

type PageBriefsPanelProps = { projectId: string; action: ReactNode };

export function PageBriefsPanel({ projectId, action }: PageBriefsPanelProps) {
  const query = usePageBriefs(projectId);
  const deleting = useDeletePageBrief();
  const [openId, setOpenId] = useState<string | null>(null);
  return (
    <>
      <QueryView query={query} failure="Couldn't load briefs">
        {(briefs) => (
          <DashboardTablePanel
            title="Page briefs"
            description="Every brief is a page that can rank: what to title it, how to open, what to say about competitors, which screenshot to take. Mark it published when it's live so the rank tracker knows."
            action={action}
          >
            <DataTable
              columns={[
                {
                  title: 'Keyword',
                  className: 'w-full max-w-0 py-1.5',
                  cell: (one) => (
                    <>
                      <span
                        className="block truncate text-body font-medium"
                        title={one.brief.title}
                      >
                        {one.brief.title}
                      </span>
                      <span className="text-caption text-faint">{one.keyword}</span>
                    </>
                  ),
                },
                {
                  title: 'Type',
                  className: 'whitespace-nowrap',
                  cell: (one) => PAGE_TYPE_LABELS[one.pageType] ?? one.pageType,
                },
                { title: 'Status', cell: (one) => <BriefStatus brief={one} /> },
                {
                  title: 'Created',
                  className: 'whitespace-nowrap text-muted',
                  cell: (one) => formatCheckTime(one.createdAt),
                },
                {
                  title: 'Actions',
                  isTitleHidden: true,
                  cell: (one) => (
                    <DeleteButton
                      label="Delete brief"
                      title="Delete this brief?"
                      run={() => deleting.mutateAsync({ id: one.id })}
                    />
                  ),
                },
              ]}
              rows={briefs}
              keyOf={(one) => one.id}
              onOpen={(one) => setOpenId(one.id)}
              empty="No briefs yet. Generate one from a complaint cluster, a gap keyword, or the button above."
            />
          </DashboardTablePanel>
        )}
      </QueryView>
      <Sheet open={openId !== null} onOpenChange={(isOpen) => !isOpen && setOpenId(null)}>
        <SheetContent className="sm:max-w-170">
          {openId && <OpenBrief key={openId} id={openId} />}
        </SheetContent>
      </Sheet>
    </>
  );
}

const BriefStatus = ({ brief: { status } }: { brief: SeoPageBrief }) =>
  status === 'published' ? (
    <Status tone="success">Published</Status>
  ) : (
    <Status tone="muted">Draft</Status>
  );
