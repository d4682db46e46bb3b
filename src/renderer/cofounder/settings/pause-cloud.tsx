import { useMutation } from '@tanstack/react-query';
import { THIS_MACHINE } from '#renderer/data/machine.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { useUpdatePreferences } from '../data/preferences.ts';

type PauseCloudProps = { onClose: () => void; onSwitch: () => void };

/** Asked before the co-founder moves to this machine: from then on no page reaches the one in the cloud. */
export function PauseCloud({ onClose, onSwitch }: PauseCloudProps) {
  const { mutateAsync } = useUpdatePreferences();
  const move = () => {
    onClose();
    onSwitch();
  };
  const pause = useMutation({ mutationFn: () => mutateAsync({ enabled: false }), onSuccess: move });
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>Pause Launchmate in the cloud?</DialogTitle>
          <DialogDescription>
            Otherwise it goes on writing briefings there and sending them to you, and you won't find
            them on {THIS_MACHINE}. Its settings in the cloud switch it on again.
          </DialogDescription>
        </DialogHeader>
        <Failure error={pause.error} />
        <DialogFooter>
          <Button variant="outline" disabled={pause.isPending} onClick={move}>
            Let it go on
          </Button>
          <Button isBusy={pause.isPending} onClick={() => pause.mutate()}>
            Pause the cloud
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
