import { Download, FolderOpen, Send } from 'lucide-react';
import { useState } from 'react';
import { isMac } from '#renderer/data/machine.ts';
import { readSocialPage } from '#renderer/social/api/calls.ts';
import { normalizeMediaAsset } from '#renderer/social/api/media.ts';
import { setComposeHandoff } from '#renderer/social/navigation/handoff.ts';
import { socialComposeHref } from '#renderer/social/navigation/paths.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Spinner } from '#renderer/ui/states.tsx';
import { useLocalAssetActions } from './data/mutations.ts';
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

const NEWEST = { page: 1, limit: 24 };

async function findCloudMediaAsset(id: string) {
  const { data } = await readSocialPage('/media', NEWEST, normalizeMediaAsset);
  return data.find((asset) => asset.id === id);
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
  const attempt = (action: Promise<unknown>) =>
    action.catch((failure: Error) => setError(failure.message));

  const save = async () => {
    const reply = await exportFile.mutateAsync(assetId);
    setSavedTo('path' in reply ? reply.path : null);
  };
  const post = async () => {
    const { cloudAssetId } = await upload.mutateAsync(assetId);
    const asset = await findCloudMediaAsset(cloudAssetId);
    if (!asset) {
      throw new Error(
        "Uploaded, but the video isn't in your Library yet — open Compose and pick it from the Library.",
      );
    }
    setComposeHandoff({ media: [asset], caption });
    navigateHref(socialComposeHref());
  };
  const startPost = () => {
    setError(null);
    setPosting(true);
    void attempt(post()).finally(() => setPosting(false));
  };

  return (
    <div className={cx('nodrag grid gap-1.5', className)}>
      <div className={cx('grid gap-1.5', !compact && 'grid-cols-3')}>
        <Button
          variant="outline"
          size="sm"
          disabled={exportFile.isPending}
          onClick={() => void attempt(save())}
        >
          {exportFile.isPending ? <Spinner /> : <Download aria-hidden />}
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
        <Button variant="soft" size="sm" disabled={isPosting} onClick={startPost}>
          {isPosting ? <Spinner /> : <Send aria-hidden />}
          Upload & schedule
        </Button>
      </div>
      {savedTo && (
        <p title={savedTo} className="truncate text-label text-muted">
          Saved to {savedTo}
        </p>
      )}
      {error && <p className="text-label text-destructive">{error}</p>}
    </div>
  );
}
