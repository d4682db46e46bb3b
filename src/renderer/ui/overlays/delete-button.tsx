import { Trash2 } from 'lucide-react';
import type { ComponentProps } from 'react';
import { Button } from '../controls.tsx';
import { ConfirmAction } from './alert-dialog.tsx';

type DeleteButtonProps = Omit<ComponentProps<typeof ConfirmAction>, 'trigger'> & {
  label: string;
  disabled?: boolean;
};

/** At the end of a row or bar, for what stands there. */
export const DeleteButton = ({ label, disabled, ...question }: DeleteButtonProps) => (
  <ConfirmAction
    {...question}
    trigger={
      <Button variant="ghost" size="icon-sm" aria-label={label} disabled={disabled}>
        <Trash2 aria-hidden />
      </Button>
    }
  />
);
