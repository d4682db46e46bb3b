/** Whether two names mean the same app: assistants leave out what a listing's title adds for the search. */

/** "Tidewatch: Tide Tables" is "tidewatch". */
function shortAppName(name: string): string {
  const [first = ''] = name.split(/\s*(?:[:|·•]|\s[-–—])\s*/u).filter(Boolean);
  return first
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
    .replace(/ (?:app|for ios|for iphone|for android)$/, '');
}

export function isSameApp(name: string, known: readonly string[]): boolean {
  const short = shortAppName(name);
  return short !== '' && known.some((one) => shortAppName(one) === short);
}
