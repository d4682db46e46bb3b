/** One run: its themes, the searches to track and the pages to write. */

import { FileText } from 'lucide-react';
import { useState } from 'react';
import { capitalized } from '#common/capitalized.ts';
import type { SeoComplaintCluster, SeoComplaintMine } from '#common/seo-outreach.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { DashboardPageContent, PageMeta } from '#renderer/ui/layout/page.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { Badge, type BadgeVariant, EmptyState } from '#renderer/ui/states.tsx';
import { isMining, useComplaintMine, useTrackComplaintQueries } from '../data/pages.ts';
import type { Selection } from '../keywords/keyword-table.tsx';
import { formatCheckTime } from '../overview/figures.ts';
import { PageBriefDialog, type PageBriefSeed } from '../page-briefs/brief-dialog.tsx';
import { PAGE_TYPE_LABELS } from '../page-briefs/page-types.ts';
import { SeoActionError } from '../workspace/notices.tsx';

type MineDetailProps = { mineId: string; projectId: string };

export function MineDetail({ mineId, projectId }: MineDetailProps) {
  return (
    <QueryView
      query={useComplaintMine(mineId)}
      failure="Couldn't load this run"
      dense
      className="m-6"
    >
      {(mine) => {
        if (isMining(mine)) {
          return (
            <p role="status" className="flex items-center gap-2.5 p-6 text-muted">
              <Spinner className="text-info" />
              Reading reviews for {mine.apps.map(({ name }) => name).join(', ')}…
            </p>
          );
        }
        if (mine.status === 'failed') {
          return (
            <Panel tone="destructive" className="m-6">
              <p className="font-medium">This run failed.</p>
              <p className="text-muted">{mine.error ?? 'Unknown error.'}</p>
            </Panel>
          );
        }
        if (mine.clusters.length === 0) {
          const why = mine.error ?? 'No recurring complaints in these reviews.';
          return <EmptyState tone="plain" title={why} />;
        }
        return <Themes mine={mine} projectId={projectId} />;
      }}
    </QueryView>
  );
}

function Themes({ mine, projectId }: { mine: SeoComplaintMine; projectId: string }) {
  const { clusters, apps, reviewCount, finishedAt } = mine;
  const [selection, setSelection] = useState<Selection>(new Set());
  const [seed, setSeed] = useState<PageBriefSeed | null>(null);
  const tracking = useTrackComplaintQueries();
  const all = new Set(clusters.flatMap(({ searchQueries }) => searchQueries));
  const areAllSelected = selection.size === all.size;
  return (
    <DashboardPageContent>
      <div className="flex flex-wrap items-center gap-x-4 gap-y-2">
        {apps.map((app) => (
          <span key={`${app.platform} ${app.appId}`} className="flex items-center gap-1.5">
            {app.iconUrl && <img src={app.iconUrl} alt="" className="size-4 rounded-[4px]" />}
            {app.name} <span className="text-faint">({app.lowRatingCount})</span>
          </span>
        ))}
        <PageMeta className="ml-auto">
          {reviewCount} low-rated reviews · {formatCheckTime(finishedAt)}
        </PageMeta>
      </div>
      <div className="flex items-center gap-2">
        <span className="mr-auto text-muted tabular-nums">
          {selection.size} of {all.size} queries selected
        </span>
        <Button
          variant="ghost"
          size="sm"
          onClick={() => setSelection(areAllSelected ? new Set() : all)}
        >
          {areAllSelected ? 'Clear' : 'Select all'}
        </Button>
        <Button
          variant="soft"
          size="sm"
          disabled={selection.size === 0}
          isBusy={tracking.isPending}
          onClick={() =>
            tracking.mutate(
              { id: mine.id, queries: [...selection] },
              { onSuccess: () => setSelection(new Set()) },
            )
          }
        >
          Track {selection.size > 0 && selection.size}
        </Button>
      </div>
      <SeoActionError error={tracking.error} />
      <div className="grid gap-4 xl:grid-cols-2">
        {clusters.map((cluster, clusterIndex) => (
          <ClusterCard
            key={cluster.theme}
            cluster={cluster}
            selection={selection}
            onToggle={(query) => setSelection(selection.symmetricDifference(new Set([query])))}
            onBrief={() =>
              setSeed({
                keyword: cluster.searchQueries[0] ?? cluster.theme,
                pageType: cluster.suggestedPageType,
                sourceKind: 'complaint',
                complaintMineId: mine.id,
                clusterIndex,
              })
            }
          />
        ))}
      </div>
      <PageBriefDialog projectId={projectId} seed={seed} onClose={() => setSeed(null)} />
    </DashboardPageContent>
  );
}

const FREQUENCY: Readonly<Record<string, BadgeVariant>> = {
  high: 'destructive',
  medium: 'warning',
};

const SHOWN_QUOTES = 3;

type ClusterCardProps = {
  cluster: SeoComplaintCluster;
  selection: Selection;
  onToggle: (query: string) => void;
  onBrief: () => void;
};

function ClusterCard({ cluster, selection, onToggle, onBrief }: ClusterCardProps) {
  const { theme, suggestedPageType, apps, frequency, quotes, searchQueries } = cluster;
  return (
    <Panel tone="default" className="flex flex-col gap-3">
      <header className="flex items-start justify-between gap-3">
        <div>
          <h3 className="font-semibold">{theme}</h3>
          <p className="text-label text-muted">
            {[PAGE_TYPE_LABELS[suggestedPageType], apps.join(', ')].filter(Boolean).join(' · ')}
          </p>
        </div>
        <Badge variant={FREQUENCY[frequency.toLowerCase()] ?? 'muted'}>
          {capitalized(frequency)}
        </Badge>
      </header>
      {quotes.length > 0 && (
        <ul className="grid gap-1.5 border-l-2 border-strong pl-3 text-label text-muted">
          {[...new Set(quotes)].slice(0, SHOWN_QUOTES).map((quote) => (
            <li key={quote}>“{quote}”</li>
          ))}
        </ul>
      )}
      <div className="flex flex-wrap gap-1.5">
        {searchQueries.map((query) => (
          <Button
            key={query}
            variant={selection.has(query) ? 'soft' : 'outline'}
            size="xs"
            aria-pressed={selection.has(query)}
            onClick={() => onToggle(query)}
          >
            {query}
          </Button>
        ))}
      </div>
      <Button variant="ghost" size="sm" onClick={onBrief} className="mt-auto self-end">
        <FileText aria-hidden />
        Generate brief
      </Button>
    </Panel>
  );
}
