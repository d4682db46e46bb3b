import { Button } from '#renderer/ui/controls.tsx';
import { ConfirmAction } from '#renderer/ui/overlays/alert-dialog.tsx';

type RemoveButtonProps = {
  /** The question before it, and what follows from it. */
  title: string;
  description: string;
  isRemoving: boolean;
  disabled: boolean;
  onRemove: () => void;
};

/** At the end of a record's row. */
export function RemoveButton({
  title,
  description,
  isRemoving,
  disabled,
  onRemove,
}: RemoveButtonProps) {
  return (
    <ConfirmAction
      trigger={
        <Button
          variant="ghost"
          size="xs"
          className="text-destructive"
          disabled={disabled}
          isBusy={isRemoving}
        >
          Remove
        </Button>
      }
      title={title}
      description={description}
      confirmLabel="Remove"
      onConfirm={onRemove}
    />
  );
}
