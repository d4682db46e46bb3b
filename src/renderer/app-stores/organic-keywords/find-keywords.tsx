/** Terms that an app could follow: those that were tried for it, beside where a competitor stands. */

import { Search } from 'lucide-react';
import { useState } from 'react';
import type { KeywordIdea } from '#common/api/store-apps.ts';
import {
  Button,
  Checkbox,
  Input,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { FirstRows } from '#renderer/ui/layout/first-rows.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import type { Competitor } from '../competitors/watch-list.ts';
import { AppPicture } from '../local-keyword-tracker/marks.tsx';
import { difficultyTone, POPULARITY, ScoreBar } from './score-bar.tsx';

export type FindKeywordRow = {
  keyword: string;
  isTracked: boolean;
  volume: number | null;
  difficulty: number | null;
  opportunity: number | null;
  rank: number | null;
  competitorRank: number | null;
};

export type FindFilter = 'all' | 'ranking' | 'missing' | 'untracked';
export type FindSort = 'opportunity' | 'volume' | 'difficulty' | 'rank';

const FIND_KEYWORD_FILTER_LABELS: Record<FindFilter, string> = {
  all: 'All keywords',
  ranking: 'You rank',
  missing: 'They rank, you don’t',
  untracked: 'Not tracked',
};

const FIND_KEYWORD_SORT_LABELS: Record<FindSort, string> = {
  opportunity: 'Best opportunity',
  volume: 'Most popular',
  difficulty: 'Easiest',
  rank: 'Your rank',
};

const FILTERS: Record<FindFilter, (row: FindKeywordRow) => boolean> = {
  all: () => true,
  ranking: ({ rank }) => rank !== null,
  missing: ({ rank, competitorRank }) => rank === null && competitorRank !== null,
  untracked: ({ isTracked }) => !isTracked,
};

/** What nobody knows comes last. */
const SORTS: Record<FindSort, (row: FindKeywordRow) => number> = {
  opportunity: ({ opportunity }) => -(opportunity ?? -1),
  volume: ({ volume }) => -(volume ?? -1),
  difficulty: ({ difficulty }) => difficulty ?? Number.POSITIVE_INFINITY,
  rank: ({ rank }) => rank ?? Number.POSITIVE_INFINITY,
};

export function chosenRows(
  rows: readonly FindKeywordRow[],
  { query, filter, sort }: { query: string; filter: FindFilter; sort: FindSort },
): FindKeywordRow[] {
  const wanted = query.trim().toLowerCase();
  const orderOf = SORTS[sort];
  return rows
    .filter((row) => row.keyword.includes(wanted) && FILTERS[filter](row))
    .sort(
      (one, other) => orderOf(one) - orderOf(other) || one.keyword.localeCompare(other.keyword),
    );
}

type FindKeywordsLocalProps = {
  ideas: readonly KeywordIdea[];
  /** In their comparison form. */
  tracked: ReadonlySet<string>;
  competitors: readonly Competitor[];
  /** Done when the tab shows them. */
  onAdd: (keywords: readonly string[]) => Promise<unknown>;
};

export function FindKeywordsLocal({ ideas, tracked, competitors, onAdd }: FindKeywordsLocalProps) {
  const [selectedCompetitorId, setSelectedCompetitorId] = useState<string | null>(null);
  const [picked, setPicked] = useState<ReadonlySet<string>>(new Set());
  const [query, setQuery] = useState('');
  const [filter, setFilter] = useState<FindFilter>('all');
  const [sort, setSort] = useState<FindSort>('opportunity');
  const [isAdding, setIsAdding] = useState(false);
  const [error, setError] = useState<string | null>(null);

  const competitor = competitors.find(({ id }) => id === selectedCompetitorId) ?? competitors[0];
  const rows = ideas.map((idea) => ({
    keyword: idea.keyword,
    isTracked: tracked.has(idea.keyword),
    volume: idea.volumeScore,
    difficulty: idea.difficulty,
    opportunity: idea.opportunity,
    rank: idea.rank,
    competitorRank: idea.competitorRanks[competitor?.competitor_store_app_id ?? ''] ?? null,
  }));
  const addSelected = async () => {
    setIsAdding(true);
    setError(null);
    try {
      await onAdd([...picked]);
      setPicked(new Set());
    } catch (failure) {
      setError((failure instanceof Error && failure.message) || 'Failed to add keywords');
    }
    setIsAdding(false);
  };
  return (
    <div className="flex items-start gap-4">
      {competitors.length > 0 && (
        <CompetitorChoice
          competitors={competitors}
          chosenId={competitor?.id ?? null}
          onChoose={setSelectedCompetitorId}
        />
      )}
      <div className="flex min-w-0 flex-1 flex-col gap-3">
        <div className="flex flex-wrap items-center gap-2">
          <FindKeywordControls {...{ query, setQuery, filter, setFilter, sort, setSort }} />
          <Failure error={error} />
          <Button
            variant="soft"
            size="sm"
            className="ml-auto"
            disabled={picked.size === 0}
            isBusy={isAdding}
            onClick={addSelected}
          >
            {picked.size > 0 ? `Track ${picked.size}` : 'Track'}
          </Button>
        </div>
        <FindKeywordTable
          rows={chosenRows(rows, { query, filter, sort })}
          selected={picked}
          onToggle={(keyword) => setPicked(picked.symmetricDifference(new Set([keyword])))}
          showCompetitorRank={competitor !== undefined}
        />
      </div>
    </div>
  );
}

type CompetitorChoiceProps = {
  competitors: readonly Competitor[];
  chosenId: string | null;
  onChoose: (id: string) => void;
};

function CompetitorChoice({ competitors, chosenId, onChoose }: CompetitorChoiceProps) {
  return (
    <fieldset aria-label="Competitor" className="flex w-52 shrink-0 flex-col gap-0.5">
      {competitors.map((one, place) => {
        const { name } = one;
        return (
          <Button
            key={one.id}
            variant={one.id === chosenId ? 'soft' : 'ghost'}
            aria-pressed={one.id === chosenId}
            onClick={() => onChoose(one.id)}
            className="h-auto justify-start gap-2.5 px-2 py-1.5 text-left"
          >
            <span className="w-3 text-caption text-muted tabular-nums">{place + 1}</span>
            <CompetitorMark competitor={one} />
            <span className="grid min-w-0">
              <span className="truncate" title={name}>
                {name}
              </span>
              <span className="truncate text-caption font-normal text-muted">
                {one.competitor_developer ?? 'Developer'}
              </span>
            </span>
          </Button>
        );
      })}
    </fieldset>
  );
}

function CompetitorMark({ competitor }: { competitor: Competitor }) {
  if (competitor.competitor_icon_url) {
    return <AppPicture src={competitor.competitor_icon_url} className="size-7" />;
  }
  return (
    <span
      aria-hidden
      className="grid size-7 shrink-0 place-items-center rounded-[4px] bg-muted text-muted"
    >
      {competitor.name.charAt(0).toUpperCase()}
    </span>
  );
}

type FindKeywordControlsProps = {
  query: string;
  setQuery: (query: string) => void;
  filter: FindFilter;
  setFilter: (filter: FindFilter) => void;
  sort: FindSort;
  setSort: (sort: FindSort) => void;
};

function FindKeywordControls({
  query,
  setQuery,
  filter,
  setFilter,
  sort,
  setSort,
}: FindKeywordControlsProps) {
  return (
    <>
      <span className="relative">
        <Search aria-hidden className="absolute top-1.75 left-2 size-3.5 text-muted" />
        <Input
          aria-label="Search keywords"
          placeholder="Search keywords…"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
          className="h-7 w-48 pl-7"
        />
      </span>
      <ChoiceMenu
        label="Filter keywords"
        labels={FIND_KEYWORD_FILTER_LABELS}
        value={filter}
        onChange={setFilter}
      />
      <ChoiceMenu
        label="Sort keywords"
        labels={FIND_KEYWORD_SORT_LABELS}
        value={sort}
        onChange={setSort}
      />
    </>
  );
}

type ChoiceMenuProps<Choice extends string> = {
  label: string;
  labels: Record<Choice, string>;
  value: Choice;
  onChange: (choice: Choice) => void;
};

function ChoiceMenu<Choice extends string>({
  label,
  labels,
  value,
  onChange,
}: ChoiceMenuProps<Choice>) {
  return (
    <Select value={value} onValueChange={(choice) => choice && onChange(choice as Choice)}>
      <SelectTrigger size="sm" aria-label={label} className="w-40">
        <SelectValue>{labels[value]}</SelectValue>
      </SelectTrigger>
      <SelectContent>
        {Object.entries<string>(labels).map(([choice, text]) => (
          <SelectItem key={choice} value={choice}>
            {text}
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  );
}

const HOT_OPPORTUNITY = 30;

type FindKeywordTableProps = {
  rows: readonly FindKeywordRow[];
  selected: ReadonlySet<string>;
  onToggle: (keyword: string) => void;
  showCompetitorRank?: boolean;
};

function FindKeywordTable({
  rows,
  selected,
  onToggle,
  showCompetitorRank = false,
}: FindKeywordTableProps) {
  return (
    <Table
      aria-label="Keyword ideas"
      containerClassName="max-h-110 overflow-y-auto rounded-panel border border-border"
    >
      <TableHeader>
        <TableRow>
          <TableHead className="w-0">
            <span className="sr-only">Pick</span>
          </TableHead>
          <TableHead>Keyword</TableHead>
          <TableHead title={POPULARITY.hint} className="max-sm:hidden">
            {POPULARITY.title}
          </TableHead>
          <TableHead className="max-sm:hidden">Difficulty</TableHead>
          {showCompetitorRank && <TableHead numeric>Them</TableHead>}
          <TableHead numeric>You</TableHead>
        </TableRow>
      </TableHeader>
      <TableBody>
        {rows.length === 0 && (
          <TableEmpty colSpan={showCompetitorRank ? 6 : 5}>
            No keyword matches the current filters.
          </TableEmpty>
        )}
        <FirstRows rows={rows} colSpan={showCompetitorRank ? 6 : 5}>
          {(row) => (
            <FindKeywordLine
              key={row.keyword}
              row={row}
              isPicked={selected.has(row.keyword)}
              onToggle={() => onToggle(row.keyword)}
              showCompetitorRank={showCompetitorRank}
            />
          )}
        </FirstRows>
      </TableBody>
    </Table>
  );
}

type FindKeywordLineProps = {
  row: FindKeywordRow;
  isPicked: boolean;
  onToggle: () => void;
  showCompetitorRank: boolean;
};

function FindKeywordLine({ row, isPicked, onToggle, showCompetitorRank }: FindKeywordLineProps) {
  const { keyword, isTracked, volume, difficulty, opportunity, rank, competitorRank } = row;
  return (
    <TableRow
      className={isTracked ? 'opacity-50' : undefined}
      onClick={isTracked ? undefined : onToggle}
    >
      <TableCell onClick={(event) => event.stopPropagation()}>
        <Checkbox
          className="block"
          aria-label={`Pick ${keyword}`}
          checked={isPicked}
          disabled={isTracked}
          onCheckedChange={onToggle}
        />
      </TableCell>
      <TableCell className="w-full max-w-0">
        <span className="flex items-center gap-2">
          <span title={keyword} className="truncate text-body font-medium">
            {keyword}
          </span>
          {isTracked && (
            <Badge variant="muted" size="sm">
              Tracking
            </Badge>
          )}
          {!isTracked && (opportunity ?? 0) > HOT_OPPORTUNITY && (
            <Badge variant="success" size="sm">
              Hot
            </Badge>
          )}
          {!isTracked && rank === null && (
            <Badge variant="warning" size="sm">
              Not ranking
            </Badge>
          )}
        </span>
      </TableCell>
      <TableCell className="max-sm:hidden">
        <ScoreBar value={volume} />
      </TableCell>
      <TableCell className="max-sm:hidden">
        <ScoreBar value={difficulty} tone={difficultyTone(difficulty)} />
      </TableCell>
      {showCompetitorRank && (
        <TableCell numeric className={competitorRank === null ? 'text-muted' : 'text-warning'}>
          {competitorRank === null ? '—' : `#${competitorRank}`}
        </TableCell>
      )}
      <TableCell numeric className="text-muted">
        {rank === null ? '—' : `#${rank}`}
      </TableCell>
    </TableRow>
  );
}
