import { FileText } from 'lucide-react';
import { Button } from '#renderer/ui/controls.tsx';
import { TableCell } from '#renderer/ui/layout/table.tsx';
import type { PageBriefSeed } from './brief-dialog.tsx';

type BriefCellProps = { keyword: string; onBrief: (seed: PageBriefSeed) => void };

/** From a keyword in a table to the plan of its page. */
export const BriefCell = ({ keyword, onBrief }: BriefCellProps) => (
  <TableCell className="w-0">
    <Button
      variant="ghost"
      size="icon-xs"
      aria-label="Generate brief"
      title="Generate brief"
      onClick={(event) => {
        event.stopPropagation();
        onBrief({ keyword, sourceKind: 'manual' });
      }}
    >
      <FileText aria-hidden />
    </Button>
  </TableCell>
);
