/** Who else ranks for the project's searches, and for which others the project could. */

import { Plus, Radar, RefreshCw, Trash2 } from 'lucide-react';
import { type FormEvent, useState } from 'react';
import type { SeoCompetitor, SeoKeywordGap, SeoProject } from '#bridge/seo.ts';
import { counted } from '#common/counted.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, Input, SegmentedControl } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { PageBar, Pane } from '#renderer/ui/layout/bar.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { formatCurrencyAmount } from '#renderer/ui/money.ts';
import { ConfirmAction } from '#renderer/ui/overlays/alert-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { EmptyState, LoadingState, Spinner } from '#renderer/ui/states.tsx';
import {
  useAddSeoCompetitor,
  useAnalyzeCompetitor,
  useRemoveSeoCompetitor,
  useSeoCompetitors,
  useSeoGaps,
  useTrackGapKeywords,
} from '../data/competitors.ts';
import type { Selection } from '../keywords/keyword-table.tsx';
import { Difficulty, HINTS } from '../keywords/metrics.tsx';
import { PickableRow } from '../keywords/pickable-row.tsx';
import { DomainIcon } from '../overview/domain-icon.tsx';
import { formatCheckTime, formatPosition } from '../overview/figures.ts';
import { stepThroughRows } from '../row-keys.ts';
import { SeoActionError } from './notices.tsx';
import { SeoProjectGate } from './project-gate.tsx';

export const SeoCompetitorsPanel = () => (
  <SeoProjectGate>{(project) => <Competitors project={project} />}</SeoProjectGate>
);

function Competitors({ project }: { project: SeoProject }) {
  const query = useSeoCompetitors(project.id);
  const [chosenId, setChosenId] = useState<string | null>(null);
  return (
    <QueryView
      query={query}
      loading={<LoadingState size="page" />}
      failure="Couldn't load your competitors"
      className="m-6"
    >
      {(competitors) => {
        const chosen = competitors.find(({ id }) => id === chosenId) ?? null;
        return (
          <div className="flex min-h-0 flex-1">
            <Pane side="left" title="Competitors">
              <AddCompetitor projectId={project.id} onAdded={setChosenId} />
              {competitors.length > 0 && (
                <ul className="grid gap-px p-2 pl-4">
                  <Entry isChosen={!chosen} onChoose={() => setChosenId(null)}>
                    All competitors
                  </Entry>
                  {competitors.map((one) => (
                    <Entry
                      key={one.id}
                      isChosen={one === chosen}
                      onChoose={() => setChosenId(one.id)}
                    >
                      <DomainIcon domain={one.domain} />
                      <span className="truncate" title={one.domain}>
                        {one.label ?? one.domain}
                      </span>
                      <span
                        className="ml-auto text-caption text-faint tabular-nums"
                        title={`Ranks for ${counted(one.overlapKeywords, 'keyword')} of yours`}
                      >
                        {one.overlapKeywords}
                      </span>
                    </Entry>
                  ))}
                </ul>
              )}
            </Pane>
            {competitors.length === 0 ? (
              <EmptyState
                tone="plain"
                icon={Radar}
                title="No competitors yet"
                description="Scans find those that rank for your keywords. Add the domain of one to see for which searches it ranks and you don't."
              />
            ) : (
              <Gaps key={chosen?.id} {...{ project, competitors, chosen }} />
            )}
          </div>
        );
      }}
    </QueryView>
  );
}

type EntryProps = { isChosen: boolean; onChoose: () => void; children: React.ReactNode };

const Entry = ({ isChosen, onChoose, children }: EntryProps) => (
  <li>
    <button
      type="button"
      aria-pressed={isChosen}
      onClick={onChoose}
      className={cx(
        'flex h-8 w-full items-center gap-2 rounded-control px-2 text-left transition-colors hover:bg-muted',
        isChosen && 'bg-selected',
      )}
    >
      {children}
    </button>
  </li>
);

type AddCompetitorProps = { projectId: string; onAdded: (id: string) => void };

function AddCompetitor({ projectId, onAdded }: AddCompetitorProps) {
  const [domain, setDomain] = useState('');
  const adding = useAddSeoCompetitor();
  const add = (event: FormEvent) => {
    event.preventDefault();
    adding.mutate(
      { projectId, domain: domain.trim() },
      {
        onSuccess: ({ id }) => {
          setDomain('');
          onAdded(id);
        },
      },
    );
  };
  return (
    <form onSubmit={add} className="grid gap-2 border-b border-border p-3 pl-4">
      <div className="flex items-center gap-2">
        <Input
          aria-label="Domain"
          inputMode="url"
          placeholder="competitor.com"
          value={domain}
          onChange={(event) => setDomain(event.target.value)}
          className="h-7"
        />
        <Button
          type="submit"
          variant="soft"
          size="icon-sm"
          aria-label="Add competitor"
          disabled={domain.trim() === '' || adding.isPending}
        >
          {adding.isPending ? <Spinner /> : <Plus aria-hidden />}
        </Button>
      </div>
      {adding.error && (
        <p role="alert" className="text-label text-destructive">
          {adding.error.message}
        </p>
      )}
    </form>
  );
}

const MODES = [
  { value: 'gaps', label: 'Gaps', title: 'They rank, you do not' },
  { value: 'all', label: 'All keywords' },
] as const;

const VOLUMES = [
  { value: '0', label: 'Any volume' },
  { value: '100', label: '100+ searches' },
  { value: '1000', label: '1,000+ searches' },
  { value: '10000', label: '10,000+ searches' },
] as const;

type GapsProps = {
  project: SeoProject;
  competitors: readonly SeoCompetitor[];
  /** None stands for all of them. */
  chosen: SeoCompetitor | null;
};

function Gaps({ project, competitors, chosen }: GapsProps) {
  const [mode, setMode] = useState<'gaps' | 'all'>('gaps');
  const [minVolume, setMinVolume] = useState<(typeof VOLUMES)[number]['value']>('0');
  const [selection, setSelection] = useState<Selection>(new Set());
  const analyzing = useAnalyzeCompetitor();
  const removing = useRemoveSeoCompetitor();
  const tracking = useTrackGapKeywords();
  const query = useSeoGaps({
    project: project.id,
    mode,
    competitor: chosen?.id,
    minVolume: Number(minVolume) || undefined,
  });
  const nearest = chosen ?? competitors[0];
  const isAnalyzed = (chosen ? [chosen] : competitors).some((one) => one.lastAnalyzedAt);
  return (
    <div className="ui-fill flex-1">
      <PageBar
        actions={
          selection.size > 0 ? (
            <Button
              type="button"
              size="sm"
              disabled={tracking.isPending}
              onClick={() =>
                tracking.mutate(
                  { projectId: project.id, keywords: [...selection] },
                  { onSuccess: () => setSelection(new Set()) },
                )
              }
            >
              {tracking.isPending && <Spinner />}
              Track {counted(selection.size, 'keyword')}
            </Button>
          ) : (
            chosen && (
              <>
                {chosen.lastAnalyzedAt && (
                  <Button
                    type="button"
                    variant="outline"
                    size="sm"
                    title={`Analyzed ${formatCheckTime(chosen.lastAnalyzedAt)}`}
                    disabled={analyzing.isPending}
                    onClick={() => analyzing.mutate(chosen.id)}
                  >
                    {analyzing.isPending ? <Spinner /> : <RefreshCw aria-hidden />}
                    Analyze again
                  </Button>
                )}
                <ConfirmAction
                  trigger={
                    <Button
                      type="button"
                      variant="ghost"
                      size="icon-sm"
                      aria-label="Remove competitor"
                      disabled={removing.isPending}
                    >
                      <Trash2 aria-hidden />
                    </Button>
                  }
                  title={`Remove ${chosen.domain}?`}
                  description="Its keywords go too. Those that you track stay."
                  confirmLabel="Remove"
                  onConfirm={() => removing.mutate(chosen.id)}
                />
              </>
            )
          )
        }
      >
        <SegmentedControl
          aria-label="Keywords"
          options={MODES}
          value={mode}
          onValueChange={setMode}
        />
        <Choice
          size="sm"
          aria-label="Least volume"
          options={VOLUMES}
          value={minVolume}
          onChange={setMinVolume}
        />
      </PageBar>
      <SeoActionError
        error={analyzing.error ?? removing.error ?? tracking.error}
        className="mx-6 my-3"
      />
      <QueryView
        query={query}
        failure="Couldn't load their keywords"
        className="m-6"
        isEmpty={({ gaps }) => gaps.length === 0 && !isAnalyzed}
        empty={
          <EmptyState
            tone="plain"
            icon={Radar}
            title={chosen ? `${chosen.domain} hasn't been analyzed` : 'Nobody has been analyzed'}
            description="The keywords for which a competitor ranks will be here, with their volume and where you stand."
            action={
              nearest && (
                <Button
                  type="button"
                  size="sm"
                  disabled={analyzing.isPending}
                  onClick={() => analyzing.mutate(nearest.id)}
                >
                  {analyzing.isPending ? <Spinner /> : <Radar aria-hidden />}
                  Analyze {nearest.domain}
                </Button>
              )
            }
          />
        }
      >
        {({ gaps }) => (
          <GapTable
            gaps={gaps}
            domainOf={
              chosen ? null : (id) => competitors.find((one) => one.id === id)?.domain ?? '—'
            }
            selection={selection}
            onSelect={setSelection}
          />
        )}
      </QueryView>
    </div>
  );
}

type GapTableProps = {
  gaps: readonly SeoKeywordGap[];
  /** Null where all are of one competitor. */
  domainOf: ((competitorId: string) => string) | null;
  selection: Selection;
  onSelect: (selection: Selection) => void;
};

function GapTable({ gaps, domainOf, selection, onSelect }: GapTableProps) {
  const toggle = (keyword: string) => onSelect(selection.symmetricDifference(new Set([keyword])));
  return (
    <Table className="ui-table-bleed" containerClassName="flex-1" aria-label="Their keywords">
      <TableHeader>
        <TableRow>
          <TableHead>
            <span className="sr-only">Select</span>
          </TableHead>
          <TableHead>Keyword</TableHead>
          {domainOf && <TableHead>Competitor</TableHead>}
          <TableHead numeric>Theirs</TableHead>
          <TableHead numeric>Yours</TableHead>
          <TableHead numeric title={HINTS.volume}>
            Volume
          </TableHead>
          <TableHead numeric title={HINTS.difficulty}>
            Difficulty
          </TableHead>
          <TableHead numeric title={HINTS.cpc}>
            CPC
          </TableHead>
        </TableRow>
      </TableHeader>
      <TableBody onKeyDown={(event) => stepThroughRows(event, false)}>
        {gaps.length === 0 && (
          <TableEmpty colSpan={8}>No keywords match the current filters.</TableEmpty>
        )}
        {gaps.map((gap) => (
          <PickableRow
            key={gap.id}
            keyword={gap.keyword}
            isTracked={gap.tracked}
            isSelected={selection.has(gap.keyword)}
            onToggle={() => toggle(gap.keyword)}
          >
            {domainOf && <TableCell className="text-muted">{domainOf(gap.competitorId)}</TableCell>}
            <TableCell numeric>{formatPosition(gap.competitorPosition)}</TableCell>
            <TableCell numeric className="text-muted">
              {formatPosition(gap.ourPosition)}
            </TableCell>
            <TableCell numeric>
              {gap.searchVolume === null ? '—' : <ShortFigure value={gap.searchVolume} />}
            </TableCell>
            <TableCell numeric>
              <Difficulty value={gap.difficulty} />
            </TableCell>
            <TableCell numeric className="text-muted">
              {formatCurrencyAmount(gap.cpc, 'USD')}
            </TableCell>
          </PickableRow>
        ))}
      </TableBody>
    </Table>
  );
}
