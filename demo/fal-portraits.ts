/** Draws the people whom the made-up picture models show: one face for each name, whatever the scene. */

import { between, noise } from './noise.ts';

const pick = <Items extends readonly [unknown, ...unknown[]]>(items: Items, key: string) =>
  (items[Math.floor(noise(key) * items.length)] ?? items[0]) as Items[number];

const SKINS = ['#f3cfb3', '#e8b38f', '#c98d62', '#a56b43', '#7b4a2d', '#f0c3a0'] as const;
const ROOMS = [
  ['#f4e3d0', '#c9a27e'],
  ['#dfe9ec', '#8fb0b8'],
  ['#ece4f4', '#a896c4'],
  ['#e6eedd', '#93ad7a'],
  ['#f6dfe0', '#cf9298'],
  ['#e9e6df', '#a39a88'],
] as const;
const CLOTHES = ['#2f4858', '#8d3b4a', '#3f6b52', '#e0a03b', '#5b4b8a', '#d9d4cc'] as const;

/** As the prompt may describe it. */
const HAIR = { blonde: '#d9b266', red: '#a5492a', brown: '#5f3d27', black: '#221b19' } as const;
const HAIR_NAMES = ['blonde', 'red', 'brown', 'black'] as const;

export type Portrait = {
  width: number;
  height: number;
  /** The prompt that asks for it. */
  prompt: string;
  /** Pictures of one prompt differ in their scene. */
  scene: string;
};

/** In parts of the picture's width and height. */
const PHONE_SCREEN = { x: 0.655, y: 0.5, width: 0.25, height: 0.305 } as const;

export const showsPhone = (prompt: string): boolean => prompt.includes('holding their smartphone');

/** `screen` is the address of what a phone in the person's hand shows. */
export function portraitSvg(
  { width, height, prompt, scene }: Portrait,
  screen: string | null,
): string {
  const who = /"creator":"([^"]+)"/.exec(prompt)?.[1] ?? prompt;
  const said = HAIR_NAMES.find((name) => new RegExp(`${name}[^"]{0,40}hair`, 'i').test(prompt));
  const hair = HAIR[said ?? pick(HAIR_NAMES, `${who} hair`)];
  const skin = pick(SKINS, `${who} skin`);
  const [light, dark] = pick(ROOMS, `${who} room ${scene}`);
  const length = /\b(long|short)\b[^"]{0,40}hair/i.exec(prompt)?.[1]?.toLowerCase();
  const isLong = length ? length === 'long' : noise(`${who} length`) > 0.45;
  const x = 50 + between(-5, 5, `${scene} place`) - (showsPhone(prompt) ? 10 : 0);
  const tall = (height / width) * 100;
  const y = tall * 0.42;
  const smile = between(2, 5, `${scene} smile`);
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 100 ${tall}">
  <defs><linearGradient id="room" x1="0" y1="0" x2="0.6" y2="1">
    <stop offset="0" stop-color="${light}"/><stop offset="1" stop-color="${dark}"/>
  </linearGradient></defs>
  <rect width="100" height="${tall}" fill="url(#room)"/>
  <rect x="${between(4, 60, `${scene} window`)}" y="${tall * 0.08}" width="28" height="${tall * 0.22}" rx="1.5" fill="#fff" opacity="0.4"/>
  ${isLong ? `<path d="M${x - 21} ${y + 34} Q${x - 25} ${y - 26} ${x} ${y - 27} Q${x + 25} ${y - 26} ${x + 21} ${y + 34} Z" fill="${hair}"/>` : ''}
  <path d="M${x - 38} ${tall} Q${x - 36} ${y + 35} ${x - 9} ${y + 30} L${x + 9} ${y + 30} Q${x + 36} ${y + 35} ${x + 38} ${tall} Z" fill="${pick(CLOTHES, `${who} clothes ${scene}`)}"/>
  <path d="M${x - 7} ${y + 12} h14 v18 q-7 7 -14 0 Z" fill="${skin}"/>
  <ellipse cx="${x}" cy="${y}" rx="16" ry="21" fill="${skin}"/>
  <path d="M${x - 17} ${y - 3} Q${x - 19} ${y - 25} ${x} ${y - 25} Q${x + 19} ${y - 25} ${x + 17} ${y - 3} Q${x + 11} ${y - 15} ${x - 2} ${y - 14} Q${x - 12} ${y - 13} ${x - 17} ${y - 3} Z" fill="${hair}"/>
  <g fill="#2b211d"><circle cx="${x - 6}" cy="${y - 1}" r="1.5"/><circle cx="${x + 6}" cy="${y - 1}" r="1.5"/></g>
  <path d="M${x - 5.5} ${y + 9} q5.5 ${smile} 11 0" fill="none" stroke="#8d3b3b" stroke-width="1.3" stroke-linecap="round"/>
  ${showsPhone(prompt) ? phoneInHand(tall, skin, screen) : ''}
</svg>`;
}

function phoneInHand(tall: number, skin: string, screen: string | null): string {
  const x = PHONE_SCREEN.x * 100;
  const y = PHONE_SCREEN.y * tall;
  const width = PHONE_SCREEN.width * 100;
  const height = PHONE_SCREEN.height * tall;
  const place = `x="${x}" y="${y}" width="${width}" height="${height}"`;
  return `<rect x="${x - 1.6}" y="${y - 1.6}" width="${width + 3.2}" height="${height + 3.2}" rx="3" fill="#14161a"/>
  ${screen ? `<image ${place} href="${screen}" preserveAspectRatio="xMidYMid slice"/>` : ''}
  <path d="M${x + 5} ${tall} L${x + 3} ${y + height - 2} h20 L${x + 26} ${tall} Z" fill="${skin}"/>`;
}
