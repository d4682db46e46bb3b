/** Leaves out the other sentences; a line that has nothing left goes with them. */
export function keepSentences(text: string, isSound: (part: string) => boolean): string {
  const lines = text.split('\n').flatMap((line) => {
    if (isSound(line)) return [line];
    const sentences = line.split(/(?<=[.!?])\s+/).filter(isSound);
    const bullet = /^\s*(?:[-•*]|\d+\.)\s+/.exec(line)?.[0] ?? '';
    const rest = sentences.join(' ');
    if (!/\p{L}/u.test(rest)) return [];
    return [rest.startsWith(bullet) ? rest : bullet + rest];
  });
  return lines.join('\n');
}
