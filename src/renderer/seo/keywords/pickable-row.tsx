import type { ReactNode } from 'react';
import { Checkbox } from '#renderer/ui/controls.tsx';
import { TableCell, TableRow } from '#renderer/ui/layout/table.tsx';

type PickableRowProps = {
  keyword: string;
  /** It needn't be picked any more. */
  isTracked: boolean;
  isSelected: boolean;
  onToggle: () => void;
  /** The cells that follow the keyword. */
  children: ReactNode;
};

/** A keyword that could be tracked. */
export function PickableRow(props: PickableRowProps) {
  const { keyword, isTracked, isSelected, onToggle, children } = props;
  return (
    <TableRow onClick={isTracked ? undefined : onToggle}>
      <TableCell onClick={(event) => event.stopPropagation()}>
        <Checkbox
          aria-label={isTracked ? `${keyword} is tracked` : `Select ${keyword}`}
          disabled={isTracked}
          checked={isTracked || isSelected}
          onCheckedChange={onToggle}
        />
      </TableCell>
      <TableCell>
        <span className="flex items-baseline gap-2">
          <span className="max-w-72 truncate text-body font-medium" title={keyword}>
            {keyword}
          </span>
          {isTracked && <span className="text-caption text-faint">tracked</span>}
        </span>
      </TableCell>
      {children}
    </TableRow>
  );
}
