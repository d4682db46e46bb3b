/** A stored report on a domain, and the way to one of any other. Only an analysis asks the provider. */

import { Globe, RefreshCw } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import type { DomainReportKind, SeoDomainReport, SeoProject } from '#common/seo.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { useDomainReport, useRunDomainReport } from '../data/site.ts';
import { DomainIcon } from '../overview/domain-icon.tsx';
import { formatCheckTime } from '../overview/figures.ts';
import { usePrice } from '../prices.ts';
import { useSeoProjectContext } from '../workspace/context.tsx';
import { SeoActionError } from '../workspace/notices.tsx';

type DomainReportViewProps<Kind extends DomainReportKind> = {
  kind: Kind;
  project: SeoProject;
  /** What a report will tell, and how it is called. */
  description: string;
  name: string;
  /** Before the domain's field. */
  tabs?: ReactNode;
  children: (report: SeoDomainReport<Kind>, openDomain: (domain: string) => void) => ReactNode;
};

export function DomainReportView<Kind extends DomainReportKind>(
  props: DomainReportViewProps<Kind>,
) {
  const { kind, project, description, name, tabs, children } = props;
  const { screen, domain, navigate } = useSeoProjectContext();
  const query = useDomainReport(kind, project.id, domain);
  const running = useRunDomainReport(kind);
  const price = usePrice(kind);
  const report = query.data?.report;
  const shown = report?.domain ?? (domain || project.websiteDomain);
  const open = (next: string) => {
    running.reset();
    navigate(screen, { domain: next || undefined });
  };
  const analyze = (refresh: boolean) => running.mutate({ projectId: project.id, domain, refresh });
  return (
    <>
      <PageBar
        actions={
          report && (
            <Button
              variant="outline"
              size="sm"
              title={`Fetched ${formatCheckTime(report.fetchedAt)}. ${price}`}
              isBusy={running.isPending}
              onClick={() => analyze(true)}
            >
              <RefreshCw aria-hidden />
              Refresh
            </Button>
          )
        }
      >
        {tabs}
        <DomainLookup key={domain} {...{ project, domain, shown }} onOpen={open} />
        <RecentDomains
          domains={[
            ...(domain && project.websiteDomain ? [project.websiteDomain] : []),
            ...(query.data?.recent.map((one) => one.domain) ?? []),
          ].filter((one) => one !== shown)}
          onOpen={(one) => open(one === project.websiteDomain ? '' : one)}
        />
      </PageBar>
      <SeoActionError error={running.error} className="mx-6 mt-4" />
      {report?.isPartial && (
        <FeedbackBanner tone="warning" className="mx-6 mt-4">
          Some lists of this report couldn't be loaded and are empty. Refresh it to try again.
        </FeedbackBanner>
      )}
      <QueryView
        query={query}
        loading={<LoadingState size="page" />}
        className="m-6"
        isEmpty={(data) => data.report === null}
        empty={
          <EmptyState
            tone="plain"
            icon={Globe}
            title={shown ? `No ${name} for ${shown} yet` : 'Add a website to this project'}
            description={description}
            footer={shown && price}
            action={
              shown && (
                <Button size="sm" isBusy={running.isPending} onClick={() => analyze(false)}>
                  Analyze {shown}
                </Button>
              )
            }
          />
        }
      >
        {(data) => data.report && children(data.report as SeoDomainReport<Kind>, open)}
      </QueryView>
    </>
  );
}

type DomainLookupProps = {
  project: SeoProject;
  domain: string;
  onOpen: (domain: string) => void;
};

function DomainLookup({ project, domain, onOpen }: DomainLookupProps) {
  const [text, setText] = useState(domain);
  const lookUp = (event: FormEvent) => {
    event.preventDefault();
    onOpen(text.trim());
  };
  return (
    <form onSubmit={lookUp} className="flex items-center gap-2">
      <Input
        aria-label="Domain"
        inputMode="url"
        placeholder={project.websiteDomain ?? 'example.com'}
        value={text}
        onChange={(event) => setText(event.target.value)}
        className="h-7 w-48"
      />
      <Button type="submit" variant="soft" size="sm">
        Look up
      </Button>
    </form>
  );
}

const MOST_RECENT = 8;

type RecentDomainsProps = { domains: readonly string[]; onOpen: (domain: string) => void };

/** As many as the bar has room for. */
function RecentDomains({ domains, onOpen }: RecentDomainsProps) {
  if (domains.length === 0) return null;
  return (
    <ul
      aria-label="Recent"
      className="flex h-7 min-w-0 flex-1 basis-40 flex-wrap gap-1 overflow-hidden"
    >
      {[...new Set(domains)].slice(0, MOST_RECENT).map((domain) => (
        <li key={domain}>
          <Button variant="ghost" size="sm" onClick={() => onOpen(domain)}>
            <DomainIcon domain={domain} />
            {domain}
          </Button>
        </li>
      ))}
    </ul>
  );
}
