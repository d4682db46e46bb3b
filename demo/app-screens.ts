/** Draws the pictures that the made-up store shows of its apps: their icons, and screens as a phone has them. */

import { drawn } from './made-up-media.ts';
import { between, noise } from './noise.ts';

const COLOURS = ['#3b6ef5', '#e2654a', '#2f9e7a', '#8b5cd6', '#d79a1e', '#d4497c'] as const;

/** Larger ones would only cost time. */
const MOST_PIXELS_WIDE = 645;

export function appScreen(name: string, place: string, size: string): Buffer {
  const [width = 645, height = 1398] = size.split('x').map(Number.parseFloat);
  const wide = Math.min(width, MOST_PIXELS_WIDE);
  const tall = Math.round((wide * height) / width / 2) * 2;
  const colour = COLOURS[Math.floor(noise(`${name} colour`) * COLOURS.length)] ?? COLOURS[0];
  const key = `${name} ${place}`;
  const rows = Array.from({ length: 5 }, (_, row) => {
    const y = 120 + row * 17;
    return `<rect x="8" y="${y}" width="84" height="13" rx="3" fill="#fff"/>
  <circle cx="16" cy="${y + 6.5}" r="3.5" fill="${colour}" opacity="0.8"/>
  <rect x="23" y="${y + 4}" width="${between(25, 60, `${key} ${row}`)}" height="2.4" rx="1" fill="#1d2433"/>
  <rect x="23" y="${y + 8}" width="${between(15, 40, `${key} ${row} note`)}" height="1.6" rx="0.8" fill="#aab1c0"/>`;
  });
  const bars = Array.from({ length: 7 }, (_, day) => {
    const value = between(8, 42, `${key} day ${day}`);
    return `<rect x="${15 + day * 10.5}" y="${98 - value}" width="6" height="${value}" rx="2" fill="#fff" opacity="0.9"/>`;
  });
  return drawn(`<svg xmlns="http://www.w3.org/2000/svg" width="${wide}" height="${tall}" viewBox="0 0 100 217">
  <rect width="100" height="217" fill="#eef0f5"/>
  <rect x="6" y="30" width="88" height="76" rx="6" fill="${colour}"/>
  <text x="8" y="22" font-family="Inter" font-weight="700" font-size="9" fill="#1d2433">${name}</text>
  ${bars.join('')}${rows.join('')}
</svg>`);
}

/** A PNG, as stores have them, of the icon in a `data:` address. */
export const appIcon = (address: string): Buffer =>
  drawn(decodeURIComponent(address.slice(address.indexOf(',') + 1)));
