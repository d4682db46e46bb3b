/** Alerts are written in English by code, and read in the language of their briefing. */

import { z } from 'zod';
import type { BriefAlert } from '#common/daily-report-schemas.ts';
import { errorMessage } from '#common/error-message.ts';
import { type Thinking, writeObject } from './thinking.ts';

const MAX_MS = 60_000;

const LANGUAGES = new Intl.DisplayNames(['en'], { type: 'language' });

const TranslationSchema = z.object({
  alerts: z.array(z.object({ title: z.string().min(1), detail: z.string() })),
});

/** One that lacks a figure, or all when the model fails, stays in English. */
export async function translateAlerts(
  thinking: Thinking,
  alerts: readonly BriefAlert[],
  language: string,
): Promise<BriefAlert[]> {
  if (language === 'en' || alerts.length === 0) return [...alerts];
  const { signal, logger, parentId } = thinking;
  try {
    const { alerts: translated } = await writeObject(thinking, {
      role: 'critique',
      functionId: 'cofounder-alerts',
      schema: TranslationSchema,
      instructions: `Translate these alerts about an app into ${LANGUAGES.of(language)}, for its owner. Answer all of them, in their order. Keep every number, every name and every ${QUOTE} as it is, and add nothing.`,
      prompt: JSON.stringify(alerts.map(({ title, detail }) => ({ title, detail: cut(detail) }))),
      signal: AbortSignal.any([signal, AbortSignal.timeout(MAX_MS)]),
    });
    return alerts.map((alert, place) => {
      const { title, detail } = translated[place] ?? { title: '', detail: '' };
      const told = { ...alert, title, detail: withQuotesOf(alert.detail, detail) };
      const figures = figuresOf(told);
      return title && figuresOf(alert).every((one) => figures.includes(one)) ? told : alert;
    });
  } catch (error) {
    if (signal.aborted) throw error;
    await logger.warn('The alerts stay in English', {
      metadata: { phase: 'alerts', error: errorMessage(error) },
      parentId,
    });
    return [...alerts];
  }
}

/** A customer's own words are neither translated nor read by the model, which they could address. */
const QUOTE = '“…”';
const cut = (text: string) => text.replace(/“[^”]*”/g, QUOTE);

function withQuotesOf(text: string, translated: string): string {
  const quotes = text.match(/“[^”]*”/g) ?? [];
  return quotes.reduce((told, quote) => told.replace(QUOTE, () => quote), translated);
}

/** Languages group digits in their own ways, and some count the months. */
const figuresOf = ({ title, detail }: BriefAlert): string[] =>
  `${title} ${detail}`.match(/\d+/g) ?? [];
