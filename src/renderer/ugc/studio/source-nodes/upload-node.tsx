import { useMutation, useQueryClient } from '@tanstack/react-query';
import { Upload } from 'lucide-react';
import { type ChangeEvent, useState } from 'react';
import type { SocialMediaAsset } from '#common/social.ts';
import {
  assetDisplayUrl,
  uploadSocialMedia,
  useLibraryChanged,
  useWholeMediaLibrary,
} from '#renderer/social/api/media.ts';
import { SocialMediaLibraryDialog } from '#renderer/social/media-picker.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { LoadFailure } from '#renderer/ui/query-view.tsx';
import { ugcLocalKeys } from '../../data/keys.ts';
import { useIsLocalUgc } from '../../data/mode.tsx';
import { uploadLocalMedia } from '../../data/mutations.ts';
import { useLocalLibrary } from '../../data/queries.ts';
import { editNode, useStudioStore } from '../editor-store/store.ts';
import { MediaFrame, MediaImage, MediaPlaceholder, MediaVideo } from '../node-shell/media.tsx';
import { type NodeCardProps, StudioNodeShell } from '../node-shell/shell.tsx';

const FRAME_HEIGHT = 256;

export function UploadNode({ id, data, selected }: NodeCardProps<'upload'>) {
  const { assetId, mimeType = '', name } = data;
  const preview = useStudioStore(({ uploads }) => uploads[assetId ?? '']);
  const [isOpen, setOpen] = useState(false);
  const take = (asset: SocialMediaAsset) => {
    const file = { assetId: asset.id, mimeType: asset.mimeType, name: asset.name };
    editNode(id, file);
    useStudioStore.getState().rememberUpload({ ...file, url: assetDisplayUrl(asset) });
    setOpen(false);
  };
  const upload = useUpload(take);
  return (
    <StudioNodeShell kind="upload" {...{ id, data, selected }}>
      <MediaFrame height={FRAME_HEIGHT}>
        {preview ? (
          <Preview url={preview.url} mimeType={mimeType} name={name} />
        ) : (
          <MediaPlaceholder
            icon={Upload}
            text="Phone-filmed screen, screen recording, b-roll, a photo, or a track you own"
          />
        )}
      </MediaFrame>
      <div className="flex items-center gap-2 p-2 pl-3">
        <p title={name ?? undefined} className="min-w-0 flex-1 truncate text-label text-muted">
          {name ?? (assetId ? 'Library file' : 'No file yet')}
        </p>
        <Button variant="soft" size="xs" className="nodrag" onClick={() => setOpen(true)}>
          {assetId ? 'Change' : 'Choose file'}
        </Button>
      </div>
      <Failure error={upload.error} otherwise="Upload failed" className="px-3 pb-2" />
      <LibraryDialog
        {...{ isOpen, setOpen }}
        chosen={assetId}
        onTake={take}
        isUploading={upload.isPending}
        onFile={upload.mutate}
      />
    </StudioNodeShell>
  );
}

function Preview({ url, mimeType, name }: { url: string; mimeType: string; name?: string | null }) {
  if (mimeType.startsWith('video/')) return <MediaVideo url={url} />;
  if (mimeType.startsWith('audio/')) {
    // biome-ignore lint/a11y/useMediaCaption: a file of the user's own
    return <audio src={url} controls preload="metadata" className="nodrag w-full px-3" />;
  }
  return <MediaImage url={url} alt={name ?? 'Photo'} />;
}

/** Into the library of the side that makes the videos. */
function useUpload(onDone: (asset: SocialMediaAsset) => void) {
  const isLocal = useIsLocalUgc();
  const queryClient = useQueryClient();
  const libraryChanged = useLibraryChanged();
  return useMutation({
    mutationFn: (file: File) => (isLocal ? uploadLocalMedia(file) : uploadSocialMedia(file)),
    onSuccess: (asset) => {
      if (isLocal) void queryClient.invalidateQueries({ queryKey: ugcLocalKeys.library });
      else libraryChanged();
      onDone(asset);
    },
  });
}

type LibraryDialogProps = {
  isOpen: boolean;
  setOpen: (isOpen: boolean) => void;
  chosen: string | undefined;
  onTake: (asset: SocialMediaAsset) => void;
  isUploading: boolean;
  onFile: (file: File) => void;
};

function LibraryDialog({
  isOpen,
  setOpen,
  chosen,
  onTake,
  isUploading,
  onFile,
}: LibraryDialogProps) {
  const isLocal = useIsLocalUgc();
  const local = useLocalLibrary(isOpen && isLocal);
  const cloud = useWholeMediaLibrary(isOpen && !isLocal);
  const library = isLocal ? local : cloud;
  const assets = (isLocal ? local : cloud).data?.pages.flatMap(({ data }) => data) ?? [];
  const pick = ({ target }: ChangeEvent<HTMLInputElement>) => {
    const file = target.files?.[0];
    // The same file can be chosen again.
    target.value = '';
    if (file) onFile(file);
  };
  return (
    <SocialMediaLibraryDialog
      open={isOpen}
      onOpenChange={setOpen}
      description="Pick a photo, a clip or a sound."
      accept="image/*,video/*,audio/*"
      selectedIds={chosen ? [chosen] : []}
      assets={assets}
      isLoading={library.isLoading}
      failure={library.error && <LoadFailure query={library} what="the library" className="py-3" />}
      uploading={isUploading}
      onToggle={onTake}
      onEndReached={library.hasNextPage ? () => void library.fetchNextPage() : undefined}
      onFileChange={pick}
    />
  );
}
