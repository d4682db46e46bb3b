/**
 * Reads Meta's ad library for the application: one JSON request on standard input, one JSON reply on
 * standard output. Some searches show it in trouble.
 */

import { fileURLToPath } from 'node:url';
import { DAY_MS } from '#common/times.ts';

/** Has the application run this file. */
export const adLibraryVariables = {
  META_AD_LIBRARY_SCRAPER_PYTHON: process.execPath,
  META_AD_LIBRARY_SCRAPER_SCRIPT: fileURLToPath(import.meta.url),
};

type Request = { action: string; query: string; pageIds?: string[]; limit: number };

const CALLS = ['Install now', 'Learn more', 'Get offer'];

/** A page's id holds its name. */
const idOf = (name: string) => BigInt(`0x${Buffer.from(name).toString('hex')}`).toString();
const nameOf = (id: string) => Buffer.from(BigInt(id).toString(16), 'hex').toString();

function adsOf({ pageIds: [page] = [], query: searched, limit }: Request) {
  const query = page ? nameOf(page) : searched;
  const count = Math.min(limit, 5 + query.length);
  return Array.from({ length: count }, (_, index) => ({
    id: `${query.length}00${index}`,
    page: { id: idOf(query), name: query },
    creatives: [
      {
        body: `${query} tells you before you have to look. ${index + 1} million people trust it.`,
        title: `Try ${query}`,
        caption: 'apps.apple.example',
        ...(index % 4 !== 3 && { image_url: pictureOf(query, index) }),
        cta_text: CALLS[index % CALLS.length],
      },
    ],
    ad_snapshot_url: `https://www.facebook.com/ads/archive/render_ad/?id=${index}`,
    delivery_start_time: new Date(Date.now() - (index + 3) * 5 * DAY_MS).toISOString(),
    publisher_platforms: index % 2 === 0 ? ['FACEBOOK', 'INSTAGRAM'] : ['INSTAGRAM'],
  }));
}

function pictureOf(name: string, index: number): string {
  const svg =
    '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="400" font-family="sans-serif">' +
    `<rect width="400" height="400" fill="hsl(${190 + index * 23} 55% 38%)"/>` +
    `<text x="200" y="210" fill="#fff" font-size="34" text-anchor="middle">${name.slice(0, 20)}</text></svg>`;
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}

async function answer(): Promise<void> {
  const chunks = [];
  for await (const chunk of process.stdin) chunks.push(chunk);
  const request = JSON.parse(Buffer.concat(chunks).toString()) as Request;
  if (request.query === 'hangs') setInterval(() => undefined, DAY_MS);
  else if (request.query === 'refuses') {
    console.log(JSON.stringify({ ok: false, error: 'Meta wants a sign-in.' }));
  } else if (request.query === 'environment') {
    console.log(JSON.stringify({ ok: false, error: Object.keys(process.env).sort().join() }));
  } else if (request.query === 'ends early') console.error('No such module.');
  else if (request.action === 'search_pages') {
    const pages = [{ page_id: idOf(request.query), page_name: request.query }];
    console.log(JSON.stringify({ ok: true, pages }));
  } else console.log(JSON.stringify({ ok: true, ads: adsOf(request) }));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) await answer();
