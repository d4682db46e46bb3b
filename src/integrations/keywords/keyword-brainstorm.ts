/** What a model thinks an app could be looked for by. Only where the operator's key pays for it. */

import { createOpenAI } from '@ai-sdk/openai';
import { generateText, Output } from 'ai';
import { z } from 'zod';
import { normalizeKeyword } from '#common/keyword.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { config } from '#server/config/config.ts';

export type BrainstormedApp = {
  title: string;
  subtitle: string;
  description: string;
  country: string;
};

const WANTED_TERMS = 60;
const MAX_DESCRIPTION_CHARS = 1500;
const TIMEOUT_MS = 60_000;

async function ask<Value>(schema: z.ZodType<Value>, instructions: string, prompt: string) {
  const openai = createOpenAI({
    apiKey: config.openai.apiKey,
    baseURL: `${serviceAddress('openai')}/v1`,
  });
  const { output } = await generateText({
    model: openai(config.typesafe.model),
    output: Output.object({ schema }),
    instructions,
    prompt,
    maxRetries: 1,
    abortSignal: AbortSignal.timeout(TIMEOUT_MS),
  });
  return output;
}

function describe({ title, subtitle, description, country }: BrainstormedApp): string {
  return [
    `Storefront: ${country.toUpperCase()}`,
    `Title: ${title}`,
    `Subtitle: ${subtitle}`,
    `Description: ${description.slice(0, MAX_DESCRIPTION_CHARS)}`,
  ].join('\n');
}

const terms = z.object({ terms: z.array(z.string()) });

/** The theme narrows them down: a market, a use, or an app that competes. */
export async function brainstormTerms(
  app: BrainstormedApp,
  theme: string | null,
): Promise<string[]> {
  const answer = await ask(
    terms,
    `You know how people search app stores. Write up to ${WANTED_TERMS} search terms of one to four words by which somebody who needs the app below could look for it, in the language that the storefront's customers search in. Cover different needs and wordings. Leave out names of other apps and companies${theme ? ', unless the theme asks for them' : ''}.`,
    `${describe(app)}${theme ? `\n\nTheme: ${theme}` : ''}`,
  );
  return [...new Set(answer.terms.map(normalizeKeyword))].filter(Boolean);
}

const verdicts = z.object({
  verdicts: z.array(
    z.object({
      term: z.string(),
      relevance: z.number().describe('From 0 to 1: does somebody who types this want such an app?'),
      worth: z.number().describe('From 0 to 1: should the app try to rank for it?'),
    }),
  ),
});

type JudgedTerms = {
  relevant: string[];
  /** Worth remembering even where the app isn't found. */
  worthwhile: ReadonlySet<string>;
};

export async function judgeTerms(
  app: BrainstormedApp,
  candidates: readonly string[],
): Promise<JudgedTerms> {
  const answer = await ask(
    verdicts,
    'You judge search terms for an app strictly. Give a verdict on each of them.',
    `${describe(app)}\n\nTerms:\n${candidates.join('\n')}`,
  );
  const { relevanceThreshold, suggestionThreshold } = config.typesafe;
  const found = new Map(answer.verdicts.map((one) => [normalizeKeyword(one.term), one]));
  // What the model has passed over was good enough to be named.
  const relevant = candidates.filter(
    (term) => (found.get(term)?.relevance ?? 1) >= relevanceThreshold,
  );
  const worthwhile = relevant.filter(
    (term) => (found.get(term)?.worth ?? 0) >= suggestionThreshold,
  );
  return { relevant, worthwhile: new Set(worthwhile) };
}
