/** The media of a post, one at a time, with the texts that go over them. */

import { ChevronLeft, ChevronRight, Film } from 'lucide-react';
import { pageAddressOf } from '#bridge/media.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Picture } from './picture.tsx';
import { SlideshowVisualOverlay } from './slideshow/overlay.tsx';
import type { PostMediaItem, SlideshowSlide } from './slideshow/slides.ts';

type PostMediaPreviewProps = {
  /** At least one. */
  items: readonly PostMediaItem[];
  /** Empty for media that go out as they are. */
  slides: readonly SlideshowSlide[];
  selectedIndex: number;
  onSelectedIndexChange: (index: number) => void;
};

const STEP = 'absolute top-1/2 -translate-y-1/2';

/** Twice the widest frame, so that it is sharp on every screen. */
const OVERLAY_WIDTH = 840;

export function PostMediaPreview({
  items,
  slides,
  selectedIndex,
  onSelectedIndexChange,
}: PostMediaPreviewProps) {
  const index = Math.min(selectedIndex, items.length - 1);
  const item = items[index];
  const slide = slides[index];
  if (!item) return null;
  const address = pageAddressOf(item.url);
  const isVideo = isVideoItem(item);
  const step = (by: number) => onSelectedIndexChange((index + by + items.length) % items.length);
  return (
    <div className="grid min-w-0 content-start justify-items-center gap-3">
      <div className="relative flex max-w-full justify-center">
        <div
          className={cx(
            'relative overflow-hidden rounded-control bg-muted',
            slide && 'aspect-[9/16] w-[min(100%,calc(60vh*9/16),420px)] min-w-56',
          )}
        >
          {isVideo ? (
            // biome-ignore lint/a11y/useMediaCaption: nobody has written any
            <video
              key={address}
              src={address}
              controls
              playsInline
              preload="metadata"
              className={slide ? 'size-full object-cover' : 'max-h-[60vh] max-w-full'}
            />
          ) : (
            <img
              src={address}
              crossOrigin="anonymous"
              alt=""
              className={slide ? 'size-full object-cover' : 'max-h-[60vh] max-w-full'}
            />
          )}
          {slide && !isVideo && (
            <SlideshowVisualOverlay
              slide={slide}
              index={index}
              total={items.length}
              width={OVERLAY_WIDTH}
            />
          )}
        </div>
        {items.length > 1 && (
          <>
            <Button
              size="icon-sm"
              variant="secondary"
              aria-label="Previous image"
              className={cx(STEP, 'left-2')}
              onClick={() => step(-1)}
            >
              <ChevronLeft aria-hidden />
            </Button>
            <Button
              size="icon-sm"
              variant="secondary"
              aria-label="Next image"
              className={cx(STEP, 'right-2')}
              onClick={() => step(1)}
            >
              <ChevronRight aria-hidden />
            </Button>
          </>
        )}
      </div>
      {items.length > 1 && (
        <div className="flex max-w-full gap-1.5 overflow-x-auto p-0.5">
          {items.map((one, at) => (
            <Thumbnail
              key={one.id}
              item={one}
              place={at + 1}
              isSelected={at === index}
              onSelect={() => onSelectedIndexChange(at)}
            />
          ))}
        </div>
      )}
    </div>
  );
}

const isVideoItem = ({ mimeType }: PostMediaItem) => mimeType.startsWith('video/');

type ThumbnailProps = {
  item: PostMediaItem;
  /** From 1. */
  place: number;
  isSelected: boolean;
  onSelect: () => void;
};

function Thumbnail({ item, place, isSelected, onSelect }: ThumbnailProps) {
  const isVideo = isVideoItem(item);
  return (
    <button
      type="button"
      aria-label={`Image ${place}`}
      aria-current={isSelected}
      onClick={onSelect}
      className={cx(
        'relative size-14 shrink-0 overflow-hidden rounded-control border bg-muted',
        isSelected ? 'border-primary ring-1 ring-primary' : 'border-border',
      )}
    >
      <Picture url={pageAddressOf(item.url)} isVideo={isVideo} isDrawn className="size-full" />
      {isVideo && <Film aria-hidden className="absolute right-1 bottom-1 size-3.5" />}
    </button>
  );
}
