import { DatabaseZap } from 'lucide-react';
import { Button } from '#renderer/ui/controls.tsx';
import { EmptyState, getErrorMessage } from '#renderer/ui/states.tsx';
import { useRenewCofounder } from './runtime.ts';

/** In the place of every page that would only say that it can't be read. */
export function DamagedDatabase() {
  const { mutate, isPending, error } = useRenewCofounder();
  return (
    <EmptyState
      icon={DatabaseZap}
      tone="plain"
      className="min-h-full"
      title="The co-founder's database is damaged"
      description="It can't be opened any more. The co-founder can begin anew with your apps and synced figures; the old database is kept beside the new one."
      errorMessage={getErrorMessage(error)}
      action={
        <Button isBusy={isPending} onClick={() => mutate()}>
          Begin anew
        </Button>
      }
    />
  );
}
