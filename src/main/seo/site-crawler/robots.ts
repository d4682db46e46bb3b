/** Which pages a site keeps from crawlers. */

type Rules = {
  /** Sorted, and none of them the beginning of another. */
  beginnings: string[];
  patterns: Pattern[];
};

/** What stands around the stars, in this order. The last piece of a whole path stands at its end. */
type Pattern = { isWhole: boolean; first: string; pieces: string[]; last: string | undefined };

type Robots = { rules: Rules; sitemaps: string[] };

/** Search engines, too, read no more of it. */
const MAX_CHARS = 500 * 1024;

/** Every link is held against each pattern, so that a site could keep an audit busy with them. */
const MAX_PATTERN_CHARS = 5000;

/** Those for every crawler: the groups that name one are for others. */
export function parseRobotsDisallow(text: string): Robots {
  const beginnings: string[] = [];
  const patterns: Pattern[] = [];
  const sitemaps: string[] = [];
  let isInAgents = false;
  let applies = false;
  let patternChars = 0;
  for (const line of text.slice(0, MAX_CHARS).split(/\r\n|\r|\n/)) {
    const [said = ''] = line.split('#', 1);
    const [, name = '', written = ''] = /^([^:]*):(.*)$/.exec(said.trim()) ?? [];
    const field = name.trim().toLowerCase();
    const value = written.trim();
    if (!field) continue;
    if (field === 'sitemap') {
      if (value) sitemaps.push(value);
      continue;
    }
    if (field === 'user-agent') {
      applies = (isInAgents && applies) || value === '*';
      isInAgents = true;
      continue;
    }
    isInAgents = false;
    if (field !== 'disallow' || !value || !applies) continue;
    const rule = value.replace(/(?<!\*)\*+$/, '');
    if (!/\*|\$$/.test(rule)) {
      beginnings.push(rule);
      continue;
    }
    patternChars += rule.length;
    if (patternChars <= MAX_PATTERN_CHARS) patterns.push(patternOf(rule));
  }
  return { rules: { beginnings: withoutLonger(beginnings), patterns }, sitemaps };
}

export function isDisallowed(url: string, { beginnings, patterns }: Rules): boolean {
  const address = URL.parse(url);
  if (!address) return false;
  const path = address.pathname + address.search;
  return beginsWithOne(path, beginnings) || patterns.some((pattern) => matches(path, pattern));
}

function withoutLonger(beginnings: readonly string[]): string[] {
  const shortest: string[] = [];
  for (const one of beginnings.toSorted(byCharacters)) {
    const before = shortest.at(-1);
    if (before === undefined || !one.startsWith(before)) shortest.push(one);
  }
  return shortest;
}

const byCharacters = (one: string, other: string) => Number(one > other) - Number(one < other);

/** Only the last of those that come before the path can be its beginning. */
function beginsWithOne(path: string, beginnings: readonly string[]): boolean {
  let [from, to] = [0, beginnings.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((beginnings[middle] ?? '') <= path) from = middle + 1;
    else to = middle;
  }
  const last = beginnings[from - 1];
  return last !== undefined && path.startsWith(last);
}

/** "*" stands for anything, "$" at the end for the end. */
function patternOf(rule: string): Pattern {
  const isWhole = rule.endsWith('$');
  const [first = '', ...pieces] = (isWhole ? rule.slice(0, -1) : rule).split('*');
  return { isWhole, first, last: isWhole ? pieces.pop() : undefined, pieces };
}

/** Piece by piece: no rule can take long. */
function matches(path: string, { isWhole, first, pieces, last }: Pattern): boolean {
  if (!path.startsWith(first)) return false;
  let at = first.length;
  for (const piece of pieces) {
    const found = path.indexOf(piece, at);
    if (found < 0) return false;
    at = found + piece.length;
  }
  if (!isWhole) return true;
  return last === undefined
    ? at === path.length
    : path.length - last.length >= at && path.endsWith(last);
}
