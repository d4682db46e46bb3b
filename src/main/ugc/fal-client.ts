/** fal's queue, which runs the generation models, and its storage, from which they read files. */

import { asArray, asRecord, asText, fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { ServiceError } from '#common/service-error.ts';
import { cutText } from '#common/short-text.ts';
import {
  type RequestFailure,
  type RequestOptions,
  requestBytes,
  requestJson,
} from '#node/request.ts';
import { engineEnd } from './engine-end.ts';

type FalSubmission = { requestId: string; statusUrl: string; responseUrl: string };

type FalStatus = { state: 'queued' | 'running' | 'completed' } | { state: 'failed'; error: string };

type FalOutput = { url: string; contentType: string | null };

class FalError extends ServiceError {}

/** A result that fal itself can't give for so many tries, a minute in all, is one that the model failed at. */
const RESULT_TRIES = 8;

const REQUEST_MS = 30_000;
const UPLOAD_MS = 120_000;
const MAX_DETAIL_CHARS = 300;

/** What fal says is wrong: a sentence, or a list with one for each field. */
function detailOf({ body, text }: RequestFailure): string {
  const detail = body?.detail;
  const sentences = asArray(detail).flatMap((one) => asText(fieldsOf(one).msg) ?? []);
  if (sentences.length > 0) return sentences.join('; ');
  return asText(detail) ?? (body ? JSON.stringify(detail ?? body) : text);
}

function toError(failure: RequestFailure): FalError {
  const { status, message, kind } = failure;
  if (status === 401) {
    const sentence = 'fal refuses your key. Save a new one in Settings → UGC Studio.';
    return new FalError('fal', status, kind.toUpperCase(), sentence, failure);
  }
  const said = cutText(detailOf(failure), MAX_DETAIL_CHARS);
  const sentence = status === null || !said ? message : `fal ${status}: ${said}`;
  return new FalError('fal', status, kind.toUpperCase(), sentence, failure);
}

const incomplete = (message: string) =>
  new FalError('fal', 502, 'UNREADABLE', message, { kind: 'unavailable', isOutcomeUnknown: true });

export type FalClient = ReturnType<typeof falClient>;

export function falClient(key: string) {
  const options = (extra: RequestOptions = {}): RequestOptions => ({
    headers: { Authorization: `Key ${key}` },
    timeoutMs: REQUEST_MS,
    signal: engineEnd,
    toError,
    ...extra,
  });
  const read = (url: string, extra: RequestOptions = {}) => {
    const { origin, pathname, search } = new URL(url);
    return requestJson({ name: 'fal', address: origin }, pathname + search, options(extra));
  };

  return {
    async submit(endpoint: string, input: LooseRecord): Promise<FalSubmission> {
      const request = options({ method: 'POST', body: input, signal: undefined });
      const answer = await requestJson('fal', `/${endpoint}`, request);
      const requestId = asText(answer.request_id);
      const statusUrl = asText(answer.status_url);
      const responseUrl = asText(answer.response_url);
      if (!requestId || !statusUrl || !responseUrl) {
        throw incomplete('fal submit returned no request id');
      }
      return { requestId, statusUrl, responseUrl };
    },

    async status(statusUrl: string): Promise<FalStatus> {
      const { status, error, error_type: type } = await read(statusUrl);
      if (error) {
        const text = asText(error) ?? JSON.stringify(error);
        return { state: 'failed', error: `${asText(type) ?? 'error'}: ${text}` };
      }
      if (status === 'IN_QUEUE') return { state: 'queued' };
      return { state: status === 'COMPLETED' ? 'completed' : 'running' };
    },

    /** What broke a model down is told here too, by a status as of fal's own troubles. */
    result: (responseUrl: string) =>
      read(responseUrl, {
        patience: ({ retryAfterMs }, attempt) =>
          attempt < RESULT_TRIES ? Math.min(retryAfterMs ?? Infinity, 250 * 2 ** attempt) : null,
        toError: (failure) =>
          toError(failure.kind === 'unavailable' ? { ...failure, kind: 'rejected' } : failure),
      }),

    /** Answers where the models find the file. */
    async upload(file: {
      data: Uint8Array<ArrayBuffer>;
      contentType: string;
      fileName: string;
    }): Promise<string> {
      const { data, contentType, fileName } = file;
      const place = await requestJson(
        'fal-storage',
        '/storage/upload/initiate',
        options({
          method: 'POST',
          // A place that nobody uses costs nothing.
          isRead: true,
          query: { storage_type: 'fal-cdn-v3' },
          body: { content_type: contentType, file_name: fileName },
        }),
      );
      const uploadUrl = asText(place.upload_url);
      const fileUrl = asText(place.file_url);
      if (!uploadUrl || !fileUrl) throw incomplete('fal storage returned no upload URL');
      const { origin, pathname, search } = new URL(uploadUrl);
      await requestBytes({ name: 'fal', address: origin }, pathname + search, {
        method: 'PUT',
        // The same bytes at the same place: sending them twice changes nothing.
        isRead: true,
        headers: { 'Content-Type': contentType },
        body: data,
        timeoutMs: UPLOAD_MS,
        signal: engineEnd,
        toError: (failure) => {
          const { status, kind, message } = failure;
          const sentence = status === null ? message : `fal storage upload failed (${status})`;
          return new FalError('fal', status, kind.toUpperCase(), sentence, failure);
        },
      });
      return fileUrl;
    },
  };
}

/** A video, then a sound, then pictures, whichever the model made. */
export function extractOutputUrls({ video, audio, images }: LooseRecord): FalOutput[] {
  return [video, audio, ...asArray(images)].flatMap((output) => {
    const { url, content_type: contentType } = asRecord(output) ?? {};
    return typeof url === 'string' && url ? [{ url, contentType: asText(contentType) }] : [];
  });
}
