/** Slideshows: posts of pictures, each with a text over it. Slide and picture pair by their place. */

import { asArray, asRecord, fieldsOf } from '#common/loose-values.ts';
import type { SocialPost, SocialPostExtra } from '#common/social.ts';
import { extraOf } from '../api/posts.ts';

export type SlideLayout = 'top-center' | 'center' | 'left-center' | 'bottom-center';

export const SLIDE_LAYOUTS: readonly { value: SlideLayout; label: string }[] = [
  { value: 'top-center', label: 'Top center' },
  { value: 'center', label: 'Center' },
  { value: 'left-center', label: 'Left center' },
  { value: 'bottom-center', label: 'Bottom center' },
];

export type SlideshowSlide = {
  heading: string;
  body: string;
  layout: SlideLayout;
  /** The heading stands in a white pill, and the body under it. */
  headingPill: boolean;
  textTone: 'white' | 'black';
  shadow: boolean;
};

export type PostMediaItem = {
  id: string;
  /** Unknown for a picture of which only the address is kept. */
  assetId?: string;
  /** Of the picture without its text. */
  url: string;
  mimeType: string;
};

export type CanvasPoint = { x: number; y: number };

const SLIDESHOW_TYPE = 'tiktok_slideshow';
export const OVERLAY_DRAWN = 'client_exported_overlay';
export const OVERLAY_OPEN = 'client_overlay';

export const isSlideshow = (post: Pick<SocialPost, 'extra_data'>): boolean =>
  extraOf(post).type === SLIDESHOW_TYPE;

/** Its own media have the texts in them. */
export const isDrawn = (post: Pick<SocialPost, 'extra_data'>): boolean =>
  extraOf(post).renderMode === OVERLAY_DRAWN;

/** How the text over a new picture looks, once there is one. */
const createDefaultSlide = (): SlideshowSlide => ({
  heading: '',
  body: '',
  layout: 'top-center',
  headingPill: true,
  textTone: 'white',
  shadow: true,
});

export function getSlideshowSlides(extra: SocialPostExtra): SlideshowSlide[] {
  return asArray(extra.slides).map((stored) => {
    const { heading, body, layout, headingPill, textTone, shadow } = fieldsOf(stored);
    const text = (value: unknown) => (typeof value === 'string' ? value.trim() : '');
    return {
      heading: text(heading),
      body: text(body),
      layout: SLIDE_LAYOUTS.find(({ value }) => value === layout)?.value ?? 'top-center',
      headingPill: headingPill !== false,
      textTone: textTone === 'black' ? 'black' : 'white',
      shadow: shadow !== false,
    };
  });
}

export type Slideshow = {
  items: readonly PostMediaItem[];
  /** As many as items. */
  slides: readonly SlideshowSlide[];
};

/** The pictures without their texts, and the texts. Any other post has all of its media here. */
export function slideshowOf(post: SocialPost): Slideshow {
  const extra = extraOf(post);
  const stored = getSlideshowSlides(extra);
  const assets = mediaOf(post);
  const named = namedMediaOf(post);
  const hasBackgrounds = asArray(extra.media_urls).length > 0;
  const places = isSlideshow(post)
    ? hasBackgrounds
      ? named
      : assets
    : [...assets, ...named.filter(({ item }) => !item.assetId)];
  return {
    items: places.map(({ item }) => item),
    slides: places.map(({ index }) => stored[index] ?? createDefaultSlide()),
  };
}

type Place = { item: PostMediaItem; index: number };

const mediaOf = ({ media_assets: assets = [] }: SocialPost): Place[] =>
  assets.map(({ id, publicUrl: url, mimeType }, index) => ({
    item: { id, assetId: id, url, mimeType },
    index,
  }));

/** Those of which the post keeps the address: the pictures under a slideshow's texts. */
function namedMediaOf(post: SocialPost): Place[] {
  return asArray(extraOf(post).media_urls).flatMap((url, index) => {
    if (typeof url !== 'string' || !url.trim()) return [];
    const asset = post.media_assets?.find(({ publicUrl }) => publicUrl === url);
    const item: PostMediaItem = {
      id: `extra-${index}-${url}`,
      url,
      mimeType: asset?.mimeType ?? inferMimeType(url),
      ...(asset && { assetId: asset.id }),
    };
    return [{ item, index }];
  });
}

function inferMimeType(url: string): string {
  const extension = /\.(\w+)(?:\?|$)/.exec(url)?.[1]?.toLowerCase() ?? '';
  if (['mp4', 'mov', 'webm'].includes(extension)) return 'video/mp4';
  return extension === 'png' ? 'image/png' : 'image/jpeg';
}

/** Neighbours on the canvas. */
export const getDefaultSlidePosition = (index: number): CanvasPoint => ({ x: index * 260, y: 0 });

export function getCanvasPositions(
  extra: SocialPostExtra,
  items: readonly PostMediaItem[],
): Record<string, CanvasPoint> {
  const stored = asRecord(extra.canvas_positions) ?? {};
  return Object.fromEntries(
    items.map(({ id }, index) => {
      const { x, y } = fieldsOf(stored[id]);
      const isPoint = typeof x === 'number' && typeof y === 'number';
      return [id, isPoint ? { x, y } : getDefaultSlidePosition(index)];
    }),
  );
}

// Editing: every change touches both lists alike

export const clampIndex = (value: number, max: number): number => Math.max(0, Math.min(value, max));

export type SlideshowEdit = { slideshow: Slideshow; selectedIndex: number };

export function withSlide(
  { items, slides }: Slideshow,
  index: number,
  changes: Partial<SlideshowSlide>,
): Slideshow {
  return {
    items,
    slides: slides.map((slide, at) => (at === index ? { ...slide, ...changes } : slide)),
  };
}

export function addSlide({ items, slides }: Slideshow, item: PostMediaItem): SlideshowEdit {
  return {
    slideshow: { items: [...items, item], slides: [...slides, createDefaultSlide()] },
    selectedIndex: items.length,
  };
}

export function moveSlide(
  { items, slides }: Slideshow,
  index: number,
  delta: -1 | 1,
): SlideshowEdit {
  const target = clampIndex(index + delta, items.length - 1);
  return {
    slideshow: { items: moved(items, index, target), slides: moved(slides, index, target) },
    selectedIndex: target,
  };
}

function moved<Item>(list: readonly Item[], from: number, to: number): readonly Item[] {
  const [item] = list.slice(from, from + 1);
  return item === undefined || from === to ? list : list.toSpliced(from, 1).toSpliced(to, 0, item);
}

export function duplicateSlide({ items, slides }: Slideshow, index: number): SlideshowEdit {
  const [item, slide] = [items[index], slides[index]];
  if (!item || !slide) return { slideshow: { items, slides }, selectedIndex: index };
  const copy = { ...item, id: `${item.id}-copy-${Date.now()}` };
  return {
    slideshow: {
      items: items.toSpliced(index + 1, 0, copy),
      slides: slides.toSpliced(index + 1, 0, { ...slide }),
    },
    selectedIndex: index + 1,
  };
}

/** The last one stays. */
export function deleteSlide({ items, slides }: Slideshow, index: number): SlideshowEdit {
  if (items.length <= 1) return { slideshow: { items, slides }, selectedIndex: index };
  return {
    slideshow: { items: items.toSpliced(index, 1), slides: slides.toSpliced(index, 1) },
    selectedIndex: clampIndex(index, items.length - 2),
  };
}

/** What a save writes down; `renderMode` says whether the post's own media have the texts in them. */
export const slideshowExtra = ({ items, slides }: Slideshow): SocialPostExtra => ({
  type: SLIDESHOW_TYPE,
  slides,
  media_urls: items.map(({ url }) => url),
});

/**
 * A slide without a pill says only its heading, and says it large. So does the first one, unless it is the
 * first of a numbered list.
 */
export const hasHeadingAlone = (
  { heading, headingPill }: Pick<SlideshowSlide, 'heading' | 'headingPill'>,
  index: number,
): boolean => !headingPill || (index === 0 && !/^\d+\s*[.)]/.test(heading));
