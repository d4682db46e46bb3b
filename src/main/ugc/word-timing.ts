import { asArray, asText, fieldsOf, type LooseRecord } from '#common/loose-values.ts';

/** A spoken word with its punctuation; seconds from the start of what speaks it. */
export type WordTiming = { text: string; start: number; end: number };

/** ElevenLabs times every character. */
function wordsFromAlignment(alignment: LooseRecord): WordTiming[] {
  const { characters, character_start_times_seconds: starts } = alignment;
  const { character_end_times_seconds: ends } = alignment;
  if (![characters, starts, ends].every(Array.isArray)) return [];
  const words: WordTiming[] = [];
  let word: WordTiming | null = null;
  for (const [at, character] of asArray(characters).map(String).entries()) {
    if (!character.trim()) {
      word = null;
      continue;
    }
    const start = asArray(starts)[at];
    const end = asArray(ends)[at];
    if (!word) {
      word = { text: '', start: typeof start === 'number' ? start : 0, end: 0 };
      words.push(word);
    }
    word.text += character;
    if (typeof end === 'number') word.end = end;
  }
  return words;
}

const numberIn = (record: LooseRecord, names: readonly string[]) =>
  names.map((name) => record[name]).find((value) => typeof value === 'number');

/** From ready words as from timed characters, in any mixture. */
export function wordTimingsFrom(raw: unknown): WordTiming[] {
  return [raw].flat().flatMap((entry) => {
    const record = fieldsOf(entry);
    const text = asText(record.text) ?? asText(record.word);
    const start = numberIn(record, ['start', 'start_time', 'start_seconds']);
    const end = numberIn(record, ['end', 'end_time', 'end_seconds']);
    return text && start !== undefined && end !== undefined
      ? [{ text, start, end }]
      : wordsFromAlignment(record);
  });
}
