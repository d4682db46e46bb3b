import { Button } from '#renderer/ui/controls.tsx';
import { ConfirmDialog, type Question } from '#renderer/ui/overlays/confirm-dialog.tsx';

/** At the end of a record's row. */
export const RemoveButton = (question: Question) => (
  <ConfirmDialog
    confirmLabel="Remove"
    {...question}
    trigger={
      <Button variant="ghost" size="xs" className="text-destructive">
        Remove
      </Button>
    }
  />
);
