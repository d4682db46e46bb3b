/** Plans for single pages: asked for by keyword, read by whoever writes the page, kept until it is live. */

import { Check, Copy, Sparkles, Trash2 } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input, Textarea } from '#renderer/ui/controls.tsx';
import { useCopy } from '#renderer/ui/copy-button.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { ConfirmAction } from '#renderer/ui/overlays/alert-dialog.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, Spinner, Status } from '#renderer/ui/states.tsx';
import {
  type BriefRequest,
  type PageType,
  type SeoPageBrief,
  useCreatePageBrief,
  useDeletePageBrief,
  usePageBriefMarkdown,
  usePageBriefs,
  usePublishPageBrief,
} from './data/pages.ts';
import { formatCheckTime } from './overview/figures.ts';
import { guessPageType, PAGE_TYPE_LABELS } from './page-types.ts';
import { useSeoProjectContext } from './workspace/context.tsx';
import { SeoActionError } from './workspace/notices.tsx';

/** With what the dialog opens. Without a type the keyword tells it. */
export type PageBriefSeed = Omit<BriefRequest, 'projectId' | 'pageType' | 'notes'> & {
  pageType?: PageType;
};

const PAGE_TYPES = Object.entries(PAGE_TYPE_LABELS).map(([value, label]) => ({
  value: value as PageType,
  label,
}));

type PageBriefDialogProps = { projectId: string; seed: PageBriefSeed | null; onClose: () => void };

export function PageBriefDialog({ projectId, seed, onClose }: PageBriefDialogProps) {
  return (
    <Dialog open={seed !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>Generate page brief</DialogTitle>
          <DialogDescription>
            Title, meta, answer-first opening, outline, honest competitor positioning, CTA and
            screenshot brief — grounded in your listing and who currently ranks.
          </DialogDescription>
        </DialogHeader>
        {seed && <BriefForm {...{ projectId, seed, onClose }} />}
      </DialogContent>
    </Dialog>
  );
}

type BriefFormProps = PageBriefDialogProps & { seed: PageBriefSeed };

function BriefForm({ projectId, seed, onClose }: BriefFormProps) {
  const { navigate } = useSeoProjectContext();
  const [keyword, setKeyword] = useState(seed.keyword);
  const [pageType, setPageType] = useState(seed.pageType ?? guessPageType(seed.keyword));
  const [notes, setNotes] = useState('');
  const creating = useCreatePageBrief();
  const created = creating.data?.brief;
  const generate = (event: FormEvent) => {
    event.preventDefault();
    const wanted = { ...seed, projectId, keyword: keyword.trim(), pageType };
    creating.mutate({ ...wanted, ...(notes.trim() && { notes: notes.trim() }) });
  };
  if (created) {
    return (
      <>
        <Panel tone="success" className="grid gap-1">
          <p className="font-medium">{created.title}</p>
          <p className="text-muted">{created.metaDescription}</p>
        </Panel>
        <DialogFooter>
          <Button type="button" variant="outline" onClick={onClose}>
            Close
          </Button>
          <Button
            type="button"
            onClick={() => {
              onClose();
              navigate('pages');
            }}
          >
            Open in Pages
          </Button>
        </DialogFooter>
      </>
    );
  }
  return (
    <form onSubmit={generate} className="grid gap-3">
      <Field label="Target keyword">
        {(described) => (
          <Input
            {...described}
            autoFocus
            value={keyword}
            onChange={(event) => setKeyword(event.target.value)}
          />
        )}
      </Field>
      <Field label="Page type">
        {(described) => (
          <Choice {...described} options={PAGE_TYPES} value={pageType} onChange={setPageType} />
        )}
      </Field>
      <Field label="Notes (optional)">
        {(described) => (
          <Textarea
            {...described}
            rows={3}
            placeholder="Anything the writer must know — a feature to lead with, a claim to avoid…"
            value={notes}
            onChange={(event) => setNotes(event.target.value)}
          />
        )}
      </Field>
      {seed.complaintMineId && (
        <p className="text-label text-muted">
          Grounded in the reviewer quotes from this complaint cluster.
        </p>
      )}
      <SeoActionError error={creating.error} />
      <DialogFooter>
        <Button type="button" variant="outline" onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" disabled={keyword.trim() === '' || creating.isPending}>
          {creating.isPending ? <Spinner /> : <Sparkles aria-hidden />}
          Generate
        </Button>
      </DialogFooter>
    </form>
  );
}

type PageBriefsPanelProps = { projectId: string; action: ReactNode };

export function PageBriefsPanel({ projectId, action }: PageBriefsPanelProps) {
  const query = usePageBriefs(projectId);
  const deleting = useDeletePageBrief(projectId);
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
            <TableHeader>
              <TableRow>
                <TableHead>Keyword</TableHead>
                <TableHead>Type</TableHead>
                <TableHead>Status</TableHead>
                <TableHead>Created</TableHead>
                <TableHead>
                  <span className="sr-only">Actions</span>
                </TableHead>
              </TableRow>
            </TableHeader>
            <TableBody>
              {briefs.length === 0 && (
                <TableEmpty colSpan={5}>
                  No briefs yet. Generate one from a complaint cluster, a gap keyword, or the button
                  above.
                </TableEmpty>
              )}
              {briefs.map((one) => (
                <TableRow key={one.id} onClick={() => setOpenId(one.id)}>
                  <TableCell className="w-full max-w-0 py-1.5">
                    <span className="block truncate text-body font-medium" title={one.brief.title}>
                      {one.brief.title}
                    </span>
                    <span className="text-caption text-faint">{one.keyword}</span>
                  </TableCell>
                  <TableCell className="whitespace-nowrap">
                    {PAGE_TYPE_LABELS[one.pageType] ?? one.pageType}
                  </TableCell>
                  <TableCell>
                    <BriefStatus brief={one} />
                  </TableCell>
                  <TableCell className="whitespace-nowrap text-muted">
                    {formatCheckTime(one.createdAt)}
                  </TableCell>
                  <TableCell onClick={(event) => event.stopPropagation()}>
                    <ConfirmAction
                      trigger={
                        <Button
                          type="button"
                          variant="ghost"
                          size="icon-sm"
                          aria-label="Delete brief"
                          disabled={deleting.isPending}
                        >
                          <Trash2 aria-hidden />
                        </Button>
                      }
                      title="Delete this brief?"
                      onConfirm={() => deleting.mutate(one.id)}
                    />
                  </TableCell>
                </TableRow>
              ))}
            </TableBody>
          </DashboardTablePanel>
        )}
      </QueryView>
      <SeoActionError error={deleting.error} />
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

function OpenBrief({ id }: { id: string }) {
  return (
    <QueryView
      query={usePageBriefMarkdown(id)}
      failure="Couldn't load this brief"
      dense
      className="m-5 mt-12"
    >
      {({ brief, markdown }) => <BriefText brief={brief} markdown={markdown} />}
    </QueryView>
  );
}

function BriefText({ brief: stored, markdown }: { brief: SeoPageBrief; markdown: string }) {
  const { brief, keyword, pageType, publishedUrl, status } = stored;
  return (
    <>
      <SheetHeader>
        <div className="mb-2 flex gap-2">
          <Badge variant="outline">{PAGE_TYPE_LABELS[pageType] ?? pageType}</Badge>
          <Badge variant="outline">{keyword}</Badge>
        </div>
        <SheetTitle>{brief.title}</SheetTitle>
        <SheetDescription>{brief.metaDescription}</SheetDescription>
      </SheetHeader>
      <div className="grid grid-cols-1 gap-5 px-5 pb-5">
        <PublishForm
          key={publishedUrl}
          id={stored.id}
          publishedUrl={publishedUrl}
          isPublished={status === 'published'}
          markdown={markdown}
        />
        <Section label="H1">{brief.h1}</Section>
        <Section label="Answer first">{brief.answerFirst100Words}</Section>
        <Section label="Outline">
          <ol className="grid list-decimal gap-2 pl-5">
            {brief.outline.map(({ h2, bullets }) => (
              <li key={h2}>
                <span className="font-medium">{h2}</span>
                <ul className="list-disc pl-5 text-muted">
                  {bullets.map((bullet) => (
                    <li key={bullet}>{bullet}</li>
                  ))}
                </ul>
              </li>
            ))}
          </ol>
        </Section>
        {brief.competitorsToInclude.length > 0 && (
          <Section label="Competitors to include">
            <ul className="grid gap-1">
              {brief.competitorsToInclude.map(({ name, honestPositioning }) => (
                <li key={name}>
                  <span className="font-medium">{name}</span> — {honestPositioning}
                </li>
              ))}
            </ul>
          </Section>
        )}
        {brief.secondaryKeywords.length > 0 && (
          <Section label="Secondary keywords">
            <span className="flex flex-wrap gap-1.5">
              {brief.secondaryKeywords.map((one) => (
                <Badge key={one} variant="outline">
                  {one}
                </Badge>
              ))}
            </span>
          </Section>
        )}
        <Section label="FAQ">
          <dl className="grid gap-2">
            {brief.faq.map(({ question, answer }) => (
              <div key={question}>
                <dt className="font-medium">{question}</dt>
                <dd className="text-muted">{answer}</dd>
              </div>
            ))}
          </dl>
        </Section>
        <Section label="CTA">{brief.ctaLine}</Section>
        <Section label="Screenshot">
          <span className="text-muted">{brief.screenshotBrief}</span>
        </Section>
      </div>
    </>
  );
}

const Section = ({ label, children }: { label: string; children: ReactNode }) => (
  <section className="grid gap-1">
    <h3 className="text-label font-medium text-muted">{label}</h3>
    <div>{children}</div>
  </section>
);

type PublishFormProps = {
  id: string;
  publishedUrl: string | null;
  isPublished: boolean;
  markdown: string;
};

function PublishForm({ id, publishedUrl, isPublished, markdown }: PublishFormProps) {
  const [url, setUrl] = useState(publishedUrl ?? '');
  const publishing = usePublishPageBrief();
  const { isCopied, copy } = useCopy(markdown);
  const publish = (event: FormEvent) => {
    event.preventDefault();
    publishing.mutate({ id, publishedUrl: url.trim() || null });
  };
  return (
    <form onSubmit={publish} className="grid gap-2">
      <div className="flex items-center gap-2">
        <Button type="button" variant="outline" disabled={markdown === ''} onClick={copy}>
          {isCopied ? <Check aria-hidden /> : <Copy aria-hidden />}
          {isCopied ? 'Copied' : 'Copy Markdown'}
        </Button>
        <Input
          aria-label="Address of the page"
          inputMode="url"
          placeholder="https://example.com/blog/…"
          value={url}
          onChange={(event) => setUrl(event.target.value)}
        />
        <Button type="submit" disabled={publishing.isPending}>
          {publishing.isPending && <Spinner />}
          {isPublished ? 'Update URL' : 'Mark published'}
        </Button>
      </div>
      <SeoActionError error={publishing.error} />
    </form>
  );
}
