import { X } from 'lucide-react';
import type { AnalyticsFilter } from '#common/analytics.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { dimensionLabel, rowLabel } from './labels.ts';

export type FilterListProps = {
  filters: readonly AnalyticsFilter[];
  onFiltersChange: (filters: AnalyticsFilter[]) => void;
};

/** Stands wherever figures are narrowed: the filters are chosen on another tab. */
export function FilterList({ filters, onFiltersChange }: FilterListProps) {
  return (
    <div className="flex flex-wrap items-center gap-2 text-label">
      <span className="text-muted">Filtered by</span>
      {filters.map((filter) => (
        <Badge key={filter.dimension} variant="outline" className="pr-0.5">
          {dimensionLabel(filter.dimension)}: {rowLabel(filter.dimension, filter.value).text}
          <button
            type="button"
            aria-label="Remove filter"
            title="Remove filter"
            onClick={() => onFiltersChange(filters.filter((other) => other !== filter))}
            className="rounded-full p-0.5 hover:bg-muted"
          >
            <X aria-hidden className="size-3" />
          </button>
        </Badge>
      ))}
      {filters.length > 1 && (
        <Button variant="link" size="xs" onClick={() => onFiltersChange([])}>
          Clear all
        </Button>
      )}
    </div>
  );
}
