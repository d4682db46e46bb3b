/** The pictures of the hosted service's e-mails: a landscape for every painting, and the logos. */

import { Resvg } from '@resvg/resvg-js';
import { Hono } from 'hono';
import { landscape } from './social-posts.ts';

const LOGOS: Readonly<Record<string, [colour: string, letter: string]>> = {
  orvanta: ['#e5534b', 'O'],
  appstore: ['#1f8ffb', 'A'],
  play: ['#24a56a', 'P'],
  revenuecat: ['#f2545b', 'R'],
  appleads: ['#6e56cf', 'a'],
  github: ['#30363d', 'G'],
};

const logo = ([colour, letter]: [string, string]) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="96" height="96">
    <rect width="96" height="96" rx="22" fill="${colour}"/>
    <text x="48" y="68" font-size="56" font-family="sans-serif" font-weight="700"
      text-anchor="middle" fill="#fff">${letter}</text>
  </svg>`;

export const hostedPictures = new Hono();

const png = (svg: string) => new Uint8Array(new Resvg(svg).render().asPng());

hostedPictures.get('/paintings/:name', (c) => {
  const hue = [...c.req.param('name')].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  return c.body(png(landscape(hue % 360)), 200, { 'content-type': 'image/png' });
});
hostedPictures.get('/logos/:name', (c) => {
  const known = LOGOS[c.req.param('name').replace('.png', '')];
  return known ? c.body(png(logo(known)), 200, { 'content-type': 'image/png' }) : c.notFound();
});
