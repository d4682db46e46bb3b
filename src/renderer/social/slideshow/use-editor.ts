/** The slides that are being edited, in the editor and in the post's dialog alike. */

import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { SocialPost } from '#common/social.ts';
import { uploadSocialMedia, useLibraryChanged } from '../api/media.ts';
import {
  addSlide,
  clampIndex,
  deleteSlide,
  duplicateSlide,
  moveSlide,
  type SlideshowEdit,
  type SlideshowSlide,
  slideshowOf,
  withSlide,
} from './slides.ts';

export function useSlideshowEditor(post: SocialPost) {
  const [{ slideshow, selectedIndex }, setEdit] = useState<SlideshowEdit>(() => ({
    slideshow: slideshowOf(post),
    selectedIndex: 0,
  }));
  const [first] = useState(slideshow);
  const libraryChanged = useLibraryChanged();
  const index = clampIndex(selectedIndex, slideshow.items.length - 1);
  const upload = useMutation({
    mutationFn: (file: File) => uploadSocialMedia(file),
    onSuccess: ({ id, publicUrl: url, mimeType }) => {
      setEdit((now) => addSlide(now.slideshow, { id, assetId: id, url, mimeType }));
      libraryChanged();
    },
  });
  return {
    slideshow,
    selectedIndex: index,
    upload,
    isChanged: slideshow !== first,
    select: (next: number) => setEdit((now) => ({ ...now, selectedIndex: next })),
    change: (changes: Partial<SlideshowSlide>) =>
      setEdit({ slideshow: withSlide(slideshow, index, changes), selectedIndex: index }),
    move: (delta: -1 | 1) => setEdit(moveSlide(slideshow, index, delta)),
    duplicate: () => setEdit(duplicateSlide(slideshow, index)),
    remove: () => setEdit(deleteSlide(slideshow, index)),
  };
}

export type SlideshowEditor = ReturnType<typeof useSlideshowEditor>;
