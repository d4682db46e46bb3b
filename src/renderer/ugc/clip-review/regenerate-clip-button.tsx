import { RefreshCw } from 'lucide-react';
import type { PublicClip } from '#bridge/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { useUgcMutations } from '../data/mutations.ts';

export function RegenerateClipButton({ clip }: { clip: PublicClip }) {
  const { regenerateClip } = useUgcMutations();
  const { isPending, error } = regenerateClip;
  return (
    <div className="grid gap-1.5">
      <Button
        variant="outline"
        size="sm"
        title="Re-run only this shot in Studio; this clip is marked rejected"
        isBusy={isPending}
        onClick={() => regenerateClip.mutate({ clip })}
      >
        <RefreshCw aria-hidden />
        Regenerate this shot
      </Button>
      <Failure error={error} />
    </div>
  );
}
