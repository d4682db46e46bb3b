/** The search terms that the owner follows, in the words of the chat. */

import type { LocalChatAppContext } from '#bridge/local-chat.ts';
import { counted } from '#common/counted.ts';
import type { FollowedKeyword } from '#main/lookups/followed-keywords.ts';
import { paragraphs } from './figures.ts';

export type ReadKeywords = (app: LocalChatAppContext | null) => Promise<FollowedKeyword[]>;

const LISTED_KEYWORDS = 40;

/** Null without any. */
export function describeKeywords(keywords: readonly FollowedKeyword[]): string | null {
  if (keywords.length === 0) return null;
  const followed = keywords.filter(({ isTracked }) => isTracked);
  const others = keywords.filter(({ isTracked }) => !isTracked);
  return paragraphs(
    followed.length > 0 && listOf(`You follow ${counted(followed.length, 'keyword')}:`, followed),
    others.length > 0 &&
      listOf(
        `${followed.length > 0 ? 'Found also' : 'Found'} under ${counted(others.length, 'keyword')} that you don't follow:`,
        others,
      ),
  );
}

function listOf(title: string, keywords: readonly FollowedKeyword[]): string {
  const left = keywords.length - LISTED_KEYWORDS;
  const lines = keywords.slice(0, LISTED_KEYWORDS).map(keywordLine);
  return [title, '', ...lines, ...(left > 0 ? [`- …and ${left} more`] : [])].join('\n');
}

function keywordLine({ keyword, appName, country, rank, placesGained7d }: FollowedKeyword): string {
  const gained = placesGained7d ?? 0;
  const facts = [
    appName,
    country.toUpperCase(),
    rank === null ? 'not ranked' : `rank #${rank}`,
    gained !== 0 && `${gained > 0 ? 'up' : 'down'} ${Math.abs(gained)} in 7 days`,
  ];
  return `- "${keyword}" — ${facts.filter(Boolean).join(', ')}`;
}
