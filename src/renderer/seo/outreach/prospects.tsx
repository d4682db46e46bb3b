import { EyeOff, PenLine, Plus, Radar } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import { capitalized } from '#common/capitalized.ts';
import type { SeoOpportunity } from '#common/seo-outreach.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input } from '#renderer/ui/controls.tsx';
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
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Status } from '#renderer/ui/states.tsx';
import {
  useAddOpportunity,
  useDiscoverOpportunities,
  useDraftPitch,
  useSeoOpportunities,
  useUpdateOpportunity,
} from '../data/link-building.ts';
import { useSeoMailboxes } from '../data/provider.ts';
import { useSeoProjectContext } from '../workspace/context.tsx';
import { SeoActionError } from '../workspace/notices.tsx';

const FILTERS = [
  { value: 'new', label: 'New' },
  { value: 'drafted', label: 'Pitched' },
  { value: 'ignored', label: 'Ignored' },
  { value: 'all', label: 'All pages' },
] as const;

const NO_MAILBOX = 'Connect a mailbox in Settings before drafting outreach.';

type ProspectsProps = { projectId: string; tabs: ReactNode };

export function Prospects({ projectId, tabs }: ProspectsProps) {
  const [filter, setFilter] = useState<(typeof FILTERS)[number]['value']>('new');
  const [url, setUrl] = useState('');
  const query = useSeoOpportunities(projectId, filter === 'all' ? '' : filter);
  const finding = useDiscoverOpportunities();
  const adding = useAddOpportunity();
  const add = (event: FormEvent) => {
    event.preventDefault();
    adding.mutate({ projectId, url: url.trim() }, { onSuccess: () => setUrl('') });
  };
  const found = finding.data?.discovery;
  const mailboxes = useSeoMailboxes();
  const { navigate } = useSeoProjectContext();
  const canSend = mailboxes.data?.some(({ enabled }) => enabled) ?? false;
  return (
    <>
      <PageBar
        actions={
          <Button
            size="sm"
            isBusy={finding.isPending}
            onClick={() => finding.mutate({ projectId })}
          >
            <Radar aria-hidden />
            Find prospects
          </Button>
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
        <form onSubmit={add} className="flex items-center gap-2">
          <Input
            aria-label="Address of a page"
            inputMode="url"
            placeholder="https://blog.example.com/best-apps"
            value={url}
            onChange={(event) => setUrl(event.target.value)}
            className="h-7 w-64"
          />
          <Button
            type="submit"
            variant="soft"
            size="sm"
            disabled={url.trim() === '' || adding.isPending}
          >
            <Plus aria-hidden />
            Add page
          </Button>
        </form>
      </PageBar>
      <PageMeta className="px-6 py-2 tabular-nums">
        {found
          ? `Inspected ${found.pagesInspected} of ${found.candidatesConsidered} candidates · ${found.created} added · ${found.skippedAlreadyLinked} already link to you`
          : "Pages that already rank for your keywords and could plausibly mention you. Discovery reads the SERPs you're already tracking, so it costs nothing extra."}
      </PageMeta>
      <SeoActionError error={finding.error ?? adding.error} className="mx-6 my-3" />
      {mailboxes.data && !canSend && (
        <p className="flex items-center gap-3 border-b border-border px-6 py-2 text-muted">
          {NO_MAILBOX}
          <Button variant="link" size="xs" onClick={() => navigate('settings')}>
            Add mailbox
          </Button>
        </p>
      )}
      <QueryView query={query} failure="Couldn't load prospects" className="m-6">
        {(pages) => (
          <Table className="ui-table-bleed" containerClassName="flex-1" aria-label="Link prospects">
            <TableHeader>
              <TableRow>
                <TableHead>Page</TableHead>
                <TableHead>Type</TableHead>
                <TableHead numeric>Fit</TableHead>
                <TableHead>Contact</TableHead>
                <TableHead>
                  <span className="sr-only">Actions</span>
                </TableHead>
              </TableRow>
            </TableHeader>
            <TableBody>
              {pages.length === 0 && (
                <TableEmpty colSpan={5}>
                  Nothing here yet. Run “Find prospects” once you have a few days of rank data.
                </TableEmpty>
              )}
              {pages.map((page) => (
                <ProspectRow key={page.id} page={page} canSend={canSend} />
              ))}
            </TableBody>
          </Table>
        )}
      </QueryView>
    </>
  );
}

const TYPES: Readonly<Record<string, string>> = {
  listicle: 'List of apps',
  review: 'Review',
  resource_page: 'Resources',
  guest_post: 'Guest post',
  comparison: 'Comparison',
};

function ProspectRow({ page, canSend }: { page: SeoOpportunity; canSend: boolean }) {
  const { id, url, pageTitle, domain, discoveredFromKeyword, opportunityType, status } = page;
  const drafting = useDraftPitch();
  const ignoring = useUpdateOpportunity();
  return (
    <TableRow>
      <TableCell className="w-full max-w-0 py-1.5">
        <a
          href={url}
          target="_blank"
          rel="noreferrer"
          title={pageTitle ?? url}
          className="block truncate rounded-control text-body font-medium underline-offset-4 hover:underline"
        >
          {pageTitle ?? url}
        </a>
        <span className="block truncate text-caption text-faint">
          {domain}
          {discoveredFromKeyword && ` · from “${discoveredFromKeyword}”`}
        </span>
        <SeoActionError error={drafting.error ?? ignoring.error} className="mt-1" />
      </TableCell>
      <TableCell className="whitespace-nowrap">
        {TYPES[opportunityType] ?? opportunityType}
      </TableCell>
      <TableCell numeric>{page.relevanceScore ?? '—'}</TableCell>
      <TableCell className="whitespace-nowrap text-muted">
        {page.contactEmail ?? (page.contactFormUrl ? 'contact form' : 'none found')}
      </TableCell>
      <TableCell className="whitespace-nowrap">
        {status === 'new' ? (
          <>
            <Button
              variant="soft"
              size="xs"
              title={canSend ? undefined : NO_MAILBOX}
              disabled={!canSend}
              isBusy={drafting.isPending}
              onClick={() => drafting.mutate({ id: id })}
              className="pointer-events-auto!"
            >
              <PenLine aria-hidden />
              Draft pitch
            </Button>{' '}
            <Button
              variant="ghost"
              size="icon-xs"
              aria-label="Ignore"
              title="Ignore"
              disabled={ignoring.isPending}
              onClick={() => ignoring.mutate({ id: id, status: 'ignored' })}
            >
              <EyeOff aria-hidden />
            </Button>
          </>
        ) : (
          <Status>{capitalized(status)}</Status>
        )}
      </TableCell>
    </TableRow>
  );
}
