import { Clapperboard, RefreshCw } from 'lucide-react';
import { asText } from '#common/loose-values.ts';
import type { PublicClip } from '#common/ugc.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { useUgcMutations } from '../data/mutations.ts';
import { useCostLabel } from '../data/prices.ts';
import { isRunOpen, useRegenerationQuote, useStudioRun } from '../data/queries.ts';
import { studioFileHref, UgcLink } from '../navigation.tsx';

/** For a clip that isn't good enough, or that couldn't be made. */
export function RegenerateClipButton({ clip }: { clip: PublicClip }) {
  const { studioFileId, sourceNodeId } = clip.metadata;
  const fileId = asText(studioFileId);
  const isCut = clip.videoModelId === 'sequence-render';
  if (!fileId || !isCut) return <Regeneration clip={clip} isShot={fileId !== null} />;
  // Cut once more, the same shots give the same video.
  return (
    <Button asChild variant="outline" size="sm">
      <UgcLink href={studioFileHref(fileId, asText(sourceNodeId) ?? undefined)}>
        <Clapperboard aria-hidden />
        Change its shots in Studio
      </UgcLink>
    </Button>
  );
}

function Regeneration({ clip, isShot }: { clip: PublicClip; isShot: boolean }) {
  const { mutate, isPending, error } = useUgcMutations().regenerateClip;
  const price = useCostLabel()(useRegenerationQuote(clip).data, { suffix: false });
  const { data: run } = useStudioRun(asText(clip.metadata.regeneratedByRunId));
  if (isRunOpen(run)) {
    return (
      <p className="flex h-7 items-center gap-2 text-label text-muted">
        <Spinner />
        Being made again
      </p>
    );
  }
  const isFailed = clip.status === 'failed' || run?.status === 'failed';
  const label = isFailed ? 'Try again' : isShot ? 'Regenerate this shot' : 'Make it again';
  return (
    <div className="grid justify-items-start gap-1.5">
      <Button
        variant="outline"
        size="sm"
        title={isFailed ? undefined : 'A new clip comes for review; this one is marked rejected'}
        isBusy={isPending}
        onClick={() => mutate({ clip })}
      >
        <RefreshCw aria-hidden />
        {label}
        {price && <span className="text-muted tabular-nums">{price}</span>}
      </Button>
      <Failure error={error ?? (run?.status === 'failed' ? run.error : null)} />
    </div>
  );
}
