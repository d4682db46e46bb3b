/** Chooses files of a library, or adds one to it. Whoever opens it owns the list and the selection. */

import { Check, Film, Music, Upload } from 'lucide-react';
import { type ChangeEvent, type ReactNode, useEffect, useRef } from 'react';
import type { SocialMediaAsset } from '#common/social.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { SHORT_LIST } from '#renderer/ui/findable.ts';
import { formatBytes, formatDay } from '#renderer/ui/formatters.ts';
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { SearchInput } from '#renderer/ui/search-input.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';
import { assetDisplayUrl, assetLabel, isVideo } from './api/media.ts';
import { Picture } from './picture.tsx';

type SocialMediaLibraryGridProps = {
  assets: readonly SocialMediaAsset[];
  isLoading: boolean;
  selectedIds?: readonly string[];
  onToggleSelect?: (asset: SocialMediaAsset) => void;
  /** The end of the list has come into view. */
  onEndReached?: (() => void) | undefined;
  emptyMessage?: string;
  className?: string;
};

function SocialMediaLibraryGrid({
  assets,
  isLoading,
  selectedIds = [],
  onToggleSelect,
  onEndReached,
  emptyMessage = 'No media uploaded yet.',
  className,
}: SocialMediaLibraryGridProps) {
  if (isLoading) return <LoadingState label="Loading library…" />;
  if (assets.length === 0) return <p className="py-12 text-center text-muted">{emptyMessage}</p>;
  return (
    <div className={cx('grid grid-cols-3 gap-2 sm:grid-cols-4', className)}>
      {assets.map((asset) => (
        <MediaTile
          key={asset.id}
          asset={asset}
          isSelected={selectedIds.includes(asset.id)}
          onToggle={onToggleSelect && (() => onToggleSelect(asset))}
        />
      ))}
      {onEndReached && <EndOfList key={assets.length} onReached={onEndReached} />}
    </div>
  );
}

function EndOfList({ onReached }: { onReached: () => void }) {
  const mark = useRef<HTMLDivElement>(null);
  const reached = useRef(onReached);
  useEffect(() => {
    const observer = new IntersectionObserver(([entry]) => {
      if (entry?.isIntersecting) reached.current();
    });
    if (mark.current) observer.observe(mark.current);
    return () => observer.disconnect();
  }, []);
  return <div ref={mark} className="col-span-full h-px" />;
}

type MediaTileProps = {
  asset: SocialMediaAsset;
  isSelected: boolean;
  onToggle: (() => void) | undefined;
};

function MediaTile({ asset, isSelected, onToggle }: MediaTileProps) {
  return (
    <button
      type="button"
      disabled={!onToggle}
      onClick={onToggle}
      aria-label={assetLabel(asset)}
      aria-pressed={isSelected}
      className={cx(
        'relative aspect-[9/16] overflow-hidden rounded-control bg-muted -outline-offset-2',
        isSelected && 'ring-2 ring-info',
      )}
    >
      <MediaPicture asset={asset} className="size-full" />
      {isVideo(asset) && <Film aria-hidden className="absolute top-2 left-2 size-4" />}
      {isSelected && (
        <span className="absolute top-2 right-2 grid size-5 place-items-center rounded-full bg-info text-on-primary">
          <Check aria-hidden className="size-3.5" />
        </span>
      )}
      <span className="absolute inset-x-0 bottom-0 flex justify-between bg-linear-to-t from-window to-transparent px-2 pt-6 pb-1.5 text-caption">
        <span>{formatDay(asset.createdAt)}</span>
        <span>{formatBytes(asset.sizeBytes)}</span>
      </span>
    </button>
  );
}

/** A picture, or the first frame of a video. */
export function MediaPicture({
  asset,
  className,
}: {
  asset: SocialMediaAsset;
  className?: string;
}) {
  if (asset.mimeType.startsWith('audio/')) {
    return (
      <span className={cx('grid place-items-center', className)}>
        <span className="grid max-w-full justify-items-center gap-2 p-2 text-label text-muted">
          <Music aria-hidden className="size-5" />
          <span className="line-clamp-3 wrap-anywhere">{assetLabel(asset)}</span>
        </span>
      </span>
    );
  }
  return <Picture url={assetDisplayUrl(asset)} isVideo={isVideo(asset)} className={className} />;
}

type SocialMediaLibraryDialogProps = {
  open: boolean;
  onOpenChange: (open: boolean) => void;
  selectedIds: readonly string[];
  assets: readonly SocialMediaAsset[];
  isLoading: boolean;
  /** Why files are missing from the list. */
  failure?: ReactNode;
  uploading: boolean;
  onToggle: (asset: SocialMediaAsset) => void;
  onFileChange: (event: ChangeEvent<HTMLInputElement>) => void;
  /** What the names of the assets have in them. */
  search?: { text: string; onSearch: (text: string) => void };
  onEndReached?: (() => void) | undefined;
  description?: string;
  /** The types of files that can be added. */
  accept?: string;
};

export function SocialMediaLibraryDialog({
  open,
  onOpenChange,
  selectedIds,
  assets,
  isLoading,
  failure,
  uploading,
  onToggle,
  onFileChange,
  search,
  onEndReached,
  description = 'Pick images and videos. Select more than one for a carousel.',
  accept = 'image/*,video/*',
}: SocialMediaLibraryDialogProps) {
  const fileInput = useRef<HTMLInputElement>(null);
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-2xl">
        <DialogHeader>
          <DialogTitle>Library</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <div className="flex items-center justify-between gap-4">
          <p className="text-label text-muted">
            {selectedIds.length > 0
              ? `${selectedIds.length} selected`
              : 'Upload a new file or choose from saved media.'}
          </p>
          {search && (search.text !== '' || assets.length > SHORT_LIST) && (
            <SearchInput
              aria-label="Search the library"
              placeholder="Search…"
              onSearch={search.onSearch}
              className="ml-auto h-7 w-36"
            />
          )}
          <Button
            size="sm"
            variant="outline"
            isBusy={uploading}
            onClick={() => fileInput.current?.click()}
          >
            <Upload aria-hidden />
            Upload
          </Button>
          <input
            ref={fileInput}
            type="file"
            accept={accept}
            aria-label="File"
            className="hidden"
            onChange={onFileChange}
          />
        </div>
        <div className="max-h-[min(55vh,420px)] overflow-y-auto p-0.5">
          {(assets.length > 0 || !failure) && (
            <SocialMediaLibraryGrid
              assets={assets}
              isLoading={isLoading}
              selectedIds={selectedIds}
              onToggleSelect={onToggle}
              onEndReached={onEndReached}
              emptyMessage={
                search?.text ? 'No files match.' : 'No saved media yet. Upload once, reuse anytime.'
              }
            />
          )}
          {failure}
        </div>
        <DialogFooter>
          <DialogClose asChild>
            <Button variant="soft">Done</Button>
          </DialogClose>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
