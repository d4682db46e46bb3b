/** Speech from the owner's own ElevenLabs account, with any voice that they have there. */

import { asArray, asText, fieldsOf } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { cutText } from '#common/short-text.ts';
import type { AccountVoice } from '#common/ugc.ts';
import { type RequestFailure, requestJson } from '#node/request.ts';
import { optional } from '#server/optional.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { clampSpeed } from '#ugc/media-models/prepare.ts';
import { engineEnd } from './engine-end.ts';
import { type WordTiming, wordTimingsFrom } from './word-timing.ts';

const OUTPUT_FORMAT = 'mp3_44100_128';
const MODEL = 'eleven_multilingual_v2';
const SPEECH_MS = 120_000;
const VOICES_TTL_MS = 10 * 60_000;

function speechError(failure: RequestFailure): Error {
  const { status, text, body, message, isOutcomeUnknown } = failure;
  if (isOutcomeUnknown) return new ServiceError('ElevenLabs', status, 'UNKNOWN', message, failure);
  if (status === null) return new MediaJobError(message, 'STEP_FAILED', 502);
  const detail = asText(fieldsOf(body?.detail).message) ?? text;
  const sentence = `ElevenLabs ${status}: ${cutText(detail, 300)}`;
  return new MediaJobError(sentence, 'STEP_FAILED', status >= 500 ? 502 : 400);
}

export async function speak(
  apiKey: string,
  { text, voiceId, speed }: { text: string; voiceId: string; speed?: number | undefined },
): Promise<{ data: Buffer; contentType: string; wordTimings: WordTiming[] }> {
  const answer = await requestJson(
    'elevenlabs',
    `/v1/text-to-speech/${encodeURIComponent(voiceId)}/with-timestamps`,
    {
      method: 'POST',
      query: { output_format: OUTPUT_FORMAT },
      headers: { 'xi-api-key': apiKey },
      body: {
        text,
        model_id: MODEL,
        ...(speed !== undefined && { voice_settings: { speed: clampSpeed(speed) } }),
      },
      timeoutMs: SPEECH_MS,
      toError: speechError,
    },
  );
  const audio = asText(answer.audio_base64);
  if (!audio) throw new MediaJobError('ElevenLabs returned no audio', 'STEP_FAILED', 502);
  return {
    data: Buffer.from(audio, 'base64'),
    contentType: 'audio/mpeg',
    // The other one follows the text as it was spoken out, with its numbers in words.
    wordTimings: wordTimingsFrom(answer.alignment ?? answer.normalized_alignment),
  };
}

let known: { apiKey: string; at: number; voices: AccountVoice[] } | null = null;

export async function listElevenLabsVoices(apiKey: string): Promise<AccountVoice[]> {
  if (known?.apiKey === apiKey && Date.now() - known.at < VOICES_TTL_MS) return known.voices;
  const answer = await requestJson('elevenlabs', '/v1/voices', {
    headers: { 'xi-api-key': apiKey },
    signal: engineEnd,
    toError: ({ status, message }) =>
      new Error(status === null ? message : `ElevenLabs voices ${status}`),
  });
  const voices = asArray(answer.voices).flatMap((entry) => {
    const { voice_id: id, name, category } = fieldsOf(entry);
    return id ? { id: String(id), name: String(name ?? ''), category: asText(category) } : [];
  });
  known = { apiKey, at: Date.now(), voices };
  return voices;
}

/** Stock voices are called like "George - Warm, Captivating Storyteller" there. */
const shortName = (name: string) => name.split(' - ', 1)[0]?.trim().toLowerCase();

/** By its id or its name; null when the account has none of that. */
export async function resolveVoiceId(apiKey: string, voice: string): Promise<string | null> {
  const voices = await optional(
    'the voices of the ElevenLabs account',
    [],
    listElevenLabsVoices(apiKey),
  );
  const wanted = voice.toLowerCase();
  const found =
    voices.find(({ id }) => id === voice) ??
    voices.find(({ name }) => name.toLowerCase() === wanted) ??
    voices.find(({ name }) => shortName(name) === wanted);
  return found?.id ?? null;
}
