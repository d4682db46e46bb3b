/** Puts an app's store texts into another language, as people there would search and read. */

import { z } from 'zod';
import {
  clampLocalizationFields,
  findLocalizationLimitViolations,
  formatViolationFeedback,
} from '#common/store-text-check.ts';
import { optional } from '#server/optional.ts';
import type { LocalizationFields } from './drafts.ts';

/** Of one run. */
export const MAX_LOCALES_PER_RUN = 10;

const FieldsSchema = z.object({
  title: z.string().nullable(),
  subtitle: z.string().nullable(),
  keywords: z.string().nullable(),
  promotional_text: z.string().nullable(),
  description: z.string().nullable(),
  whats_new: z.string().nullable(),
});

const LABELS = {
  title: 'Title',
  subtitle: 'Subtitle',
  promotional_text: 'Promotional text',
  keywords: 'Keywords (comma-separated)',
  description: 'Description',
  whats_new: "What's New",
} as const;

type Source = Partial<LocalizationFields>;

const sourceToBlock = (source: Source): string =>
  Object.entries(LABELS)
    .flatMap(([field, label]) => {
      const text = source[field as keyof Source];
      return text ? [`${label}: ${text}`] : [];
    })
    .join('\n');

export const hasSourceContent = (source: Source): boolean => sourceToBlock(source) !== '';

type Translation = {
  source: Source;
  targetLocale: string;
  sourceLocale?: string;
  appName?: string | null;
  category?: string | null;
  /** Asks a model of the owner's. */
  ask: (question: {
    schema: z.ZodType<LocalizationFields>;
    system: string;
    prompt: string;
  }) => Promise<LocalizationFields>;
};

const SYSTEM = 'You are an expert App Store Optimization (ASO) localizer.';

const RULES = `Rules:
- Localize naturally for native speakers — adapt phrasing, idioms, and local search habits, do NOT translate word-for-word.
- Title ≤ 30 chars. Subtitle ≤ 30 chars. Keywords ≤ 100 chars total, comma-separated, no spaces after commas, high-intent local search terms, no words already in title/subtitle.
- Promotional text ≤ 170 chars.
- Keep brand/product names untranslated unless they have an official localized form.
- Return null for any field absent in the source.`;

/** What still doesn't fit after a second try is cut between words. */
export async function translateMetadata({
  source,
  targetLocale,
  sourceLocale = 'en-US',
  appName,
  category,
  ask,
}: Translation): Promise<LocalizationFields> {
  const block = sourceToBlock(source);
  if (!block) throw new Error('No source metadata available to translate.');
  const prompt = [
    `Translate and culturally localize this app store metadata into the locale "${targetLocale}".`,
    ...(appName ? [`App name: ${appName}`] : []),
    ...(category ? [`App category: ${category}`] : []),
    `\nSource metadata (${sourceLocale}):\n${block}`,
    `\n${RULES}`,
  ].join('\n');
  const question = { schema: FieldsSchema, system: SYSTEM };
  const first = await ask({ ...question, prompt });
  const violations = findLocalizationLimitViolations(first);
  if (violations.length === 0) return first;
  const shorter = ask({
    ...question,
    prompt: `${prompt}

Your previous attempt exceeded Apple's hard character limits:
${formatViolationFeedback(violations)}
Regenerate ALL fields. Over-limit fields MUST be rewritten shorter while keeping the localized meaning; compliant fields may stay the same.`,
  });
  return clampLocalizationFields(await optional('a shorter translation', first, shorter));
}
