import { expect, test, vi } from 'vitest';
import type { SocialPost } from '#common/social.ts';
import { drawOverlay, wrapped } from './drawing.ts';
import { slideshowDraft } from './publishing.ts';
import {
  addSlide,
  deleteSlide,
  duplicateSlide,
  getCanvasPositions,
  hasHeadingAlone,
  moveSlide,
  type SlideshowSlide,
  slideshowOf,
} from './slides.ts';

const asset = (id: string) => ({
  id,
  publicUrl: `https://f.example/${id}.png`,
  mimeType: 'image/png',
});
const post = (extra_data: object, ids = ['a', 'b', 'c']) =>
  ({ id: 'p', extra_data, media_assets: ids.map(asset) }) as unknown as SocialPost;
const headings = ({ slides }: ReturnType<typeof slideshowOf>) => slides.map((one) => one.heading);

test('a text stays with its picture, also beside one without', () => {
  const slideshow = slideshowOf(
    post({
      type: 'tiktok_slideshow',
      slides: [{ heading: 'One' }, { heading: ' ', layout: 'nowhere' }, { heading: 'Three' }],
      media_urls: ['https://f.example/a.png', '', 'https://f.example/x.jpg'],
    }),
  );
  expect(headings(slideshow)).toEqual(['One', 'Three']);
  expect(slideshow.items).toMatchObject([
    { assetId: 'a', id: 'extra-0-https://f.example/a.png' },
    { mimeType: 'image/jpeg', id: 'extra-2-https://f.example/x.jpg' },
  ]);
  expect(slideshow.slides[0]).toEqual({
    heading: 'One',
    body: '',
    layout: 'top-center',
    headingPill: true,
    textTone: 'white',
    shadow: true,
  });
  // Only a slideshow keeps the pictures under its texts there.
  const other = slideshowOf(
    post({ media_urls: ['https://f.example/a.png', 'https://f.example/x.jpg'] }, ['a']),
  );
  expect(other.items.map(({ url }) => url.at(-5))).toEqual(['a', 'x']);
  // The post keeps its media where one of them isn't known.
  expect(slideshowDraft(post({}), slideshow)).not.toHaveProperty('media_ids');
  expect(slideshowDraft(post({}), slideshowOf(post({})))).toMatchObject({
    media_ids: ['a', 'b', 'c'],
  });
});

test('pictures and texts move, double and go together', () => {
  const first = slideshowOf(
    post({ slides: [{ heading: 'A' }, { heading: 'B' }, { heading: 'C' }] }),
  );
  const told = ({ slideshow, selectedIndex }: ReturnType<typeof moveSlide>) => [
    slideshow.items.map(({ assetId }) => assetId).join(''),
    headings(slideshow).join(''),
    selectedIndex,
  ];
  expect(told(moveSlide(first, 0, 1))).toEqual(['bac', 'BAC', 1]);
  expect(told(moveSlide(first, 0, -1))).toEqual(['abc', 'ABC', 0]);
  expect(told(duplicateSlide(first, 1))).toEqual(['abbc', 'ABBC', 2]);
  expect(told(deleteSlide(first, 2))).toEqual(['ab', 'AB', 1]);
  const { publicUrl: url, ...item } = asset('d');
  expect(told(addSlide(first, { ...item, url, assetId: 'd' }))).toEqual(['abcd', 'ABC', 3]);
  const one = slideshowOf(post({}, ['a']));
  expect(told(deleteSlide(one, 0))).toEqual(['a', '', 0]);
});

test('a card without a place of its own stands in the row', () => {
  const { items } = slideshowOf(post({}));
  const positions = getCanvasPositions(
    { canvas_positions: { a: { x: 5, y: 6 }, b: { x: '5', y: 6 }, gone: { x: 1, y: 1 } } },
    items,
  );
  expect(positions).toEqual({ a: { x: 5, y: 6 }, b: { x: 260, y: 0 }, c: { x: 520, y: 0 } });
});

test.each([
  { heading: 'Nobody tells you this', index: 0, hook: true },
  { heading: '1. Look up', index: 0, hook: false },
  { heading: '2 ) Look down', index: 0, hook: false },
  { heading: 'Look around', index: 1, hook: false },
])('"$heading" at place $index opens the slideshow: $hook', ({ heading, index, hook }) => {
  expect(hasHeadingAlone({ heading, headingPill: true }, index)).toBe(hook);
});

test.each([
  { slide: {}, pills: 0 },
  { slide: { heading: 'Look up' }, pills: 1 },
  { slide: { body: 'An hour before' }, pills: 1 },
])('a picture whose text is $slide has $pills pills', ({ slide, pills }) => {
  const [empty] = slideshowOf(post({}, ['a'])).slides;
  const roundRect = vi.fn();
  const canvas = new Proxy({ roundRect, measureText: () => ({ width: 1 }) } as never, {
    get: (known, name) => known[name] ?? vi.fn(),
  });
  drawOverlay(canvas, { ...empty, ...slide } as SlideshowSlide, 1, 2);
  expect(roundRect).toHaveBeenCalledTimes(pills);
});

test('lines break between words, and what is too much is left out', () => {
  const canvas = { measureText: (text: string) => ({ width: text.length }) as TextMetrics };
  expect(wrapped(canvas, ' one  two three unbreakable ', 8, 9)).toEqual([
    'one two',
    'three',
    'unbreakable',
  ]);
  expect(wrapped(canvas, 'one two three four', 4, 2)).toEqual(['one', 'two']);
  expect(wrapped(canvas, '', 4, 2)).toEqual(['']);
});
