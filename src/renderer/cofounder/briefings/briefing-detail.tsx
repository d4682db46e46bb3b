/** One briefing: what happened, what to do, and then the whole text. */

import { ArrowRight, ChevronDown } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { Components } from 'react-markdown';
import type { Briefing } from '#common/api/runs.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import { useSession } from '#renderer/data/session.ts';
import { appTitle, useProductApps } from '#renderer/data/user-apps.ts';
import { INITIAL_COMPONENTS, Markdown } from '#renderer/ui/chat/markdown.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatDateLong, formatPeriod, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { DashboardPanel, DashboardPanelBody, SectionTitle } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { PendingActions, usePendingActions } from '../actions/pending-actions.tsx';
import { useReport } from '../data/runs.ts';
import { useCofounderBreadcrumb, useCofounderNav } from '../navigation.tsx';
import { appTabLink, categoryName } from './app-tab-link.ts';
import { appsById, cadenceInWords } from './briefing-entry.tsx';
import {
  Alerts,
  EconomicsStrip,
  economicsTiles,
  FigureStrip,
  HealthStrip,
  retentionTiles,
} from './figures.tsx';
import { KnowledgePatchReview } from './knowledge-patch-review.tsx';
import { BriefingTodoList } from './todo-list.tsx';

export function ReportDetailPage({ reportId }: { reportId: string }) {
  const query = useReport(reportId);
  const { data: briefing } = query;
  useCofounderBreadcrumb([
    { label: 'Reports', to: { section: 'reports' } },
    { label: briefing ? formatDateLong(briefing.created_at) : 'Briefing' },
  ]);
  usePageHeaderExtension({
    onRefresh: async () => {
      await query.refetch();
    },
    refreshing: query.isFetching,
  });
  return (
    <DashboardPageContent maxWidth="3xl" className="content-start gap-6 py-8">
      <QueryView query={query} loading={<Placeholder />} failure="Couldn't load the briefing">
        {(found) => <BriefingContent briefing={found} />}
      </QueryView>
    </DashboardPageContent>
  );
}

const Placeholder = () => (
  <>
    <Skeleton className="h-14" />
    <Skeleton className="h-20" />
    <Skeleton className="h-60" />
  </>
);

function BriefingContent({ briefing }: { briefing: Briefing }) {
  const { report } = briefing;
  const appId = briefing.app_id ?? '';
  const pending = usePendingActions({ reportId: briefing.id });
  const economics = report.health.economics;
  const retention = retentionTiles(report.retention);
  const isActionable = pending.actions.length > 0 || report.prioritizedActions.length > 0;
  return (
    <>
      <Heading briefing={briefing} />
      <Alerts {...report} />
      <HealthStrip health={report.health} />
      {report.highlights.length > 0 && (
        <Section title="Highlights">
          <ul className="grid gap-2">
            {report.highlights.map((highlight) => (
              <HighlightEntry
                key={`${highlight.title}${highlight.detail}`}
                appId={appId}
                highlight={highlight}
              />
            ))}
          </ul>
        </Section>
      )}
      {!pending.isEmpty && (
        <Section title="Waiting for you">
          <PendingActions {...pending} />
        </Section>
      )}
      {report.prioritizedActions.length > 0 && (
        <Section title="To do">
          <BriefingTodoList appId={appId} actions={report.prioritizedActions} />
        </Section>
      )}
      <KnowledgePatchReview appId={appId} />
      {economics && economicsTiles(economics).length > 0 && (
        <Section title="Unit economics & runway">
          <EconomicsStrip economics={economics} />
        </Section>
      )}
      {retention.length > 0 && (
        <Section title="Retention">
          <FigureStrip tiles={retention} />
        </Section>
      )}
      {findingsOf(report).map(({ title, items }) => (
        <Section key={title} title={title}>
          <ul className="grid gap-2">
            {items.map(({ name, text }) => (
              <li key={`${name}${text}`} className="grid gap-0.5">
                {name && <span className="font-medium">{name}</span>}
                <span className="text-muted">{text}</span>
              </li>
            ))}
          </ul>
        </Section>
      ))}
      <FullBriefing markdown={report.briefingMarkdown ?? ''} isFolded={isActionable} />
    </>
  );
}

function Heading({ briefing }: { briefing: Briefing }) {
  const { report, cadence, period_from: from, period_to: to, created_at: createdAt } = briefing;
  const { userId } = useSession();
  const appId = briefing.app_id ?? '';
  const app = appsById(useProductApps(userId).data ?? []).get(appId);
  return (
    <header className="grid gap-2">
      <p className="flex flex-wrap items-center gap-x-3 text-label text-muted">
        {app?.app_icon_url && (
          <img src={app.app_icon_url} alt="" className="size-4 rounded-[4px]" />
        )}
        <span className="text-foreground">{app ? appTitle(app) : `App ${appId}`}</span>
        <span>{cadenceInWords(cadence)}</span>
        {from && to && <span>{formatPeriod(from, to)}</span>}
        <time dateTime={createdAt}>{formatRelativeTime(createdAt)}</time>
      </p>
      <h2 className="text-headline text-balance">{report.headline}</h2>
    </header>
  );
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid gap-3">
    <SectionTitle>{title}</SectionTitle>
    {children}
  </section>
);

type Highlight = DailyReport['highlights'][number];

const IMPACT: Readonly<Record<Highlight['impact'], string>> = {
  positive: 'border-success bg-success/5',
  negative: 'border-destructive bg-destructive/5',
  opportunity: 'border-info bg-info/5',
  neutral: 'border-strong bg-card',
};

function HighlightEntry({ appId, highlight }: { appId: string; highlight: Highlight }) {
  const { title, detail, impact, category } = highlight;
  const { openLink } = useCofounderNav();
  const link = openLink && appTabLink(appId, category);
  return (
    <li className={cx('grid gap-0.5 rounded-r-control border-l-2 px-4 py-2.5', IMPACT[impact])}>
      <p className="flex justify-between gap-4 font-medium">
        {title}
        {category && !link && (
          <span className="text-caption font-normal text-faint">{categoryName(category)}</span>
        )}
        {link && (
          <Button variant="ghost" size="xs" onClick={() => openLink(link.target)}>
            {link.label}
            <ArrowRight aria-hidden />
          </Button>
        )}
      </p>
      <p className="text-muted">{detail}</p>
    </li>
  );
}

type Finding = { name: string; text: string };

/** What else the briefing holds, a group a subject. */
function findingsOf(report: DailyReport): { title: string; items: Finding[] }[] {
  const sentence = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' · ');
  const groups = [
    {
      title: 'Competitors',
      items: report.competitorMoves.map(({ competitor, change, meaning }) => ({
        name: competitor ?? '',
        text: sentence(change, meaning),
      })),
    },
    {
      title: 'Reviews',
      items: report.reviewSignals.map(({ theme, evidence, suggestion }) => ({
        name: theme ?? '',
        text: sentence(evidence, suggestion),
      })),
    },
    {
      title: 'Keywords',
      items: report.keywordMovers.map(({ keyword, change, meaning }) => ({
        name: keyword ?? '',
        text: sentence(change, meaning),
      })),
    },
    {
      title: 'Localization',
      items: report.localization.map(({ locale, reason, suggestion }) => ({
        name: locale ?? '',
        text: sentence(reason, suggestion),
      })),
    },
    {
      title: 'Specialists',
      items: report.specialistReports.map(({ title, summary }) => ({ name: title, text: summary })),
    },
    {
      title: 'Forecasts',
      items: report.forecasts.map(({ expected }) => ({ name: '', text: expected })),
    },
  ];
  return groups
    .map(({ title, items }) => ({ title, items: items.filter(({ text }) => text) }))
    .filter(({ items }) => items.length > 0);
}

/** Models write the headings of a briefing as bold lines. */
const BRIEFING_MARKDOWN_COMPONENTS: Partial<Components> = {
  ...INITIAL_COMPONENTS,
  p: ({ node, children }) => {
    const [only, ...others] = node?.children ?? [];
    const isHeading = only?.type === 'element' && only.tagName === 'strong' && others.length === 0;
    return isHeading ? <h3 className="font-semibold">{children}</h3> : <p>{children}</p>;
  },
  hr: () => <hr />,
};

function FullBriefing({ markdown, isFolded }: { markdown: string; isFolded: boolean }) {
  const [chosen, setChosen] = useState<boolean | null>(null);
  const isOpen = chosen ?? !isFolded;
  if (!markdown) return null;
  return (
    <DashboardPanel
      title="Full briefing"
      divided={isOpen}
      action={
        isFolded && (
          <Button
            variant="ghost"
            size="xs"
            aria-expanded={isOpen}
            onClick={() => setChosen(!isOpen)}
          >
            {isOpen ? 'Hide' : 'Read'}
            <ChevronDown aria-hidden className={cx(isOpen && 'rotate-180')} />
          </Button>
        )
      }
    >
      {isOpen && (
        <DashboardPanelBody>
          <Markdown components={BRIEFING_MARKDOWN_COMPONENTS}>{markdown}</Markdown>
        </DashboardPanelBody>
      )}
    </DashboardPanel>
  );
}
