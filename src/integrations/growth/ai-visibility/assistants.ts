/**
 * Asks AI assistants what a user would ask them, through the owner's DataForSEO account: it reaches all
 * four, which no single model key does.
 */

import type { AiVisibilityModel, Citation } from '#common/ai-visibility.ts';
import { asArray, asText, fieldsOf } from '#common/loose-values.ts';
import { DAY_MS } from '#common/times.ts';
import { type DataForSeoAuth, dfsGet, dfsPost } from '#integrations/dataforseo.ts';
import { cache } from '#server/cache.ts';

export type AssistantAnswer = {
  text: string;
  /** The assistant's own name for its model. */
  modelId: string;
  citations: Citation[];
};

/** Which of an assistant's models is asked, by the start of its name: the quick one that most people get. */
const ASSISTANTS: Readonly<Record<AiVisibilityModel, { path: string; usual: RegExp }>> = {
  chatgpt: { path: 'chat_gpt', usual: /^gpt-[\d.]+-mini/ },
  claude: { path: 'claude', usual: /^claude-.*haiku/ },
  gemini: { path: 'gemini', usual: /^gemini-[\d.]+-flash(?!-lite)/ },
  perplexity: { path: 'perplexity', usual: /^sonar$/ },
};

/** What the provider takes. */
const MAX_QUESTION_CHARS = 500;

/** An answer takes up to two minutes. */
const TIMEOUT_MS = 150_000;

const MODELS_TTL_MS = DAY_MS;

const pathOf = (assistant: AiVisibilityModel) =>
  `/v3/ai_optimization/${ASSISTANTS[assistant].path}/llm_responses`;

/** The newest of its usual models, else the first that there is. */
function usualModel(assistant: AiVisibilityModel, names: readonly string[]): string | null {
  const usual = names
    .filter((name) => ASSISTANTS[assistant].usual.test(name))
    .sort((one, other) => other.localeCompare(one, 'en', { numeric: true }));
  return usual[0] ?? names[0] ?? null;
}

async function modelOfAssistant(
  assistant: AiVisibilityModel,
  auth: DataForSeoAuth,
): Promise<string> {
  const names = await cache.get(`assistant-models:${assistant}`, MODELS_TTL_MS, async () => {
    const listed = await dfsGet(`${pathOf(assistant)}/models`, auth);
    return listed.flatMap((model) => asText(fieldsOf(model).model_name) ?? []);
  });
  const name = usualModel(assistant, names);
  if (!name) throw new Error(`DataForSEO has no model of ${assistant}.`);
  return name;
}

/** As somebody asks in the country. Each question is paid for. */
export async function askAssistant(
  assistant: AiVisibilityModel,
  question: string,
  country: string,
  auth: DataForSeoAuth,
): Promise<AssistantAnswer> {
  const model = await modelOfAssistant(assistant, auth);
  const task = {
    user_prompt: question.slice(0, MAX_QUESTION_CHARS),
    model_name: model,
    // The others answer from memory.
    ...(assistant === 'perplexity' && { web_search_country_iso_code: country.toUpperCase() }),
  };
  const { results } = await dfsPost(`${pathOf(assistant)}/live`, task, auth, TIMEOUT_MS);
  const result = fieldsOf(results[0]);
  const sections = asArray(result.items)
    .map(fieldsOf)
    // What a model thinks before it answers comes as an item, too.
    .filter(({ type }) => type === 'message')
    .flatMap((item) => asArray(item.sections))
    .map(fieldsOf);
  const citations = sections
    .flatMap(({ annotations }) => asArray(annotations))
    .map(fieldsOf)
    .flatMap(({ url, title }): Citation[] => {
      const address = asText(url);
      return address ? [{ url: address, title: asText(title) }] : [];
    });
  return {
    text: sections.flatMap(({ text }) => asText(text) ?? []).join('\n\n'),
    modelId: asText(result.model_name) ?? model,
    citations: [...new Map(citations.map((citation) => [citation.url, citation])).values()],
  };
}
