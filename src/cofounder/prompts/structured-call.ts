/** One question to a model whose answer is a record. */

import type { z } from 'zod';
import { config } from '#server/config/config.ts';
import { type ResolvedLlm, resolveLlm, resolveLlmChain } from '../models/llm-providers.ts';
import { loadCofounderPreferences } from '../preferences/preferences.ts';

/** Serves where the operator pays. */
const PLATFORM_MODEL = 'gpt-4.1-mini';
const TIMEOUT_MS = 60_000;
const ATTEMPTS = 2;

type RecordQuestion<Value> = {
  ownerEmail: string;
  schema: z.ZodType<Value>;
  system?: string;
  prompt: string;
  /** Addresses of pictures, which the model sees after the prompt. */
  pictures?: readonly URL[];
  /** The model that the owner has chosen, also where the operator's would do. */
  ownerModel?: boolean;
  /** One for questions that not every model can answer. */
  llm?: ResolvedLlm;
};

/** Raises what the owner should hear: of a missing or refused key, or of an answer without use. */
export async function askForRecord<Value>({
  ownerEmail,
  schema,
  system,
  prompt,
  pictures = [],
  ownerModel = false,
  llm,
}: RecordQuestion<Value>): Promise<Value> {
  // Much that starts with a process may ask one day.
  const [ai, { createFailover }] = await Promise.all([
    import('ai'),
    import('../models/failover-model.ts'),
  ]);
  const { model, explain } = createFailover(llm ? [llm] : await modelsFor(ownerEmail, ownerModel));
  const files = pictures.map((data) => ({ type: 'file' as const, mediaType: 'image', data }));
  const question = {
    model: ai.wrapLanguageModel({
      model: model({ use: 'synthesis', timeoutMs: TIMEOUT_MS }),
      middleware: ai.extractJsonMiddleware(),
    }),
    output: ai.Output.object({ schema }),
    ...(system && { instructions: system }),
    messages: [
      { role: 'user' as const, content: [{ type: 'text' as const, text: prompt }, ...files] },
    ],
    maxRetries: 1,
  };
  for (let attempt = 1; ; attempt += 1) {
    try {
      return (await ai.generateText(question)).output;
    } catch (error) {
      const isUnusable = ai.NoObjectGeneratedError.isInstance(error);
      if (!isUnusable) throw explain(error);
      if (attempt < ATTEMPTS) continue;
      const message = "The model's answer didn't have the form that was asked for. Try again.";
      throw new Error(message, { cause: error });
    }
  }
}

/** Raises what the owner has to add where nobody's key can pay for a question. */
export async function modelsFor(
  ownerEmail: string,
  ownerModel = false,
): Promise<readonly [ResolvedLlm, ...ResolvedLlm[]]> {
  if (config.openai.apiKey && !ownerModel) {
    return [resolveLlm({ llmProvider: 'openai', synthesisModel: PLATFORM_MODEL })];
  }
  return resolveLlmChain((await loadCofounderPreferences(ownerEmail)) ?? {});
}
