import { Trash2 } from 'lucide-react';
import { Button } from '../controls.tsx';
import { ConfirmDialog, type Question } from './confirm-dialog.tsx';

/** At the end of a row or bar, for what stands there. */
export const DeleteButton = ({ label, ...question }: Question & { label: string }) => (
  <ConfirmDialog
    {...question}
    trigger={
      <Button variant="ghost" size="icon-sm" aria-label={label}>
        <Trash2 aria-hidden />
      </Button>
    }
  />
);
