import { ArrowDown, ArrowUp } from 'lucide-react';
import type { ReactNode } from 'react';
import { Tooltip, TooltipContent, TooltipTrigger } from '../overlays/tooltip.tsx';
import { TableHead } from './table.tsx';

export type Sorting<Key extends string> = { key: Key; isDescending: boolean };

type SortHeadProps<Key extends string> = {
  label: string;
  /** Before the label. */
  icon?: ReactNode;
  hint?: string;
  column: Key;
  sorting: Sorting<Key>;
  onSort: (sorting: Sorting<Key>) => void;
  numeric?: boolean;
  /** The first press shows the highest first. */
  startsDescending?: boolean;
  className?: string;
};

/** A press orders the table by this column, another one the other way round. */
export function SortHead<Key extends string>({
  label,
  icon,
  hint,
  column,
  sorting,
  onSort,
  startsDescending = false,
  ...head
}: SortHeadProps<Key>) {
  const isSorted = sorting.key === column;
  const Arrow = sorting.isDescending ? ArrowDown : ArrowUp;
  const button = (
    <button
      type="button"
      onClick={() =>
        onSort({
          key: column,
          isDescending: isSorted ? !sorting.isDescending : startsDescending,
        })
      }
      className="inline-flex items-center gap-1 rounded-control align-bottom transition-colors hover:text-foreground"
    >
      {isSorted && head.numeric && <Arrow aria-hidden className="size-3" />}
      {icon}
      {label}
      {isSorted && !head.numeric && <Arrow aria-hidden className="size-3" />}
    </button>
  );
  return (
    <TableHead
      aria-sort={isSorted ? (sorting.isDescending ? 'descending' : 'ascending') : undefined}
      {...head}
    >
      {hint ? (
        <Tooltip>
          <TooltipTrigger asChild>{button}</TooltipTrigger>
          <TooltipContent>{hint}</TooltipContent>
        </Tooltip>
      ) : (
        button
      )}
    </TableHead>
  );
}
