/** A message in the form that word lists are matched against. */

const APOSTROPHES = /['’‘ʼ`´]/g;

/** Accents of Latin letters; those of other scripts are part of their letters. */
const ACCENTS = /(?<=\p{Script=Latin})\p{Script=Inherited}+/gu;

const NO_LETTERS = /[^\p{L}\p{M}\p{N}]+/gu;

/**
 * Lower case and without accents, apostrophes and punctuation, the words one blank apart: "What’s new?"
 * becomes "whats new", and "GÖREV İÇİN" "gorev icin".
 */
export function normalizeIntentText(text: string): string {
  return text
    .normalize('NFD')
    .replace(ACCENTS, '')
    .normalize('NFC')
    .toLowerCase()
    .replaceAll('ı', 'i')
    .replace(APOSTROPHES, '')
    .replace(NO_LETTERS, ' ')
    .trim();
}
