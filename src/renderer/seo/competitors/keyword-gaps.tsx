/** The keywords for which competitors rank, and where the project stands for them. */

import { Globe, Radar, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { counted } from '#common/counted.ts';
import type { SeoCompetitor, SeoKeywordGap, SeoProject } from '#common/seo.ts';
import { Choice } from '#renderer/ui/choice.tsx';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatCurrencyAmount } from '#renderer/ui/formatters.ts';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { stepThroughRows } from '#renderer/ui/layout/row-keys.ts';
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
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import {
  useAnalyzeCompetitor,
  useRemoveSeoCompetitor,
  useSeoGaps,
  useTrackGapKeywords,
} from '../data/competitors.ts';
import type { Selection } from '../keywords/keyword-table.tsx';
import { Difficulty, HINTS } from '../keywords/metrics.tsx';
import { PickableRow } from '../keywords/pickable-row.tsx';
import { useIsLocalSeo } from '../mode.ts';
import { formatCheckTime, formatPosition } from '../overview/figures.ts';
import { BriefCell } from '../page-briefs/brief-cell.tsx';
import { PageBriefDialog, type PageBriefSeed } from '../page-briefs/brief-dialog.tsx';
import { usePrice, useTrackingPrice } from '../prices.ts';
import { useSeoProjectContext } from '../workspace/context.tsx';
import { SeoActionError } from '../workspace/notices.tsx';

const MODES = [
  { value: 'gaps', label: 'Gaps', title: 'They rank, and your rank tracker has no place for you' },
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

export function KeywordGaps({ project, competitors, chosen }: GapsProps) {
  const [mode, setMode] = useState<'gaps' | 'all'>('gaps');
  const [minVolume, setMinVolume] = useState<(typeof VOLUMES)[number]['value']>('0');
  const [selection, setSelection] = useState<Selection>(new Set());
  const [seed, setSeed] = useState<PageBriefSeed | null>(null);
  const { navigate } = useSeoProjectContext();
  const isLocal = useIsLocalSeo();
  const analyzing = useAnalyzeCompetitor();
  const removing = useRemoveSeoCompetitor();
  const tracking = useTrackGapKeywords();
  const price = usePrice('competitor');
  const query = useSeoGaps({
    project: project.id,
    mode,
    competitor: chosen?.id,
    minVolume: Number(minVolume) || undefined,
  });
  // What a filter has hidden since isn't tracked.
  const wanted = selection.intersection(new Set(query.data?.gaps.map(({ keyword }) => keyword)));
  const trackingPrice = useTrackingPrice(wanted.size);
  const nearest = chosen ?? competitors[0];
  const isAnalyzed = (chosen ? [chosen] : competitors).some((one) => one.lastAnalyzedAt);
  return (
    <div className="ui-fill flex-1">
      <PageBar
        actions={
          wanted.size > 0 ? (
            <Button
              size="sm"
              title={trackingPrice}
              isBusy={tracking.isPending}
              onClick={() =>
                tracking.mutate(
                  { projectId: project.id, keywords: [...wanted] },
                  { onSuccess: () => setSelection(new Set()) },
                )
              }
            >
              Track {counted(wanted.size, 'keyword')}
            </Button>
          ) : (
            chosen && (
              <>
                <Button
                  variant="ghost"
                  size="sm"
                  onClick={() => navigate('domain', { domain: chosen.domain })}
                >
                  <Globe aria-hidden />
                  Domain overview
                </Button>
                {chosen.lastAnalyzedAt && (
                  <Button
                    variant="outline"
                    size="sm"
                    title={`Analyzed ${formatCheckTime(chosen.lastAnalyzedAt)}. ${price}`}
                    isBusy={analyzing.isPending}
                    onClick={() => analyzing.mutate({ id: chosen.id })}
                  >
                    <RefreshCw aria-hidden />
                    Analyze again
                  </Button>
                )}
                <DeleteButton
                  label="Remove competitor"
                  title={`Remove ${chosen.domain}?`}
                  description="Its keywords go too. Those that you track stay."
                  confirmLabel="Remove"
                  run={() => removing.mutateAsync({ id: chosen.id })}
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
            footer={price}
            action={
              nearest && (
                <Button
                  size="sm"
                  isBusy={analyzing.isPending}
                  onClick={() => analyzing.mutate({ id: nearest.id })}
                >
                  <Radar aria-hidden />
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
            onBrief={isLocal ? null : setSeed}
          />
        )}
      </QueryView>
      <PageBriefDialog projectId={project.id} seed={seed} onClose={() => setSeed(null)} />
    </div>
  );
}

type GapTableProps = {
  gaps: readonly SeoKeywordGap[];
  /** Null where all are of one competitor. */
  domainOf: ((competitorId: string) => string) | null;
  selection: Selection;
  onSelect: (selection: Selection) => void;
  /** Null where nobody writes briefs. */
  onBrief: ((seed: PageBriefSeed) => void) | null;
};

function GapTable({ gaps, domainOf, selection, onSelect, onBrief }: GapTableProps) {
  const toggle = (keyword: string) => onSelect(selection.symmetricDifference(new Set([keyword])));
  return (
    <Table
      // So that all columns have room in the smallest window.
      className="ui-table-bleed max-xl:[&_:is(td,th):not(:first-child,:last-child)]:px-1.5"
      containerClassName="flex-1"
      aria-label="Their keywords"
    >
      <TableHeader>
        <TableRow>
          <TableHead>
            <span className="sr-only">Select</span>
          </TableHead>
          <TableHead>Keyword</TableHead>
          {domainOf && <TableHead>Competitor</TableHead>}
          <TableHead numeric>Theirs</TableHead>
          <TableHead numeric title="As far as you track the keyword.">
            Yours
          </TableHead>
          <TableHead numeric title={HINTS.volume}>
            Volume
          </TableHead>
          <TableHead numeric title={HINTS.difficulty}>
            Difficulty
          </TableHead>
          <TableHead numeric title={HINTS.cpc}>
            CPC
          </TableHead>
          {onBrief && (
            <TableHead>
              <span className="sr-only">Actions</span>
            </TableHead>
          )}
        </TableRow>
      </TableHeader>
      <TableBody onKeyDown={(event) => stepThroughRows(event, false)}>
        {gaps.length === 0 && (
          <TableEmpty colSpan={9}>No keywords match the current filters.</TableEmpty>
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
            {onBrief && <BriefCell keyword={gap.keyword} onBrief={onBrief} />}
          </PickableRow>
        ))}
      </TableBody>
    </Table>
  );
}
