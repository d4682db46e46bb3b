import { type ReactNode, useState } from 'react';
import { capitalized } from '#common/capitalized.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Dialog, DialogContent, DialogTitle } from '#renderer/ui/overlays/dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Status, type StatusTone } from '#renderer/ui/states.tsx';
import { type SeoThread, useSeoThread, useSeoThreads } from '../data/link-building.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { stepThroughRows } from '../row-keys.ts';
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
            <TableHeader>
              <TableRow>
                <TableHead>Subject</TableHead>
                <TableHead>Contact</TableHead>
                <TableHead>Status</TableHead>
                <TableHead numeric>Follow-ups</TableHead>
                <TableHead>Last activity</TableHead>
              </TableRow>
            </TableHeader>
            <TableBody onKeyDown={(event) => stepThroughRows(event, false)}>
              {threads.length === 0 && (
                <TableEmpty colSpan={5}>
                  No conversations yet. Draft a pitch from the prospects tab.
                </TableEmpty>
              )}
              {threads.map((thread) => (
                <TableRow key={thread.id} onClick={() => setOpenId(thread.id)}>
                  <TableCell className="w-full max-w-0">
                    <span className="block truncate text-body font-medium" title={thread.subject}>
                      {thread.subject}
                    </span>
                    <Failure error={thread.sendError} className="text-caption" />
                  </TableCell>
                  <TableCell className="whitespace-nowrap text-muted">
                    {thread.contactEmail ?? 'contact form'}
                  </TableCell>
                  <TableCell>
                    <Status tone={TONES[thread.status]}>{capitalized(thread.status)}</Status>
                  </TableCell>
                  <TableCell numeric>
                    {thread.followupCount} / {thread.maxFollowups}
                  </TableCell>
                  <TableCell className="whitespace-nowrap text-muted">
                    {formatCheckTime(thread.lastMessageAt ?? thread.sentAt ?? thread.updatedAt)}
                  </TableCell>
                </TableRow>
              ))}
            </TableBody>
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
