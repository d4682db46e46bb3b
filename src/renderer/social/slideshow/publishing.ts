/** Before a slideshow goes out, its texts are drawn into its pictures. */

import { pageAddressOf } from '#bridge/media.ts';
import type { SocialPost, SocialPostExtra } from '#common/social.ts';
import { uploadSocialMedia } from '../api/media.ts';
import { updateSocialPostMedia } from '../api/posts.ts';
import { renderSlideshowSlideBlob } from './drawing.ts';
import {
  isDrawn,
  isSlideshow,
  OVERLAY_DRAWN,
  OVERLAY_OPEN,
  type Slideshow,
  slideshowExtra,
  slideshowOf,
} from './slides.ts';

/** One after the other, in their order. */
async function renderSlideshowMediaForUpload(
  post: Pick<SocialPost, 'id'>,
  { items, slides }: Slideshow,
): Promise<File[]> {
  const pictures = items
    .map(({ url, mimeType }, index) => ({ url, mimeType, slide: slides[index] }))
    .filter(({ mimeType }) => !mimeType.startsWith('video/'));
  const files: File[] = [];
  for (const [index, { url, slide }] of pictures.entries()) {
    if (!slide) continue;
    const imageUrl = pageAddressOf(url);
    const blob = await renderSlideshowSlideBlob({ imageUrl, slide, index, total: pictures.length });
    const name = `slideshow-${post.id}-${index + 1}.jpg`;
    files.push(new File([blob], name, { type: 'image/jpeg' }));
  }
  if (files.length === 0) {
    throw new Error('No slideshow images could be prepared for publishing.');
  }
  return files;
}

/** Draws, uploads and stores the pictures that are published. */
export async function storeDrawnSlides(
  post: SocialPost,
  slideshow: Slideshow,
  extra: SocialPostExtra = {},
): Promise<SocialPost> {
  const mediaIds: string[] = [];
  for (const file of await renderSlideshowMediaForUpload(post, slideshow)) {
    mediaIds.push((await uploadSocialMedia(file)).id);
  }
  return updateSocialPostMedia({
    id: post.id,
    media_ids: mediaIds,
    extra: {
      ...slideshowExtra(slideshow),
      ...extra,
      renderMode: OVERLAY_DRAWN,
      renderedAt: new Date().toISOString(),
      renderedMediaIds: mediaIds,
    },
  });
}

/** For a post that is about to be sent or planned: nothing where it's done, or where nothing is to do. */
export async function drawOpenSlides(post: SocialPost): Promise<SocialPost> {
  const isOpen = isSlideshow(post) && !isDrawn(post);
  return isOpen ? storeDrawnSlides(post, slideshowOf(post)) : post;
}

type SlidesToSave = { post: SocialPost; slideshow: Slideshow; extra?: SocialPostExtra };

/** A post that waits for its hour must have the texts in its pictures by then; a draft has time. */
export const saveSlides = ({ post, slideshow, extra }: SlidesToSave): Promise<SocialPost> =>
  post.status === 'pending'
    ? storeDrawnSlides(post, slideshow, extra)
    : updateSocialPostMedia(slideshowDraft(post, slideshow, extra));

/** Of pictures whose assets aren't known, the post keeps those that it has. */
export function slideshowDraft(
  post: SocialPost,
  slideshow: Slideshow,
  extra: SocialPostExtra = {},
) {
  const ids = slideshow.items.flatMap(({ assetId }) => assetId ?? []);
  return {
    id: post.id,
    ...(ids.length === slideshow.items.length && { media_ids: ids }),
    extra: {
      ...slideshowExtra(slideshow),
      ...extra,
      renderMode: OVERLAY_OPEN,
      editedAt: new Date().toISOString(),
    },
  };
}
