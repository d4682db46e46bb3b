/** The media of a post that is being written, and the library that they come from. */

import { useMutation } from '@tanstack/react-query';
import { ImagePlus, X } from 'lucide-react';
import { useState } from 'react';
import type { SocialMediaAsset } from '#common/social.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { InlineError } from '#renderer/ui/states.tsx';
import {
  assetLabel,
  uploadSocialMedia,
  useLibraryChanged,
  useWholeMediaLibrary,
} from '../api/media.ts';
import { MediaPicture, SocialMediaLibraryDialog } from '../media-picker.tsx';

type AttachedMediaProps = {
  assets: readonly SocialMediaAsset[];
  onChange: (change: (now: readonly SocialMediaAsset[]) => SocialMediaAsset[]) => void;
};

export function AttachedMedia({ assets, onChange }: AttachedMediaProps) {
  const [isLibraryOpen, setIsLibraryOpen] = useState(false);
  const [search, setSearch] = useState('');
  const library = useWholeMediaLibrary(isLibraryOpen, search);
  const libraryChanged = useLibraryChanged();
  const upload = useMutation({
    mutationFn: (file: File) => uploadSocialMedia(file),
    onSuccess: (asset) => {
      onChange((now) => [...now, asset]);
      libraryChanged();
    },
  });
  const toggle = (asset: SocialMediaAsset) =>
    onChange((now) => {
      const others = now.filter(({ id }) => id !== asset.id);
      return others.length < now.length ? others : [...now, asset];
    });
  return (
    <div className="grid gap-2">
      <div className="flex flex-wrap gap-2">
        {assets.map((asset) => (
          <span
            key={asset.id}
            className="relative size-24 overflow-hidden rounded-control bg-muted"
          >
            <MediaPicture asset={asset} className="size-full" />
            <Button
              size="icon-xs"
              variant="secondary"
              aria-label={`Remove ${assetLabel(asset)}`}
              className="absolute top-1 right-1"
              onClick={() => toggle(asset)}
            >
              <X aria-hidden />
            </Button>
          </span>
        ))}
        <button
          type="button"
          onClick={() => setIsLibraryOpen(true)}
          className="grid size-24 place-content-center justify-items-center gap-1 rounded-control border border-dashed border-strong text-label text-muted transition-colors hover:bg-muted"
        >
          <ImagePlus aria-hidden className="size-4" />
          Add media
        </button>
      </div>
      <Failure error={upload.error} otherwise="Upload failed" />
      <SocialMediaLibraryDialog
        open={isLibraryOpen}
        onOpenChange={setIsLibraryOpen}
        search={{ text: search, onSearch: setSearch }}
        selectedIds={assets.map(({ id }) => id)}
        assets={library.data?.pages.flatMap(({ data }) => data) ?? []}
        isLoading={library.isLoading}
        failure={
          library.error && (
            <InlineError
              className="py-3"
              onRetry={() =>
                void (library.isFetchNextPageError ? library.fetchNextPage() : library.refetch())
              }
              retrying={library.isFetching}
            >
              Couldn't load the library: {library.error.message}
            </InlineError>
          )
        }
        uploading={upload.isPending}
        onToggle={toggle}
        onFileChange={({ target }) => {
          const [file] = target.files ?? [];
          if (file) upload.mutate(file);
          // The same file can be chosen again.
          target.value = '';
        }}
        onEndReached={library.hasNextPage ? () => void library.fetchNextPage() : undefined}
      />
    </div>
  );
}
