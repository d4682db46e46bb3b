import { cx } from '#renderer/ui/cx.ts';

type PictureProps = {
  url: string;
  isVideo: boolean;
  className?: string | undefined;
  /** Also drawn into a canvas, which wants its host's leave: a copy without it can't be used again. */
  isDrawn?: boolean;
};

/** A picture, or the first frame of a video, that fills its place. */
export const Picture = ({ url, isVideo, className, isDrawn = false }: PictureProps) =>
  isVideo ? (
    <video
      src={url}
      muted
      playsInline
      preload="metadata"
      className={cx('object-cover', className)}
    />
  ) : (
    <img
      src={url}
      crossOrigin={isDrawn ? 'anonymous' : undefined}
      alt=""
      loading="lazy"
      decoding="async"
      className={cx('object-cover', className)}
    />
  );
