/** Which pages a site keeps from crawlers. */

type Robots = { rules: string[]; sitemaps: string[] };

/**
 * Search engines, too, read no more of it; and of all the rules, which each link is held against, no more
 * than so many characters.
 */
const MAX_CHARS = 500 * 1024;
const MAX_RULE_CHARS = 50_000;

/** Those for every crawler: the groups that name one are for others. */
export function parseRobotsDisallow(text: string): Robots {
  const robots: Robots = { rules: [], sitemaps: [] };
  let isInAgents = false;
  let applies = false;
  let ruleChars = 0;
  for (const line of text.slice(0, MAX_CHARS).split(/\r\n|\r|\n/)) {
    const [, name = '', written = ''] =
      /^([^:]*):(.*)$/.exec(line.replace(/#.*$/, '').trim()) ?? [];
    const field = name.trim().toLowerCase();
    const value = written.trim();
    if (!field) continue;
    if (field === 'sitemap') {
      if (value) robots.sitemaps.push(value);
      continue;
    }
    if (field === 'user-agent') {
      applies = (isInAgents && applies) || value === '*';
      isInAgents = true;
      continue;
    }
    isInAgents = false;
    if (field !== 'disallow' || !value || !applies) continue;
    ruleChars += value.length;
    if (ruleChars <= MAX_RULE_CHARS) robots.rules.push(value);
  }
  return robots;
}

export function isDisallowed(url: string, rules: readonly string[]): boolean {
  const address = URL.parse(url);
  if (!address) return false;
  const path = address.pathname + address.search;
  return rules.some((rule) => matches(path, rule));
}

/** "*" stands for anything, "$" at the end for the end. Piece by piece: no rule can take long. */
function matches(path: string, rule: string): boolean {
  const isWhole = rule.endsWith('$');
  const [first = '', ...pieces] = (isWhole ? rule.slice(0, -1) : rule).split('*');
  if (!path.startsWith(first)) return false;
  let at = first.length;
  const last = isWhole ? pieces.pop() : undefined;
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
