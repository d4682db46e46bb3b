/** Experiments with variants of an app's product page. */

import { createHash } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { requestBytes } from '#node/request.ts';
import { safePublicFetch, UnsafeFetchError } from '#server/safe-public-fetch.ts';
import { AppStoreConnectError } from './client/error.ts';
import type { AscResource } from './client/request.ts';
import {
  type AscList,
  type AscSingle,
  commitScreenshot,
  createExperiment,
  createScreenshotSet,
  createTreatment,
  createTreatmentLocalization,
  deleteScreenshot,
  getScreenshot,
  listExperiments,
  listScreenshotSets,
  listScreenshots,
  listTreatmentLocalizations,
  listTreatments,
  reserveScreenshot,
} from './client/resources.ts';
import type { AscCredentials } from './client/token.ts';

export { startExperiment as startPpoExperiment } from './client/resources.ts';

type PpoScreenshotSpec = {
  locale: string;
  displayType: string;
  /** https, in the order of the page. */
  imageUrls: readonly string[];
};
type PpoTreatmentSpec = {
  name: string;
  appIconName?: string | undefined;
  screenshots?: readonly PpoScreenshotSpec[] | undefined;
};
export type PpoExperimentSpec = {
  name: string;
  trafficProportion: number;
  treatments: readonly PpoTreatmentSpec[];
};
export type PpoExperimentHandle = { experimentId: string; treatmentIds: string[]; name: string };

const MAX_VARIANT_IMAGE_BYTES = 20 * 1024 * 1024;
const FETCH_TIMEOUT_MS = 30_000;
const UPLOAD_TIMEOUT_MS = 60_000;
const STATE_READS = 12;
const STATE_PAUSE_MS = 1500;

type Images = ReadonlyMap<string, Buffer<ArrayBuffer>>;

/**
 * One request after the other. What fails on the way leaves the experiment in the account as a draft, and
 * another try goes on with it.
 */
export async function createPpoExperiment(
  credentials: AscCredentials,
  appId: string,
  { name, trafficProportion, treatments }: PpoExperimentSpec,
): Promise<PpoExperimentHandle> {
  // Before anything is made: an address may be wrong.
  const images = await fetchImages(treatments);
  const attributes = { name, platform: 'IOS', trafficProportion };
  const experimentId = await findOrCreate({
    known: listExperiments(credentials, appId),
    isSame: (draft) => draft.name === name && draft.state === 'PREPARE_FOR_SUBMISSION',
    create: () => createExperiment(credentials, appId, attributes),
    code: 'PPO_CREATE_FAILED',
    what: 'an experiment id',
  });
  const treatmentIds: string[] = [];
  try {
    for (const treatment of treatments) {
      treatmentIds.push(await addTreatment(credentials, experimentId, treatment, images));
    }
  } catch (error) {
    if (!(error instanceof AppStoreConnectError)) throw error;
    const note = `(experiment ${experimentId} was created in App Store Connect and left as a draft)`;
    const { status, code, message } = error;
    throw new AppStoreConnectError(status ?? 500, code, `${message} ${note}`, error);
  }
  return { experimentId, treatmentIds, name };
}

async function addTreatment(
  credentials: AscCredentials,
  experimentId: string,
  { name, appIconName, screenshots = [] }: PpoTreatmentSpec,
  images: Images,
): Promise<string> {
  const attributes = { name, ...(appIconName && { appIconName }) };
  const treatmentId = await findOrCreate({
    known: listTreatments(credentials, experimentId),
    isSame: (treatment) => treatment.name === name,
    create: () => createTreatment(credentials, experimentId, attributes),
    code: 'PPO_TREATMENT_FAILED',
    what: 'a treatment id',
  });
  for (const { locale, displayType, imageUrls } of screenshots) {
    const localizationId = await findOrCreate({
      known: listTreatmentLocalizations(credentials, treatmentId),
      isSame: (localization) => localization.locale === locale,
      create: () => createTreatmentLocalization(credentials, treatmentId, locale),
      code: 'PPO_TREATMENT_LOC_FAILED',
      what: 'a treatment localization id',
    });
    const setId = await findOrCreate({
      known: listScreenshotSets(credentials, localizationId),
      isSame: (set) => set.screenshotDisplayType === displayType,
      create: () => createScreenshotSet(credentials, localizationId, displayType),
      code: 'PPO_SET_FAILED',
      what: 'a screenshot set id',
    });
    const { data: uploaded = [] } = await listScreenshots(credentials, setId);
    for (const [place, url] of imageUrls.entries()) {
      const fileName = `treatment-${treatmentId}-${place + 1}.png`;
      const earlier = uploaded.find(({ attributes: file }) => file?.fileName === fileName);
      if (earlier && deliveryStateOf(earlier) === 'COMPLETE') continue;
      if (earlier) await deleteScreenshot(credentials, earlier.id);
      const image = images.get(url);
      if (image) await uploadScreenshot(credentials, setId, fileName, image);
    }
  }
  return treatmentId;
}

type Wanted = {
  known: Promise<AscList>;
  isSame: (attributes: Record<string, unknown>) => boolean;
  create: () => Promise<AscSingle>;
  /** Of the error when Apple names nothing. */
  code: string;
  what: string;
};

async function findOrCreate({ known, isSame, create, code, what }: Wanted): Promise<string> {
  const { data: all = [] } = await known;
  const id = all.find(({ attributes = {} }) => isSame(attributes))?.id ?? (await create()).data?.id;
  if (id) return id;
  throw new AppStoreConnectError(502, code, `Apple did not return ${what}`);
}

async function fetchImages(treatments: readonly PpoTreatmentSpec[]): Promise<Images> {
  const urls = treatments.flatMap(({ screenshots = [] }) =>
    screenshots.flatMap(({ imageUrls }) => imageUrls),
  );
  const images = new Map<string, Buffer<ArrayBuffer>>();
  for (const url of new Set(urls)) images.set(url, await fetchImage(url));
  return images;
}

/** The address came from a model. */
async function fetchImage(url: string): Promise<Buffer<ArrayBuffer>> {
  const fail = (status: number, code: string, message: string) =>
    new AppStoreConnectError(status, code, message, { kind: 'rejected' });
  const signal = AbortSignal.timeout(FETCH_TIMEOUT_MS);
  const options = { requireHttps: true };
  const response = await safePublicFetch(url, { signal }, options).catch((error) => {
    const reason = error instanceof UnsafeFetchError ? error.message : 'network error';
    throw fail(400, 'PPO_IMAGE_FETCH_FAILED', `Could not fetch variant image ${url}: ${reason}`);
  });
  if (!response.ok) {
    const message = `Could not fetch variant image (${response.status})`;
    throw fail(502, 'PPO_IMAGE_FETCH_FAILED', message);
  }
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    size += chunk.length;
    if (size > MAX_VARIANT_IMAGE_BYTES) {
      throw fail(400, 'PPO_IMAGE_TOO_LARGE', 'Variant image exceeds 20 MB');
    }
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

type UploadOperation = {
  method: string;
  url: string;
  offset: number;
  length: number;
  requestHeaders?: { name: string; value: string }[];
};

async function uploadScreenshot(
  credentials: AscCredentials,
  setId: string,
  fileName: string,
  image: Buffer<ArrayBuffer>,
): Promise<void> {
  const file = { fileName, fileSize: image.length };
  const { data: screenshot } = await reserveScreenshot(credentials, setId, file);
  const operations = asArray(screenshot?.attributes?.uploadOperations) as UploadOperation[];
  if (!screenshot?.id || operations.length === 0) {
    const message = 'Apple did not return screenshot upload operations';
    throw new AppStoreConnectError(502, 'ASC_UPLOAD_RESERVATION_INVALID', message);
  }
  for (const operation of operations) await sendPart(operation, image);
  const checksum = createHash('md5').update(image).digest('hex');
  await commitScreenshot(credentials, screenshot.id, checksum);
  await processed(credentials, screenshot.id);
}

/** The address is signed, and its storage refuses whatever Apple didn't ask for. */
async function sendPart(
  { method, url, offset, length, requestHeaders = [] }: UploadOperation,
  image: Buffer<ArrayBuffer>,
): Promise<void> {
  await requestBytes({ name: 'App Store Connect', address: url }, '', {
    method,
    headers: Object.fromEntries(requestHeaders.map(({ name, value }) => [name, value])),
    body: image.subarray(offset, offset + length),
    timeoutMs: UPLOAD_TIMEOUT_MS,
    // The same part again takes its own place.
    isRead: true,
    toError: (failure) => {
      const reason = failure.status ?? failure.message;
      const message = `Apple screenshot asset upload failed (${reason})`;
      return new AppStoreConnectError(502, 'ASC_ASSET_UPLOAD_FAILED', message, failure);
    },
  });
}

const deliveryStateOf = ({ attributes }: AscResource): unknown =>
  fieldsOf(attributes?.assetDeliveryState).state;

/** Goes on after a while also when Apple isn't done. */
async function processed(credentials: AscCredentials, screenshotId: string): Promise<void> {
  for (let read = 0; read < STATE_READS; read += 1) {
    const { data } = await getScreenshot(credentials, screenshotId);
    const state = data && deliveryStateOf(data);
    if (state === 'COMPLETE') return;
    if (state === 'FAILED') {
      const message = 'Apple failed to process the uploaded screenshot';
      throw new AppStoreConnectError(422, 'ASC_SCREENSHOT_PROCESSING_FAILED', message);
    }
    await wait(STATE_PAUSE_MS);
  }
}
