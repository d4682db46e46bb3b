/** How often one assistant recommends the app, intent by intent. */

import { useQuery } from '@tanstack/react-query';
import { Plus, Search } from 'lucide-react';
import { useState } from 'react';
import type { AiVisibilityIntent, AiVisibilityModel } from '#common/ai-visibility.ts';
import { AI_VISIBILITY_MODEL_LABELS } from '#common/ai-visibility.ts';
import { sumOf } from '#common/figures.ts';
import { Button, Input, SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatDateLong, formatNumber } from '#renderer/ui/formatters.ts';
import { FrameHeading } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { intentsQuery } from './data/queries.ts';
import { IntentFormDialog } from './intent-editing.tsx';
import { IntentTable } from './intent-tables/intent-table.tsx';
import { ModelMark } from './reference/marks.tsx';
import { wholePct } from './reference/pieces.tsx';

type Filter = 'all' | 'mentioned' | 'gaps' | 'strong';

const STRONG_PCT = 40;

const FILTERS: readonly {
  value: Filter;
  label: string;
  keeps: (intent: AiVisibilityIntent) => boolean;
}[] = [
  { value: 'all', label: 'All', keeps: () => true },
  {
    value: 'mentioned',
    label: 'Mentioned',
    keeps: ({ visibilityPct }) => (visibilityPct ?? 0) > 0,
  },
  { value: 'gaps', label: 'Gaps', keeps: ({ visibilityPct }) => visibilityPct === 0 },
  {
    value: 'strong',
    label: 'Strong',
    keeps: ({ visibilityPct }) => (visibilityPct ?? 0) >= STRONG_PCT,
  },
];

type IntentsPerformancePanelProps = {
  appId: string;
  country: string;
  appName: string;
  ownerTrackId: string | null;
  model: AiVisibilityModel;
  onModelChange: (model: AiVisibilityModel) => void;
  /** Those that are scanned. */
  models: readonly AiVisibilityModel[];
  lastScanAt: string | null;
  scanCadenceDays: number | null;
};

export function IntentsPerformancePanel(props: IntentsPerformancePanelProps) {
  const { appId, country, appName, ownerTrackId, model, scanCadenceDays } = props;
  const query = useQuery(intentsQuery(appId, country, model));
  // Those of the assistant shown before have other figures.
  const intents = query.isPlaceholderData ? undefined : query.data;
  const [search, setSearch] = useState('');
  const [filter, setFilter] = useState<Filter>('all');
  const [isAdding, setIsAdding] = useState(false);
  const clear = () => {
    setSearch('');
    setFilter('all');
  };
  /** The key keeps the owner's order of the rows while those of another assistant load. */
  const table = (all: readonly AiVisibilityIntent[] | undefined) => (
    <IntentTable
      key="table"
      {...{ appId, country, model, ownerTrackId }}
      intents={all && filterIntents(all, search, filter)}
      empty={
        all?.length ? (
          <span className="grid justify-items-center gap-2">
            {emptyMessage(search, filter)}
            <Button variant="outline" size="sm" onClick={clear}>
              Clear filters
            </Button>
          </span>
        ) : null
      }
    />
  );
  return (
    <>
      <FrameHeading
        title="Intent performance"
        description={`How often each model recommends ${appName || 'your app'} for tracked intents — with sentiment and position when you appear. Last scan ${formatDateLong(props.lastScanAt)}${scanCadenceDays ? ` · every ${scanCadenceDays} days` : ''}.`}
        action={
          <Button variant="outline" size="sm" onClick={() => setIsAdding(true)}>
            <Plus aria-hidden />
            Add intent
          </Button>
        }
      />
      <SegmentedControl
        aria-label="Model"
        className="self-start"
        value={model}
        onValueChange={props.onModelChange}
        options={props.models.map((value) => ({
          value,
          label: (
            <span className="flex items-center gap-1.5">
              <ModelMark model={value} />
              {AI_VISIBILITY_MODEL_LABELS[value]}
            </span>
          ),
        }))}
      />
      <Summary intents={intents} />
      <div className="flex flex-wrap items-center justify-between gap-2">
        <span className="relative w-80">
          <Search aria-hidden className="absolute top-1.5 left-2.5 size-4 text-muted" />
          <Input
            type="search"
            aria-label="Search intents"
            placeholder="Search intents or descriptions…"
            value={search}
            onChange={(event) => setSearch(event.target.value)}
            className="h-7 w-full pl-8"
          />
        </span>
        <SegmentedControl
          aria-label="Filter intents"
          value={filter}
          onValueChange={setFilter}
          options={FILTERS.map(({ value, label, keeps }) => ({
            value,
            label: (
              <>
                {label} <span className="text-faint">{intents?.filter(keeps).length ?? '—'}</span>
              </>
            ),
          }))}
        />
      </div>
      <QueryView
        query={{ ...query, data: intents }}
        loading={table(undefined)}
        failure="Couldn't load the intents"
      >
        {table}
      </QueryView>
      <IntentFormDialog
        open={isAdding}
        onOpenChange={setIsAdding}
        {...{ appId, country }}
        intent={null}
      />
    </>
  );
}

function filterIntents(
  intents: readonly AiVisibilityIntent[],
  search: string,
  filter: Filter,
): AiVisibilityIntent[] {
  const query = search.trim().toLowerCase();
  const keeps = FILTERS.find(({ value }) => value === filter)?.keeps ?? (() => true);
  return intents.filter(
    (intent) =>
      keeps(intent) && `${intent.label} ${intent.description ?? ''}`.toLowerCase().includes(query),
  );
}

function emptyMessage(search: string, filter: Filter): string {
  const query = search.trim();
  const label = FILTERS.find(({ value }) => value === filter)?.label;
  if (!query) return `No intents match the “${label}” filter.`;
  return `No intents match “${query}”${filter === 'all' ? '' : ` in “${label}”`}.`;
}

function Summary({ intents }: { intents: readonly AiVisibilityIntent[] | undefined }) {
  // Of one that is new nothing is known.
  const all = (intents ?? []).flatMap(({ visibilityPct, promptsTotal }) =>
    visibilityPct === null ? [] : { visibilityPct, promptsTotal },
  );
  const prompts = sumOf(all.map(({ promptsTotal }) => promptsTotal));
  const average =
    sumOf(all.map(({ visibilityPct, promptsTotal }) => visibilityPct * promptsTotal)) /
    Math.max(prompts, 1);
  const mentioned = all.filter(({ visibilityPct }) => visibilityPct > 0).length;
  const shown = (value: string | number) => (intents ? value : '—');
  return (
    <MetricStrip>
      <KpiTile label="Avg visibility" value={shown(wholePct(average))} meta="Across all intents" />
      <KpiTile
        label="Intents mentioned"
        value={shown(`${mentioned} / ${all.length}`)}
        meta="At least one mention"
      />
      <KpiTile
        label="Prompts tracked"
        value={shown(formatNumber(prompts))}
        meta="Latest score window"
      />
      <KpiTile
        label="Visibility gaps"
        value={shown(all.length - mentioned)}
        meta="0% — need improvement"
      />
    </MetricStrip>
  );
}
