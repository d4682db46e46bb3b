/** An assistant's answer with the apps in it marked, and where the owner's stands among them. */

import type { AiVisibilityMention } from '#common/ai-visibility.ts';

export type MentionSegment =
  | { kind: 'text'; text: string }
  | { kind: 'mention'; text: string; name: string; isOwner: boolean };

/** Longer names win over shorter ones that stand in them. */
export function highlightMentions(
  text: string,
  names: readonly { name: string; isOwner: boolean }[],
): MentionSegment[] {
  if (!text) return [];
  const known = new Map<string, { name: string; isOwner: boolean }>();
  for (const { name: given, isOwner } of names) {
    const name = given.trim();
    if (!name) continue;
    const entry = known.getOrInsertComputed(name.toLowerCase(), () => ({ name, isOwner }));
    entry.isOwner ||= isOwner;
  }
  if (known.size === 0) return [{ kind: 'text', text }];
  const longestFirst = [...known.values()]
    .map(({ name }) => name)
    .sort((one, other) => other.length - one.length);
  const named = new RegExp(
    `(?<![\\p{L}\\p{N}])(?:${longestFirst.map(RegExp.escape).join('|')})(?![\\p{L}\\p{N}])`,
    'giu',
  );
  const segments: MentionSegment[] = [];
  let end = 0;
  const addText = (to: number) => {
    if (to > end) segments.push({ kind: 'text', text: text.slice(end, to) });
  };
  for (const { 0: found, index } of text.matchAll(named)) {
    addText(index);
    const { name, isOwner } = known.get(found.toLowerCase()) ?? { name: found, isOwner: false };
    segments.push({ kind: 'mention', text: found, name, isOwner });
    end = index + found.length;
  }
  addText(text.length);
  return segments;
}

export type OwnerPosition = { position: number | null; total: number; label: string };

export function summarizeOwnerPosition(mentions: readonly AiVisibilityMention[]): OwnerPosition {
  const total = mentions.length;
  const place = mentions.findIndex(({ isOwnerApp }) => isOwnerApp);
  if (place < 0) {
    const label =
      total === 0
        ? 'No apps were recommended in this answer'
        : "You weren't recommended in this answer";
    return { position: null, total, label };
  }
  const position = mentions[place]?.position || place + 1;
  const all = Math.max(total, position);
  const label = `You're #${position} of ${all} recommended app${all === 1 ? '' : 's'}`;
  return { position, total: all, label };
}
