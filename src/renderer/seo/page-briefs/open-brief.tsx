/** One plan as its writer needs it. */

import { Check, Copy } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import type { SeoPageBrief } from '#common/seo-outreach.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { useCopy } from '#renderer/ui/copy-button.tsx';
import { SheetDescription, SheetHeader, SheetTitle } from '#renderer/ui/overlays/sheet.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { usePageBriefMarkdown, usePublishPageBrief } from '../data/pages.ts';
import { SeoActionError } from '../workspace/notices.tsx';
import { PAGE_TYPE_LABELS } from './page-types.ts';

export function OpenBrief({ id }: { id: string }) {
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
    publishing.mutate({ id, status: 'published', publishedUrl: url.trim() || null });
  };
  return (
    <form onSubmit={publish} className="grid gap-2">
      <div className="flex items-center gap-2">
        <Button variant="outline" disabled={markdown === ''} onClick={copy}>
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
        <Button type="submit" isBusy={publishing.isPending}>
          {isPublished ? 'Update URL' : 'Mark published'}
        </Button>
      </div>
      <SeoActionError error={publishing.error} />
    </form>
  );
}
