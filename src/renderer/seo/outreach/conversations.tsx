import { type ReactNode, useState } from 'react';
import { capitalized } from '#common/capitalized.ts';
import type { SeoThread } from '#common/seo-outreach.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { Dialog, DialogContent, DialogTitle } from '#renderer/ui/overlays/dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Status, type StatusTone } from '#renderer/ui/states.tsx';
import { useSeoThread, useSeoThreads } from '../data/link-building.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { PitchEditor } from './pitch-editor.tsx';

const TONES: Readonly<Record<SeoThread['status'], StatusTone>> = {
  draft: 'muted',
  queued: 'info',
  sent: 'info',
  replied: 'warning',
  won: 'success',
  lost: 'destructive',
};

const FILTERS = ['all', ...(Object.keys(TONES) as SeoThread['status'][])] as const;

type ConversationsProps = { projectId: string; tabs: ReactNode };

export function Conversations({ projectId, tabs }: ConversationsProps) {
  const [filter, setFilter] = useState<(typeof FILTERS)[number]>('all');
  const [openId, setOpenId] = useState<string | null>(null);
  const query = useSeoThreads(projectId, filter === 'all' ? '' : filter);
  const close = () => setOpenId(null);
  return (
    <>
      <PageBar>
        {tabs}
        <Choice
          size="sm"
          aria-label="Status"
          options={FILTERS.map((value) => ({ value, label: capitalized(value) }))}
          value={filter}
          onChange={setFilter}
        />
      </PageBar>
      <QueryView query={query} failure="Couldn't load conversations" className="m-6">
        {(threads) => (
          <Table className="ui-table-bleed" containerClassName="flex-1" aria-label="Conversations">
            <DataTable
              columns={[
                {
                  title: 'Subject',
                  className: 'w-full max-w-0',
                  cell: (thread) => (
                    <>
                      <span className="block truncate text-body font-medium" title={thread.subject}>
                        {thread.subject}
                      </span>
                      <Failure error={thread.sendError} className="text-caption" />
                    </>
                  ),
                },
                {
                  title: 'Contact',
                  className: 'whitespace-nowrap text-muted',
                  cell: (thread) => thread.contactEmail ?? 'contact form',
                },
                {
                  title: 'Status',
                  cell: (thread) => (
                    <Status tone={TONES[thread.status]}>{capitalized(thread.status)}</Status>
                  ),
                },
                {
                  title: 'Follow-ups',
                  numeric: true,
                  cell: (thread) => (
                    <>
                      {thread.followupCount} / {thread.maxFollowups}
                    </>
                  ),
                },
                {
                  title: 'Last activity',
                  className: 'whitespace-nowrap text-muted',
                  cell: (thread) =>
                    formatCheckTime(thread.lastMessageAt ?? thread.sentAt ?? thread.updatedAt),
                },
              ]}
              rows={threads}
              keyOf={(thread) => thread.id}
              onOpen={(thread) => setOpenId(thread.id)}
              empty="No conversations yet. Draft a pitch from the prospects tab."
            />
          </Table>
        )}
      </QueryView>
      <Dialog open={openId !== null} onOpenChange={(isOpen) => !isOpen && close()}>
        <DialogContent className="max-w-2xl">
          {openId && <OpenConversation key={openId} id={openId} onClose={close} />}
        </DialogContent>
      </Dialog>
    </>
  );
}

function OpenConversation({ id, onClose }: { id: string; onClose: () => void }) {
  const query = useSeoThread(id);
  return (
    <>
      {!query.data && <DialogTitle className="sr-only">Conversation</DialogTitle>}
      <QueryView query={query} dense failure="Couldn't load this conversation">
        {(detail) => <PitchEditor detail={detail} onClose={onClose} />}
      </QueryView>
    </>
  );
}
