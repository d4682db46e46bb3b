/** The keywords for which an app ranks in one storefront. */

import { Trash2 } from 'lucide-react';
import type { StorePlatform } from '#common/store-platform.ts';
import { Button, Checkbox } from '#renderer/ui/controls.tsx';
import { FirstRows } from '#renderer/ui/layout/first-rows.tsx';
import {
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Badge, DeltaBadge } from '#renderer/ui/states.tsx';
import type { KeywordRanking } from '../keyword-store.ts';
import { RankSquare, StoreLabel } from '../local-keyword-tracker/marks.tsx';
import { difficultyTone, POPULARITY, ScoreBar } from './score-bar.tsx';

type RankingsTableProps = {
  rankings: readonly KeywordRanking[];
  platform: StorePlatform;
  selected: ReadonlySet<string>;
  onSelect: (keywords: ReadonlySet<string>) => void;
  /** The keyword that is being hidden. */
  busyKeyword: string | null;
  onOpen: (ranking: KeywordRanking) => void;
  onHide: (keyword: string) => void;
};

export function RankingsTable({ rankings, selected, onSelect, ...table }: RankingsTableProps) {
  const all = rankings.map(({ keyword }) => keyword);
  const chosen = all.filter((keyword) => selected.has(keyword)).length;
  return (
    <Table
      aria-label="Ranked keywords"
      className="ui-table-bleed"
      containerClassName="-mx-6 w-auto border-t border-border"
    >
      <TableHeader>
        <TableRow>
          <TableHead className="w-0">
            <Checkbox
              className="block"
              aria-label="Select all keywords"
              checked={chosen === all.length ? true : chosen > 0 && 'indeterminate'}
              onCheckedChange={(isChecked) => onSelect(new Set(isChecked ? all : []))}
            />
          </TableHead>
          <TableHead className="w-0">Rank</TableHead>
          <TableHead>Keyword</TableHead>
          <TableHead className="max-lg:hidden">Store</TableHead>
          <TableHead title={POPULARITY.hint}>{POPULARITY.title}</TableHead>
          <TableHead>Difficulty</TableHead>
          <TableHead className="max-lg:hidden">Opportunity</TableHead>
          <TableHead numeric>7 days</TableHead>
          <TableHead className="w-0">
            <span className="sr-only">Hide</span>
          </TableHead>
        </TableRow>
      </TableHeader>
      <TableBody>
        <FirstRows rows={rankings} colSpan={9}>
          {(ranking) => (
            <RankingRow
              key={ranking.id}
              ranking={ranking}
              isSelected={selected.has(ranking.keyword)}
              onToggle={() => onSelect(selected.symmetricDifference(new Set([ranking.keyword])))}
              {...table}
            />
          )}
        </FirstRows>
      </TableBody>
    </Table>
  );
}

type RankingRowProps = Omit<RankingsTableProps, 'rankings' | 'selected' | 'onSelect'> & {
  ranking: KeywordRanking;
  isSelected: boolean;
  onToggle: () => void;
};

function RankingRow({
  ranking,
  platform,
  isSelected,
  busyKeyword,
  onToggle,
  onOpen,
  onHide,
}: RankingRowProps) {
  const { keyword, rank, difficulty, opportunity, rank_change_7d: change } = ranking;
  return (
    <TableRow data-state={isSelected ? 'selected' : undefined}>
      <TableCell>
        <Checkbox
          className="block"
          aria-label={`Select ${keyword}`}
          checked={isSelected}
          onCheckedChange={onToggle}
        />
      </TableCell>
      <TableCell>{rank === null ? '—' : <RankSquare rank={rank} />}</TableCell>
      <TableCell>
        <span className="flex items-center gap-2">
          <button
            type="button"
            onClick={() => onOpen(ranking)}
            className="truncate text-body font-medium hover:underline"
          >
            {keyword}
          </button>
          {ranking.is_new && (
            <Badge variant="info" size="sm">
              NEW
            </Badge>
          )}
        </span>
      </TableCell>
      <TableCell className="max-lg:hidden">
        <StoreLabel platform={platform} />
      </TableCell>
      <TableCell>
        <ScoreBar value={ranking.volume_score} />
      </TableCell>
      <TableCell>
        <ScoreBar value={difficulty} tone={difficultyTone(difficulty)} />
      </TableCell>
      <TableCell className="max-lg:hidden">
        {opportunity === null ? '—' : <ScoreBar value={opportunity} tone="green" />}
      </TableCell>
      <TableCell numeric>
        {change === null ? (
          <span className="text-muted">—</span>
        ) : (
          <DeltaBadge value={change} size="sm" format={(places) => String(places)} />
        )}
      </TableCell>
      <TableCell>
        <Button
          variant="ghost"
          size="icon-xs"
          aria-label={`Delete ${keyword}`}
          title="Hide this keyword"
          disabled={busyKeyword === keyword}
          onClick={() => onHide(keyword)}
        >
          <Trash2 aria-hidden />
        </Button>
      </TableCell>
    </TableRow>
  );
}
