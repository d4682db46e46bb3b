import { Plus } from 'lucide-react';
import { Button } from '#renderer/ui/controls.tsx';
import { useAddAppDialog } from './add-app-context.tsx';

/** The way on where something needs an app and the owner has none. */
export function AddAppButton() {
  const dialog = useAddAppDialog();
  return (
    <Button size="sm" onClick={() => dialog?.setOpen(true)}>
      <Plus aria-hidden />
      Add an app
    </Button>
  );
}
