/** Texts as vectors, for finding what is alike in meaning. Without them searches go by the words. */

import { cutText } from '#common/short-text.ts';
import { optional } from '#server/optional.ts';
import { type Embedder, MEMORY_EMBED_DIM, resolveEmbedder } from '../../models/embedding-models.ts';
import { loadCofounderPreferences } from '../../preferences/preferences.ts';

const MAX_CHARS = 8000;
const TIMEOUT_MS = 15_000;

type Vector = number[];

/** Null where nobody's key pays for it. */
export async function embedderOf(ownerEmail: string): Promise<Embedder | null> {
  return resolveEmbedder(await loadCofounderPreferences(ownerEmail));
}

/** A vector for each text; null for an empty one, and for all when the provider fails. */
export async function embedTexts(
  { model, providerOptions }: Embedder,
  texts: readonly string[],
): Promise<(Vector | null)[]> {
  const inputs = texts.map((text) => cutText(text.trim(), MAX_CHARS));
  const values = inputs.filter(Boolean);
  if (values.length === 0) return texts.map(() => null);
  const { embedMany } = await import('ai');
  const abortSignal = AbortSignal.timeout(TIMEOUT_MS);
  const embedding = embedMany({ model, values, providerOptions, abortSignal });
  const answer = await optional('vectors of texts', null, embedding);
  const vectors = (answer?.embeddings ?? []).values();
  return inputs.map((input) => {
    const vector = input ? vectors.next().value : null;
    return vector?.length === MEMORY_EMBED_DIM ? vector : null;
  });
}

/** What the `embedding` columns of rows with these texts take. */
export async function embeddingsOf(
  ownerEmail: string,
  texts: readonly string[],
): Promise<(string | null)[]> {
  const embedder = await embedderOf(ownerEmail);
  const vectors = embedder ? await embedTexts(embedder, texts) : texts.map(() => null);
  return vectors.map((vector) => vector && toVectorLiteral(vector));
}

export async function embeddingOf(ownerEmail: string, text: string): Promise<string | null> {
  const [embedding = null] = await embeddingsOf(ownerEmail, [text]);
  return embedding;
}

/** The form in which the database takes a vector. */
const toVectorLiteral = (vector: Vector) => `[${vector.join(',')}]`;

export function factEmbedInput(key: string, value: string): string {
  return `${key.replaceAll('_', ' ')}: ${value}`;
}

export function episodeEmbedInput(summary: string, outcome?: string | null): string {
  return outcome ? `${summary}\nOutcome: ${outcome}` : summary;
}

export function documentEmbedInput(path: string, title: string | null, content: string): string {
  return [path, title, content].filter(Boolean).join('\n');
}
