/** New keywords: those that belong to a phrase, with what the market knows of them. */

import { Lightbulb, Search } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import { counted } from '#common/counted.ts';
import type { SeoKeywordMetrics, SeoProject } from '#common/seo.ts';
import { Button, Checkbox, Input, SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatCurrencyAmount } from '#renderer/ui/formatters.ts';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { stepThroughRows } from '#renderer/ui/layout/row-keys.ts';
import {
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Sparkline } from '#renderer/ui/sparkline.tsx';
import { EmptyState, FeedbackBanner } from '#renderer/ui/states.tsx';
import { useAddSeoKeywords, useKeywordResearch, useTrackedAmong } from '../data/keywords.ts';
import { useIsLocalSeo } from '../mode.ts';
import { usePrice, useTrackingPrice } from '../prices.ts';
import { SeoActionError } from '../workspace/notices.tsx';
import { SeoProjectGate } from '../workspace/project-gate.tsx';
import { listedIn } from './add-keywords.tsx';
import type { Selection } from './keyword-table.tsx';
import { Difficulty, HINTS, Intent } from './metrics.tsx';
import { PickableRow } from './pickable-row.tsx';

const MODES = [
  { value: 'ideas', label: 'Ideas' },
  { value: 'metrics', label: 'Metrics' },
] as const;

export const SeoResearchPanel = () => (
  <SeoProjectGate>{(project) => <Research project={project} />}</SeoProjectGate>
);

function Research({ project }: { project: SeoProject }) {
  const isLocal = useIsLocalSeo();
  const { found, search } = useKeywordResearch(project.id);
  const [mode, setMode] = useState<'ideas' | 'metrics'>(found?.mode ?? 'ideas');
  const [text, setText] = useState(found?.words.join(', ') ?? '');
  const [selection, setSelection] = useState<Selection>(new Set());
  const adding = useAddSeoKeywords();
  const price = usePrice('ideas');
  const trackingPrice = useTrackingPrice(selection.size);
  const tracked = useTrackedAmong(project.id, found?.rows);
  const words = listedIn(text);
  const run = (event: FormEvent) => {
    event.preventDefault();
    setSelection(new Set());
    adding.reset();
    search.mutate({ mode, words });
  };
  const track = () =>
    adding.mutate(
      { projectId: project.id, keywords: [...selection] },
      { onSuccess: () => setSelection(new Set()) },
    );
  const isTracking = selection.size > 0;
  return (
    <div className="ui-fill">
      <PageBar
        actions={
          isTracking && (
            <Button size="sm" title={trackingPrice} isBusy={adding.isPending} onClick={track}>
              Track {counted(selection.size, 'keyword')}
            </Button>
          )
        }
      >
        <form onSubmit={run} className="flex min-w-0 flex-1 items-center gap-2">
          {/* On one machine nobody looks up the figures of given words. */}
          {!isLocal && (
            <SegmentedControl
              aria-label="Search for"
              options={MODES}
              value={mode}
              onValueChange={setMode}
            />
          )}
          <Input
            autoFocus
            aria-label={mode === 'ideas' ? 'Seed phrase' : 'Keywords'}
            placeholder={mode === 'ideas' ? 'tide times' : 'tide times, surf forecast'}
            value={text}
            onChange={(event) => setText(event.target.value)}
            className="h-7 max-w-80"
          />
          <Button
            type="submit"
            size="sm"
            variant={isTracking ? 'outline' : 'default'}
            title={price}
            disabled={words.length === 0}
            isBusy={search.isPending}
          >
            <Search aria-hidden />
            {mode === 'ideas' ? 'Find ideas' : 'Look up'}
          </Button>
        </form>
      </PageBar>
      <SeoActionError error={search.error ?? adding.error} className="mx-6 my-3" />
      {adding.data && (
        <FeedbackBanner tone="success" className="mx-6 my-3">
          {counted(adding.data.added, 'keyword')} added to the rank tracker.
          {adding.data.skipped > 0 && ` ${adding.data.skipped} were there already.`}
        </FeedbackBanner>
      )}
      {found && found.rows.length > 0 ? (
        <>
          {found.note && <p className="px-6 py-2 text-label text-muted">{found.note}</p>}
          <IdeasTable
            rows={found.rows}
            tracked={tracked}
            selection={selection}
            onSelect={setSelection}
          />
        </>
      ) : (
        <EmptyState
          tone="plain"
          icon={Lightbulb}
          title={found ? 'Nothing found' : 'What do people search for?'}
          description={
            found?.note ??
            'Type a phrase that names what you offer: related searches come with how often each is made, and how hard it is to rank for.'
          }
          footer={price}
        />
      )}
    </div>
  );
}

type IdeasTableProps = {
  rows: readonly SeoKeywordMetrics[];
  /** Those that the project has already. */
  tracked: ReadonlySet<string>;
  selection: Selection;
  onSelect: (selection: Selection) => void;
};

function IdeasTable({ rows, tracked, selection, onSelect }: IdeasTableProps) {
  const others = rows.flatMap(({ keyword }) => (tracked.has(keyword) ? [] : keyword));
  const areAllSelected = others.length > 0 && selection.size === others.length;
  const toggle = (keyword: string) => onSelect(selection.symmetricDifference(new Set([keyword])));
  return (
    <Table className="ui-table-bleed" containerClassName="flex-1" aria-label="Keyword ideas">
      <TableHeader>
        <TableRow>
          <TableHead>
            <Checkbox
              aria-label="Select all"
              checked={areAllSelected || (selection.size > 0 && 'indeterminate')}
              onCheckedChange={() => onSelect(new Set(areAllSelected ? [] : others))}
            />
          </TableHead>
          <TableHead>Keyword</TableHead>
          <TableHead>Intent</TableHead>
          <TableHead numeric title={HINTS.volume}>
            Volume
          </TableHead>
          <TableHead>12 months</TableHead>
          <TableHead numeric title={HINTS.difficulty}>
            Difficulty
          </TableHead>
          <TableHead numeric title={HINTS.cpc}>
            CPC
          </TableHead>
        </TableRow>
      </TableHeader>
      <TableBody onKeyDown={(event) => stepThroughRows(event, false)}>
        {rows.map((row) => (
          <PickableRow
            key={row.keyword}
            keyword={row.keyword}
            isTracked={tracked.has(row.keyword)}
            isSelected={selection.has(row.keyword)}
            onToggle={() => toggle(row.keyword)}
          >
            <TableCell>
              <Intent of={row.searchIntent} />
            </TableCell>
            <TableCell numeric>
              {row.searchVolume === null ? '—' : <ShortFigure value={row.searchVolume} />}
            </TableCell>
            <TableCell>
              {row.monthlySearches.length > 1 && <Sparkline values={searchesOf(row)} />}
            </TableCell>
            <TableCell numeric>
              <Difficulty value={row.difficulty} />
            </TableCell>
            <TableCell numeric className="text-muted">
              {formatCurrencyAmount(row.cpc, 'USD')}
            </TableCell>
          </PickableRow>
        ))}
      </TableBody>
    </Table>
  );
}

/** From the oldest month to the newest. */
const searchesOf = ({ monthlySearches }: SeoKeywordMetrics): number[] =>
  monthlySearches
    .toSorted((one, other) => one.year - other.year || one.month - other.month)
    .map(({ searchVolume }) => searchVolume);
