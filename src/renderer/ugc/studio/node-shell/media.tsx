import type { ReactNode } from 'react';
import { cx } from '#renderer/ui/cx.ts';
import type { Icon } from '#renderer/ui/icon.ts';

const PHOTO_HEIGHT = 224;

type MediaFrameProps = { busy?: boolean; height?: number; children: ReactNode };

/** Holds what a node shows of its picture, clip or sound. */
export function MediaFrame({ busy = false, height = PHOTO_HEIGHT, children }: MediaFrameProps) {
  return (
    <div
      className="relative grid w-full grid-cols-1 grid-rows-1 place-items-center overflow-hidden rounded-t-panel bg-muted/60 text-center"
      style={{ height }}
    >
      {children}
      {busy && <span aria-hidden className="absolute inset-0 animate-pulse bg-info/10" />}
    </div>
  );
}

export const MediaPlaceholder = ({ icon: Mark, text }: { icon: Icon; text: string }) => (
  <div className="grid max-w-56 justify-items-center gap-2 p-4 text-label text-balance text-muted">
    <Mark aria-hidden className="size-5 opacity-60" />
    {text}
  </div>
);

export const MediaImage = ({ url, alt }: { url: string; alt: string }) => (
  <img src={url} alt={alt} draggable={false} className="size-full object-contain" />
);

/** A new address is another clip: the player begins anew. */
export const MediaVideo = ({ url }: { url: string }) => (
  <video
    key={url}
    src={url}
    controls
    muted
    playsInline
    preload="metadata"
    className="nodrag size-full"
  />
);

type ThumbnailsProps = {
  urls: readonly string[];
  chosen: number;
  onChoose: (place: number) => void;
  /** What a click does, before the picture's place from 1. */
  label: string;
  shape?: 'square' | 'phone';
};

/** Small pictures to choose one of. */
export function Thumbnails({ urls, chosen, onChoose, label, shape = 'phone' }: ThumbnailsProps) {
  return (
    <div className="nodrag nowheel flex gap-1.5 overflow-x-auto p-0.5">
      {urls.map((url, place) => (
        <button
          key={url}
          type="button"
          aria-label={`${label} ${place + 1}`}
          aria-pressed={place === chosen}
          onClick={() => onChoose(place)}
          className={cx(
            'shrink-0 overflow-hidden rounded-control border border-border',
            shape === 'phone' ? 'h-18 w-9' : 'size-10',
            place === chosen && 'border-transparent ring-2 ring-foreground',
          )}
        >
          <img
            src={url}
            alt=""
            loading="lazy"
            draggable={false}
            className="size-full object-cover"
          />
        </button>
      ))}
    </div>
  );
}
