import { pageAddressOf } from '#bridge/media.ts';
import type { SocialPost } from '#common/social.ts';
import { Picture } from '../picture.tsx';
import { SlideshowVisualOverlay } from '../slideshow/overlay.tsx';
import { slideshowOf } from '../slideshow/slides.ts';

/** Twice the width on the screen. */
const OVERLAY_WIDTH = 192;

/** The slides of the post, as they will be published. */
export function AttachedSlides({ post }: { post: SocialPost }) {
  const { items, slides } = slideshowOf(post);
  return (
    <div className="grid justify-items-start gap-3">
      <ul className="flex flex-wrap gap-2">
        {items.map(({ id, url }, index) => (
          <li
            key={id}
            className="relative aspect-[9/16] w-24 overflow-hidden rounded-control bg-muted"
          >
            <Picture url={pageAddressOf(url)} isVideo={false} isDrawn className="size-full" />
            {slides[index] && (
              <SlideshowVisualOverlay
                slide={slides[index]}
                index={index}
                total={items.length}
                width={OVERLAY_WIDTH}
              />
            )}
          </li>
        ))}
      </ul>
      <p className="text-label text-muted">
        To change them, open the post and choose "Edit slides".
      </p>
    </div>
  );
}
