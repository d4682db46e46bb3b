/** Draws one slide as the picture that is published. */

import { hasHeadingAlone, type SlideLayout, type SlideshowSlide } from './slides.ts';

export const SLIDE_WIDTH = 1080;
export const SLIDE_HEIGHT = 1920;

const INK = '#0b0b0d';
const PAPER = '#ffffff';

/** The pages' own font first: every other one is wider, and lines would break elsewhere than on the screen. */
const FONTS =
  '"Inter Variable", Inter, ui-sans-serif, system-ui, -apple-system, BlinkMacSystemFont, "Segoe UI", sans-serif';
const fontOf = (size: number) => `800 ${size}px ${FONTS}`;

type Canvas = CanvasRenderingContext2D;

type CanvasLayout = { x: number; headingY: number; maxWidth: number; align: 'center' | 'left' };

const CENTRED = { x: SLIDE_WIDTH / 2, maxWidth: 860, align: 'center' } as const;

const LAYOUTS: Readonly<Record<SlideLayout, CanvasLayout>> = {
  'top-center': { ...CENTRED, headingY: 215 },
  center: { ...CENTRED, headingY: 650 },
  'left-center': { x: 96, headingY: 650, maxWidth: 790, align: 'left' },
  'bottom-center': { ...CENTRED, headingY: SLIDE_HEIGHT - 540 },
};

type SlideToDraw = { imageUrl: string; slide: SlideshowSlide; index: number; total: number };

export async function renderSlideshowSlideBlob(drawn: SlideToDraw): Promise<Blob> {
  const element = document.createElement('canvas');
  element.width = SLIDE_WIDTH;
  element.height = SLIDE_HEIGHT;
  const canvas = element.getContext('2d');
  if (!canvas) throw new Error('Canvas rendering is not available in this browser.');
  const { imageUrl, slide, index, total } = drawn;
  const image = await loadImage(imageUrl);
  await loadFonts(slide);
  drawImageCover(canvas, image);
  drawOverlay(canvas, slide, index, total);
  return new Promise((resolve, reject) => {
    try {
      element.toBlob(
        (blob) => (blob ? resolve(blob) : reject(new Error('Failed to prepare slideshow image.'))),
        'image/jpeg',
        0.92,
      );
    } catch (error) {
      const message =
        'Could not prepare slideshow image. The media host may be blocking browser export.';
      reject(new Error(message, { cause: error }));
    }
  });
}

/** Texts are measured in the font that they are drawn in, or their lines break elsewhere. */
export async function loadFonts({ heading, body }: SlideshowSlide): Promise<void> {
  await document.fonts.load(fontOf(68), heading + body);
}

/** A picture loaded without asking for its host's leave would lock the canvas. */
async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.crossOrigin = 'anonymous';
  image.src = address;
  try {
    await image.decode();
  } catch (error) {
    throw new Error('A picture of the slideshow could not be loaded.', { cause: error });
  }
  return image;
}

function drawImageCover(canvas: Canvas, image: HTMLImageElement): void {
  const { naturalWidth, naturalHeight } = image;
  const scale = Math.max(SLIDE_WIDTH / naturalWidth, SLIDE_HEIGHT / naturalHeight);
  const [width, height] = [naturalWidth * scale, naturalHeight * scale];
  canvas.drawImage(image, (SLIDE_WIDTH - width) / 2, (SLIDE_HEIGHT - height) / 2, width, height);
}

function setShadow(canvas: Canvas, colour: string | null): void {
  canvas.shadowColor = colour ?? 'transparent';
  canvas.shadowBlur = colour ? 18 : 0;
  canvas.shadowOffsetY = colour ? 5 : 0;
}

export function drawOverlay(
  canvas: Canvas,
  slide: SlideshowSlide,
  index: number,
  total: number,
): void {
  const layout = LAYOUTS[slide.layout];
  const colour = slide.textTone === 'black' ? INK : PAPER;
  canvas.fillStyle = 'rgba(0,0,0,0.10)';
  canvas.fillRect(0, 0, SLIDE_WIDTH, SLIDE_HEIGHT);
  canvas.textBaseline = 'top';
  canvas.textAlign = layout.align;
  setShadow(canvas, slide.shadow ? 'rgba(0,0,0,0.62)' : null);
  if (hasHeadingAlone(slide, index)) {
    canvas.font = fontOf(68);
    canvas.fillStyle = colour;
    drawLines(canvas, wrapped(canvas, slide.heading, layout.maxWidth, 4), {
      x: layout.x,
      y: layout.headingY,
      lineHeight: 78,
    });
  } else if (slide.heading.trim() || slide.body.trim()) {
    const pillBottom = drawPill(canvas, slide.heading, layout);
    canvas.font = fontOf(52);
    canvas.fillStyle = colour;
    setShadow(canvas, slide.shadow ? 'rgba(0,0,0,0.72)' : null);
    // The owner's own line breaks stay.
    const lines = slide.body
      .split('\n')
      .flatMap((paragraph) =>
        paragraph.trim() ? wrapped(canvas, paragraph, layout.maxWidth, 5) : [''],
      );
    drawLines(canvas, lines.slice(0, 5), { x: layout.x, y: pillBottom + 76, lineHeight: 66 });
  }
  setShadow(canvas, null);
  if (total > 1) drawDots(canvas, index, total);
}

/** Answers where the pill ends. */
function drawPill(canvas: Canvas, heading: string, { x, headingY, align }: CanvasLayout): number {
  canvas.font = fontOf(46);
  const lines = wrapped(canvas, heading, 760, 3);
  const widest = Math.max(...lines.map((line) => canvas.measureText(line).width));
  const width = Math.min(860, Math.max(430, widest + 90));
  const height = lines.length * 58 + 34;
  const left = align === 'left' ? x : (SLIDE_WIDTH - width) / 2;
  canvas.fillStyle = PAPER;
  canvas.beginPath();
  canvas.roundRect(left, headingY, width, height, 16);
  canvas.fill();
  setShadow(canvas, null);
  canvas.fillStyle = INK;
  drawLines(canvas, lines, {
    x: align === 'left' ? left + 45 : SLIDE_WIDTH / 2,
    y: headingY + 24,
    lineHeight: 58,
  });
  return headingY + height;
}

function drawDots(canvas: Canvas, index: number, total: number): void {
  for (let dot = 0; dot < total; dot += 1) {
    canvas.fillStyle = dot === index ? PAPER : 'rgba(255,255,255,0.45)';
    canvas.beginPath();
    canvas.arc(
      SLIDE_WIDTH / 2 - ((total - 1) * 42) / 2 + dot * 42,
      SLIDE_HEIGHT - 108,
      11,
      0,
      2 * Math.PI,
    );
    canvas.fill();
  }
}

type Place = { x: number; y: number; lineHeight: number };

function drawLines(canvas: Canvas, lines: readonly string[], { x, y, lineHeight }: Place): void {
  for (const [place, line] of lines.entries()) canvas.fillText(line, x, y + place * lineHeight);
}

/** In the font that is set. What doesn't fit into the lines is left out; words are never broken. */
export function wrapped(
  canvas: Pick<Canvas, 'measureText'>,
  text: string,
  maxWidth: number,
  maxLines: number,
): string[] {
  const lines: string[] = [];
  for (const word of text.trim().split(/\s+/)) {
    const longer = lines.length > 0 ? `${lines.at(-1)} ${word}` : word;
    if (lines.length > 0 && canvas.measureText(longer).width <= maxWidth)
      lines.splice(-1, 1, longer);
    else lines.push(word);
  }
  return lines.slice(0, maxLines);
}
