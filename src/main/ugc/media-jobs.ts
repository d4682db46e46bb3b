/**
 * Runs the jobs of the generation models. What fal has taken is paid for: it is asked after until it is
 * done, over lost connections, sleep and restarts, and never submitted twice.
 */

import { readFile } from 'node:fs/promises';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { getMediaModel } from '#common/media-models/catalogue.ts';
import { SPEECH_MODEL } from '#common/media-models/voices.ts';
import { rounded } from '#common/rounded.ts';
import { isOutcomeUnknown, isPassingFailure } from '#common/service-error.ts';
import { cutText } from '#common/short-text.ts';
import { createLogger } from '#node/logger.ts';
import { optional } from '#server/optional.ts';
import { onceUnlocked } from '#shell/keychain.ts';
import { asLocalError, MediaJobError } from '#ugc/errors.ts';
import type { PreparedMediaJob } from '#ugc/media-models/prepare.ts';
import { addressFault } from '#ugc/media-models/public-address.ts';
import { ugcDeps } from './deps.ts';
import { engineEnd, order, sleep } from './engine-end.ts';
import { extractOutputUrls, type FalClient, falClient } from './fal-client.ts';
import { getJob, type MediaJob, updateJob } from './job-records.ts';
import {
  assetFilePath,
  markUploadedToFal,
  requireAsset,
  storedName,
} from './media-library/assets.ts';
import { requireRoom, storeBytes, storeFromUrl } from './media-library/storing.ts';
import { resolveVoiceId, speak } from './speech.ts';
import { type WordTiming, wordTimingsFrom } from './word-timing.ts';

const log = createLogger('studio');

type JobOutcome = { ok: true; assetIds: string[] } | { ok: false; reason: string };

const POLL_MS = 1500;
const LONGEST_GENERATION_MS = 15 * 60_000;

/** fal keeps files for days. */
const FAL_URL_TTL_MS = 24 * 60 * 60_000;

const MAX_ERROR_CHARS = 1000;

export async function requireFalKey(status = 400): Promise<string> {
  const key = await ugcDeps().keys.fal();
  if (key) return key;
  const message = 'Add your fal API key in Settings to generate locally.';
  throw new MediaJobError(message, 'FAL_KEY_MISSING', status);
}

const running = new Map<string, Promise<JobOutcome>>();

/** All who ask for one job wait for the same run of it. */
export function runJob(jobId: string): Promise<JobOutcome> {
  return running.getOrInsertComputed(jobId, () =>
    runOnce(jobId).finally(() => running.delete(jobId)),
  );
}

/** For those who don't wait: the job keeps its own failure. */
export function startJob(jobId: string): void {
  runJob(jobId).catch((error) => {
    if (!engineEnd.aborted) log.error('a media job could not be run', { jobId, error });
  });
}

async function runOnce(jobId: string): Promise<JobOutcome> {
  const job = getJob(jobId);
  if (!job) return { ok: false, reason: 'not_found' };
  if (job.status === 'completed') return { ok: true, assetIds: job.outputAssetIds };
  if (job.status === 'failed' || job.status === 'cancelled') {
    return { ok: false, reason: job.error ?? job.status };
  }
  try {
    const falKey = await onceUnlocked(requireFalKey);
    const assetIds =
      (await runDirectSpeech(job)) ?? (await runAtFal(job, falClient(falKey), stamp()));
    return { ok: true, assetIds };
  } catch (error) {
    // Quitting is no failure: the job goes on after the next start.
    engineEnd.throwIfAborted();
    log.warn('a media job failed', { jobId, error });
    const reason = asLocalError(error).message;
    updateJob(jobId, {
      status: 'failed',
      error: cutText(reason, MAX_ERROR_CHARS),
      completed_at: new Date().toISOString(),
    });
    return { ok: false, reason };
  }
}

/** The minute, in UTC, as twelve digits. */
export const stamp = (now = new Date()): string =>
  now.toISOString().replace(/\D/g, '').slice(0, 12);

async function runAtFal(job: MediaJob, fal: FalClient, time: string): Promise<string[]> {
  const { statusUrl, responseUrl } = await submitted(job, fal);
  await generated(job, fal, statusUrl);
  const result = await patiently(() => fal.result(responseUrl));
  const outputs = extractOutputUrls(result);
  if (outputs.length === 0) {
    throw new MediaJobError('The model returned no media', 'STEP_FAILED', 502);
  }
  const assetIds: string[] = [];
  for (const [at, output] of outputs.entries()) {
    const name = `${job.modelId}-${time}${outputs.length > 1 ? `-${at + 1}` : ''}`;
    const place = { folderId: job.folderId, name };
    assetIds.push((await patiently(() => storeFromUrl(output, place, engineEnd))).id);
  }
  const wordTimings = job.kind === 'audio' ? wordTimingsFrom(result.timestamps) : [];
  complete(job, assetIds, { costUsd: actualCost(job, result), wordTimings });
  return assetIds;
}

/** Sending it again could cost its price twice. */
const answerLost = (service: string) =>
  new MediaJobError(
    `It isn't known whether ${service} took this, so it may have been billed. Look there, then run it again.`,
    'STEP_FAILED',
    502,
  );

/** For what is paid for; a crash may come before the answer, and then `submitted` is all that is known. */
const ordered = <Answer>(job: MediaJob, service: string, send: () => Promise<Answer>) => {
  if (job.status === 'submitted') throw answerLost(service);
  return order(async () => {
    updateJob(job.id, { status: 'submitted' });
    return send().catch((error) => {
      throw isOutcomeUnknown(error) ? answerLost(service) : error;
    });
  });
};

async function submitted(job: MediaJob, fal: FalClient) {
  const { statusUrl, responseUrl } = job;
  if (statusUrl && responseUrl) return { statusUrl, responseUrl };
  await requireRoom();
  return ordered(job, 'fal', async () => {
    const submission = await fal.submit(job.endpoint, job.input);
    updateJob(job.id, {
      provider_request_id: submission.requestId,
      provider_status_url: submission.statusUrl,
      provider_response_url: submission.responseUrl,
    });
    return submission;
  });
}

/** Only time in which fal answers counts. */
async function generated(job: MediaJob, fal: FalClient, statusUrl: string): Promise<void> {
  let isRunning = job.status === 'processing';
  for (let waited = 0; ; waited += POLL_MS) {
    const status = await patiently(() => fal.status(statusUrl));
    if (status.state === 'completed') return;
    if (status.state === 'failed') throw new MediaJobError(status.error, 'STEP_FAILED', 422);
    if (status.state === 'running' && !isRunning) {
      updateJob(job.id, { status: 'processing' });
      isRunning = true;
    }
    if (waited >= LONGEST_GENERATION_MS) {
      throw new MediaJobError('Generation timed out after 15 minutes', 'STEP_FAILED', 504);
    }
    await sleep(POLL_MS);
  }
}

/** For what is paid for already: asks again for as long as the failure is one that passes. */
export async function patiently<Answer>(ask: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    try {
      return await onceUnlocked(ask);
    } catch (error) {
      const isDiskFull = fieldsOf(error).code === 'ENOSPC';
      if (!isPassingFailure(error) && !isDiskFull) throw error;
      log.warn(
        isDiskFull ? 'a finished file waits for room on the disk' : 'fal is asked again',
        error,
      );
      await sleep(PAUSE_MS);
    }
  }
}

const PAUSE_MS = 3000;

/** Null where fal has to speak: without a key, or with a voice that the account doesn't have. */
async function ownSpeech(modelId: string, { text, voice, speed }: LooseRecord) {
  if (modelId !== SPEECH_MODEL || typeof text !== 'string' || typeof voice !== 'string')
    return null;
  const apiKey = await ugcDeps().keys.elevenLabs();
  const voiceId = apiKey && (await resolveVoiceId(apiKey, voice));
  if (!apiKey || !voiceId) return null;
  return { apiKey, line: { text, voiceId, speed: typeof speed === 'number' ? speed : undefined } };
}

/** In US dollars. What the owner's own ElevenLabs account speaks isn't on fal's bill. */
export async function falPriceOf(jobs: readonly PreparedMediaJob[]): Promise<number> {
  let usd = 0;
  for (const { model, request, costUsd } of jobs) {
    const own = await optional('the voices for a price', null, ownSpeech(model.id, request));
    if (!own) usd += costUsd;
  }
  return rounded(usd, 4);
}

async function runDirectSpeech(job: MediaJob): Promise<string[] | null> {
  if (job.statusUrl) return null;
  const speech = await onceUnlocked(() => ownSpeech(job.modelId, fieldsOf(job.metadata.request)));
  if (!speech) return null;
  await requireRoom();
  return ordered(job, 'ElevenLabs', async () => {
    const { apiKey, line } = speech;
    const { data, contentType, wordTimings } = await speak(apiKey, line);
    const place = { folderId: job.folderId, name: `voice-${stamp()}` };
    const { id } = await storeBytes(data, contentType, place);
    const extra = { speechProvider: 'elevenlabs', voiceId: line.voiceId };
    // The owner's plan there pays for it, and fal nothing.
    complete(job, [id], { costUsd: 0, wordTimings, extra });
    return [id];
  });
}

function complete(
  job: MediaJob,
  assetIds: string[],
  found: { costUsd: number; wordTimings: WordTiming[]; extra?: LooseRecord },
): void {
  const { costUsd, wordTimings, extra } = found;
  const metadata = { ...job.metadata, ...extra, ...(wordTimings.length > 0 && { wordTimings }) };
  updateJob(job.id, {
    status: 'completed',
    output_asset_ids_json: JSON.stringify(assetIds),
    cost_usd: costUsd,
    error: null,
    metadata_json: JSON.stringify(metadata),
    completed_at: new Date().toISOString(),
  });
}

/** A video that follows a speech is billed by its real length. */
function actualCost({ modelId, costUsd }: MediaJob, { duration }: LooseRecord): number {
  const model = getMediaModel(modelId);
  const isSpeechDriven =
    model?.kind === 'video' && (model.mode === 'audio-to-video' || model.mode === 'lipsync');
  if (!isSpeechDriven || typeof duration !== 'number' || duration <= 0) return costUsd;
  return Math.min(costUsd, rounded(model.pricePerSecond.audio * duration, 4));
}

/** Where fal's models can read a file of the library; uploaded once a day at most. */
export async function falUrlFor(assetId: string, falKey: string): Promise<string> {
  const asset = requireAsset(assetId);
  const { falUrl, falUploadedAt } = asset;
  const isKept = Date.now() - Date.parse(falUploadedAt ?? '') < FAL_URL_TTL_MS;
  // A made-up fal has another address after each start.
  if (falUrl && isKept && !addressFault(falUrl)) return falUrl;
  const url = await falClient(falKey).upload({
    data: await readFile(assetFilePath(asset)),
    contentType: asset.mimeType,
    fileName: asset.name ?? storedName(asset),
  });
  markUploadedToFal(assetId, url);
  return url;
}
