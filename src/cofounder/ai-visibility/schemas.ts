/** What the owner's model writes down of AI visibility: intents, prompts, what an answer names, and fixes. */

import { z } from 'zod';
import { PROMPT_STYLES } from '#common/ai-visibility.ts';

export const PromptStyleSchema = z.enum(PROMPT_STYLES);

export const GeneratedIntentSchema = z.object({
  label: z
    .string()
    .min(8)
    .max(80)
    .describe('A short goal that means something to a user, in sentence case'),
  description: z
    .string()
    .min(20)
    .max(200)
    .describe('One sentence on why a real user would ask an assistant about it'),
});

export const GeneratedIntentListSchema = z.object({
  intents: z
    .array(GeneratedIntentSchema)
    .min(4)
    .max(20)
    .describe('Distinct goals for which users would ask an assistant for an app like this one'),
});

export const GeneratedPromptSchema = z.object({
  text: z
    .string()
    .min(15)
    .max(220)
    .describe('The prompt in natural language, as a user would type it'),
  style: PromptStyleSchema,
});

export const GeneratedPromptListSchema = z.object({
  prompts: z
    .array(GeneratedPromptSchema)
    .min(3)
    .max(12)
    .describe('Varied prompts, styles mixed, that should bring up apps for the one intent'),
});

export const ExtractedMentionSchema = z.object({
  appName: z
    .string()
    .min(1)
    .max(120)
    .describe("The app's or product's name exactly as the assistant wrote it"),
  position: z
    .number()
    .int()
    .min(1)
    .max(50)
    .nullable()
    .describe("Rank in the assistant's list, from 1; null when the answer is no list"),
  sentiment: z
    .number()
    .min(-1)
    .max(1)
    .nullable()
    .describe('How the assistant framed the app: -1 negative, 0 neutral, 1 positive'),
  citationIndex: z
    .number()
    .int()
    .min(0)
    .nullable()
    .describe('Which of the listed sources the assistant cited for this app, from 0'),
});

export const AnswerExtractionSchema = z.object({
  refusal: z
    .boolean()
    .describe('Whether the assistant refused, or said that it cannot recommend apps'),
  rationale: z
    .string()
    .max(400)
    .describe('One sentence on why the assistant chose these apps, or why it refused'),
  apps: z
    .array(ExtractedMentionSchema)
    .max(25)
    .describe('The apps named; empty for a refusal and where no app was recommended'),
});

export type AnswerExtraction = z.infer<typeof AnswerExtractionSchema>;

export const GeneratedFixListSchema = z.object({
  fixes: z
    .array(
      z.object({
        kind: z
          .enum(['publish_page', 'get_listed', 'answer_prompt'])
          .describe(
            'publish_page: a page of their own; get_listed: an entry on a site that assistants cite; answer_prompt: a page or post that answers one prompt',
          ),
        title: z.string().min(10).max(120).describe('The action, starting with a verb'),
        rationale: z.string().min(20).max(400).describe('Why it should change the answers'),
        targetPrompt: z
          .string()
          .max(400)
          .nullable()
          .describe('The prompt it aims at, word by word'),
        targetUrl: z
          .string()
          .max(500)
          .nullable()
          .describe('For get_listed the address of the cited page, else null'),
      }),
    )
    .min(2)
    .max(4),
});
