/**
 * What an HTML page says, without what stands around it. It runs in a thread of its own: a page may be made
 * to take long, and nobody who waits for another answer is to notice.
 */

import { parentPort, workerData } from 'node:worker_threads';
import { Parser } from 'htmlparser2';

export type PageText = { title: string | null; text: string };

/** What helps to find the way around a site, and what nobody reads. */
const ASIDE = new Set(
  'script style noscript template svg iframe form nav header footer aside'.split(' '),
);
const BLOCKS = new Set(
  'address article blockquote br dd div dt figcaption h1 h2 h3 h4 h5 h6 li main p pre section td th tr'.split(
    ' ',
  ),
);

/** Deeper than any page needs. Reading takes time by its square, so what follows is left out. */
const MAX_DEPTH = 1000;

type Place = { kind: 'text' | 'title' | 'aside'; isArticle: boolean };

/** In one go, without a tree: one takes a hundred times the page's memory. */
function readPageText(html: string): PageText {
  const around: Place[] = [];
  let place: Place = { kind: 'text', isArticle: false };
  const texts = { title: '', text: '', article: '' };
  let [hasTitle, hasArticle] = [false, false];
  const write = (part: string) => {
    if (place.kind === 'aside') return;
    texts[place.kind] += part;
    if (place.isArticle) texts.article += part;
  };
  const parser = new Parser({
    onopentag: (name, { hidden, 'aria-hidden': ariaHidden }) => {
      around.push(place);
      const isHidden = ASIDE.has(name) || hidden !== undefined || ariaHidden === 'true';
      let { kind, isArticle } = place;
      if (name === 'title' && kind === 'text') {
        kind = hasTitle ? 'aside' : 'title';
        hasTitle = true;
      } else if (isHidden) kind = 'aside';
      if (!hasArticle && kind === 'text' && (name === 'article' || name === 'main')) {
        hasArticle = true;
        isArticle = true;
      }
      place = { kind, isArticle };
      if (around.length > MAX_DEPTH) parser.pause();
    },
    ontext: write,
    onclosetag: (name) => {
      if (BLOCKS.has(name)) write('\n');
      place = around.pop() ?? place;
    },
  });
  parser.end(html);
  return {
    title: texts.title.replace(/\s+/g, ' ').trim() || null,
    text: lines(texts.article) || lines(texts.text),
  };
}

const lines = (text: string): string =>
  text
    .split('\n')
    .map((line) => line.replace(/\s+/g, ' ').trim())
    .filter(Boolean)
    .join('\n');

parentPort?.postMessage(readPageText(workerData));
