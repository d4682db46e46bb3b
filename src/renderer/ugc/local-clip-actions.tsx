import { Download, FolderOpen, Send } from 'lucide-react';
import { useState } from 'react';
import { socialMediaRoutes } from '#common/api/social.ts';
import type { SocialMediaAsset } from '#common/social.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { isMac } from '#renderer/data/machine.ts';
import { normalizeMediaAsset } from '#renderer/social/api/media.ts';
import { pageOf } from '#renderer/social/api/pages.ts';
import { setComposeHandoff } from '#renderer/social/navigation/handoff.ts';
import { socialComposeHref } from '#renderer/social/navigation/paths.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { download } from '#renderer/ui/save-file.ts';
import { useLocalAssetActions } from './data/mutations.ts';
import { LIBRARY_PAGE } from './data/queries.ts';
import { useUgcNav } from './navigation.tsx';

type LocalClipActionsProps = {
  /** Of a video in the library on this machine. */
  assetId: string;
  /** Goes with it into the post. */
  caption?: string;
  /** One below the other. */
  compact?: boolean;
  className?: string;
};

/** A video that was uploaded long ago isn't among the newest any more. */
async function findCloudMediaAsset(id: string, page = 1): Promise<SocialMediaAsset | undefined> {
  const wanted = { page, limit: LIBRARY_PAGE, type: 'video' };
  const { data, meta } = pageOf(
    await callApi(socialMediaRoutes.listMedia, wanted),
    normalizeMediaAsset,
  );
  const isLast = data.length === 0 || meta.page * meta.limit >= meta.total;
  return (
    data.find((asset) => asset.id === id) ??
    (isLast ? undefined : findCloudMediaAsset(id, page + 1))
  );
}

/** What one does with a finished video: keep it, find it, post it. */
export function LocalClipActions({
  assetId,
  caption,
  compact = false,
  className,
}: LocalClipActionsProps) {
  const { exportFile, reveal, upload } = useLocalAssetActions();
  const { navigateHref } = useUgcNav();
  const [savedTo, setSavedTo] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isPosting, setPosting] = useState(false);
  const attempt = (action: Promise<unknown>) => {
    setError(null);
    return action.catch((failure: Error) => setError(failure.message));
  };

  const save = async () => {
    const reply = await exportFile.mutateAsync(assetId);
    if ('address' in reply) download(reply.name, reply.address);
    setSavedTo('path' in reply ? reply.path : null);
  };
  const uploaded = async (again = false): Promise<SocialMediaAsset> => {
    const { cloudAssetId, isNew } = await upload.mutateAsync({ assetId, again });
    const asset = await findCloudMediaAsset(cloudAssetId);
    if (asset) return asset;
    // Somebody has deleted it there since.
    if (!isNew) return uploaded(true);
    throw new Error(
      "Uploaded, but the video isn't in your Library yet — open Compose and pick it from the Library.",
    );
  };
  const post = async () => {
    setComposeHandoff({ media: [await uploaded()], caption, isPlanned: true });
    navigateHref(socialComposeHref());
  };
  const startPost = () => {
    setPosting(true);
    void attempt(post()).finally(() => setPosting(false));
  };

  return (
    <div className={cx('nodrag grid gap-1.5', className)}>
      <div className={cx('grid gap-1.5', !compact && 'grid-cols-3')}>
        <Button
          variant="outline"
          size="sm"
          isBusy={exportFile.isPending}
          onClick={() => void attempt(save())}
        >
          <Download aria-hidden />
          Save video…
        </Button>
        <Button
          variant="outline"
          size="sm"
          onClick={() => void attempt(reveal.mutateAsync(assetId))}
        >
          <FolderOpen aria-hidden />
          {isMac ? 'Show in Finder' : 'Show in folder'}
        </Button>
        <Button variant="soft" size="sm" isBusy={isPosting} onClick={startPost}>
          <Send aria-hidden />
          Upload & schedule
        </Button>
      </div>
      {savedTo && (
        <p title={savedTo} className="truncate text-label text-muted">
          Saved to {savedTo}
        </p>
      )}
      <Failure error={error} />
    </div>
  );
}
