/** A slide's text over its picture, drawn as it will be published. */

import { useEffect, useRef } from 'react';
import { drawOverlay, loadFonts, SLIDE_HEIGHT, SLIDE_WIDTH } from './drawing.ts';
import type { SlideshowSlide } from './slides.ts';

type SlideshowVisualOverlayProps = {
  slide: SlideshowSlide;
  index: number;
  total: number;
  /** Of the drawing: twice the width on the screen is sharp on every one. */
  width: number;
};

export function SlideshowVisualOverlay({
  slide,
  index,
  total,
  width,
}: SlideshowVisualOverlayProps) {
  const element = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isCurrent = true;
    loadFonts(slide).then(() => {
      const canvas = element.current?.getContext('2d');
      if (!canvas || !isCurrent) return;
      canvas.reset();
      canvas.scale(width / SLIDE_WIDTH, width / SLIDE_WIDTH);
      drawOverlay(canvas, slide, index, total);
    }, console.warn);
    return () => {
      isCurrent = false;
    };
  }, [slide, index, total, width]);
  return (
    <canvas
      ref={element}
      role="img"
      aria-label={`${slide.heading} ${slide.body}`.trim()}
      width={width}
      height={Math.round((width * SLIDE_HEIGHT) / SLIDE_WIDTH)}
      className="pointer-events-none absolute inset-0 size-full"
    />
  );
}
