/** Links that the owner has earned, rechecked by the hosted service. */

import { RefreshCw } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import { capitalized } from '#common/capitalized.ts';
import type { SeoBacklink } from '#common/seo-outreach.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { DeleteButton } from '#renderer/ui/overlays/delete-button.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Status, type StatusTone } from '#renderer/ui/states.tsx';
import {
  useAddBacklink,
  useRemoveBacklink,
  useSeoBacklinks,
  useVerifyBacklink,
} from '../data/link-building.ts';
import { formatCheckTime } from '../overview/figures.ts';
import { SeoActionError } from '../workspace/notices.tsx';
import { PageAddress } from './page-address.tsx';

const FILTERS = [
  { value: 'all', label: 'All links' },
  { value: 'live', label: 'Live' },
  { value: 'changed', label: 'Changed' },
  { value: 'lost', label: 'Lost' },
  { value: 'pending', label: 'Pending' },
] as const;

const TONES: Readonly<Record<SeoBacklink['status'], StatusTone>> = {
  live: 'success',
  changed: 'warning',
  lost: 'destructive',
  pending: 'muted',
};

export function TrackedLinks({ projectId, tabs }: { projectId: string; tabs: ReactNode }) {
  const [filter, setFilter] = useState<(typeof FILTERS)[number]['value']>('all');
  const [url, setUrl] = useState('');
  const query = useSeoBacklinks(projectId, filter === 'all' ? '' : filter);
  const adding = useAddBacklink();
  const add = (event: FormEvent) => {
    event.preventDefault();
    adding.mutate({ projectId, sourceUrl: url.trim() }, { onSuccess: () => setUrl('') });
  };
  return (
    <>
      <PageBar
        actions={
          <form onSubmit={add} className="flex items-center gap-2">
            <Input
              aria-label="Page that links to you"
              inputMode="url"
              placeholder="https://blog.example.com/best-apps"
              value={url}
              onChange={(event) => setUrl(event.target.value)}
              className="h-7 w-64"
            />
            <Button type="submit" size="sm" disabled={url.trim() === '' || adding.isPending}>
              Track link
            </Button>
          </form>
        }
      >
        {tabs}
        <Choice
          size="sm"
          aria-label="Status"
          options={FILTERS}
          value={filter}
          onChange={setFilter}
        />
      </PageBar>
      <PageMeta className="px-6 py-2">Links you earned, rechecked on a schedule.</PageMeta>
      <SeoActionError error={adding.error} className="mx-6 my-3" />
      <QueryView query={query} failure="Couldn't load backlinks" className="m-6">
        {(links) => (
          <Table className="ui-table-bleed" containerClassName="flex-1" aria-label="Tracked links">
            <TableHeader>
              <TableRow>
                <TableHead>Source</TableHead>
                <TableHead>Anchor</TableHead>
                <TableHead>Status</TableHead>
                <TableHead>Rel</TableHead>
                <TableHead>Checked</TableHead>
                <TableHead>
                  <span className="sr-only">Actions</span>
                </TableHead>
              </TableRow>
            </TableHeader>
            <TableBody>
              {links.length === 0 && (
                <TableEmpty colSpan={6}>
                  No backlinks tracked yet. Won outreach lands here automatically, or paste a URL
                  above.
                </TableEmpty>
              )}
              {links.map((link) => (
                <BacklinkRow key={link.id} link={link} />
              ))}
            </TableBody>
          </Table>
        )}
      </QueryView>
    </>
  );
}

function BacklinkRow({ link }: { link: SeoBacklink }) {
  const verifying = useVerifyBacklink();
  const removing = useRemoveBacklink();
  return (
    <TableRow>
      <TableCell className="w-full max-w-0 py-1.5">
        <PageAddress url={link.sourceUrl} />
        <span className="block truncate text-caption text-faint">→ {link.targetUrl}</span>
        <Failure error={verifying.error} />
      </TableCell>
      <TableCell className="max-w-40 truncate">{link.anchorText ?? '—'}</TableCell>
      <TableCell>
        <Status tone={TONES[link.status]}>{capitalized(link.status)}</Status>
        <Failure error={link.verifyError} className="block max-w-48 text-caption" />
      </TableCell>
      <TableCell className="text-muted">{link.relAttributes.join(' ') || 'follow'}</TableCell>
      <TableCell className="whitespace-nowrap text-muted">
        {formatCheckTime(link.lastVerifiedAt)}
      </TableCell>
      <TableCell className="whitespace-nowrap">
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label="Recheck"
          isBusy={verifying.isPending}
          onClick={() => verifying.mutate({ id: link.id })}
        >
          <RefreshCw aria-hidden />
        </Button>
        <DeleteButton
          label="Stop tracking"
          title="Stop tracking this backlink?"
          description="It stops being checked."
          confirmLabel="Stop tracking"
          run={() => removing.mutateAsync({ id: link.id })}
        />
      </TableCell>
    </TableRow>
  );
}
