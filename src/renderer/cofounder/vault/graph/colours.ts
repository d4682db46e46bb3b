/** What each colour of the graph means. A box's fill is its own colour, made nearly transparent. */

import type { StoredEpisode, StoredFact } from '#common/api/memory.ts';

export const COLORS = {
  app: '#5aa9ff',
  global: '#b794ff',
  factUser: '#4fd1c5',
  factAgent: '#ececf0',
  factPending: '#f0b429',
  episodePositive: '#3ecf8e',
  episodeNegative: '#ff6f6f',
  episodeNeutral: '#84848f',
} as const;

export function colorForFact({ status, source }: Pick<StoredFact, 'status' | 'source'>): string {
  if (status === 'pending') return COLORS.factPending;
  return source === 'user' ? COLORS.factUser : COLORS.factAgent;
}

const IMPROVED = ['+', 'gain', 'lift', 'up', 'improv', 'win', 'success', 'grew', 'positive'];
const REGRESSED = ['-', 'loss', 'drop', 'down', 'regress', 'fail', 'lose', 'negative', 'worse'];

export function classifyEpisode({
  observed_outcome,
}: Pick<StoredEpisode, 'observed_outcome'>):
  | 'episodePositive'
  | 'episodeNegative'
  | 'episodeNeutral' {
  const outcome = observed_outcome?.toLowerCase() ?? '';
  const has = (words: readonly string[]) => words.some((word) => outcome.includes(word));
  if (has(IMPROVED)) return 'episodePositive';
  return has(REGRESSED) ? 'episodeNegative' : 'episodeNeutral';
}
