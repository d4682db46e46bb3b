/**
 * Google's interfaces for a Play developer account, called with the owner's service account: store
 * listings, reviews and products, vitals, and the bucket with the monthly report files.
 */

import { setTimeout as wait } from 'node:timers/promises';
import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { inTurn } from '#common/in-turn.ts';
import { fieldsOf, trimmedText } from '#common/loose-values.ts';
import {
  type RequestFailure,
  type RequestQuery,
  requestBytes,
  requestJson,
} from '#node/request.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { type GooglePlayServiceAccount, getAccessToken } from './access-token.ts';
import {
  describeDisabledGoogleApi,
  type GoogleErrorBody,
  GooglePlayConnectError,
  googleErrorCode,
  googlePlayError,
} from './errors.ts';

const PUBLISHER_SCOPE = 'https://www.googleapis.com/auth/androidpublisher';
const REPORTING_SCOPE = 'https://www.googleapis.com/auth/playdeveloperreporting';
const STORAGE_SCOPE = 'https://www.googleapis.com/auth/devstorage.read_only';

const publisherBase = () => `${serviceAddress('google-play-publisher')}/androidpublisher/v3`;
const reportingBase = () => `${serviceAddress('google-play-reporting')}/v1beta1`;
const storageBase = () => `${serviceAddress('google-storage')}/storage/v1`;

type PageOptions = { pageSize?: number; pageToken?: string | null };
type JsonRecord = Record<string, unknown>;

type GoogleRequestOptions = {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  query?: RequestQuery;
  body?: unknown;
  scopes?: readonly string[];
  timeoutMs?: number;
  /** Changes nothing, although it isn't a GET. */
  isRead?: boolean;
};

const googlePlay = (baseUrl: string) => ({ name: 'Google Play', address: baseUrl });

export function googleFetch<Answer = JsonRecord>(
  credentials: GooglePlayServiceAccount,
  baseUrl: string,
  path: string,
  { scopes = [PUBLISHER_SCOPE], timeoutMs = 30_000, ...request }: GoogleRequestOptions = {},
): Promise<Answer> {
  return requestJson(googlePlay(baseUrl), path, {
    ...request,
    timeoutMs,
    headers: async () => ({ Authorization: `Bearer ${await getAccessToken(credentials, scopes)}` }),
    toError: errorsOf(API_ERRORS),
  });
}

const API_ERRORS = {
  name: 'Google Play API request',
  timeoutCode: 'GOOGLE_PLAY_TIMEOUT',
  failureCode: 'GOOGLE_PLAY_REQUEST_FAILED',
  refusal: { code: 'GOOGLE_PLAY_API_ERROR', message: 'Google Play API error' },
};

const DOWNLOAD_ERRORS = {
  name: 'Google report download',
  timeoutCode: 'GOOGLE_DOWNLOAD_TIMEOUT',
  failureCode: 'GOOGLE_DOWNLOAD_FAILED',
  refusal: { code: 'GOOGLE_DOWNLOAD_ERROR', message: 'Google API download failed' },
};

const errorsOf =
  ({ refusal, ...request }: typeof API_ERRORS) =>
  (failure: RequestFailure): GooglePlayConnectError => {
    const error: GoogleErrorBody = fieldsOf(failure.body?.error);
    const disabled = refusal === API_ERRORS.refusal ? describeDisabledGoogleApi(error) : null;
    return googlePlayError(failure, request, {
      code: disabled ? 'SERVICE_DISABLED' : googleErrorCode(error, refusal.code),
      message: disabled ?? trimmedText(error.message) ?? `${refusal.message} (${failure.status})`,
    });
  };

type GoogleFile = { body: Buffer; contentType: string; fileName?: string };

export async function googleDownload(
  credentials: GooglePlayServiceAccount,
  baseUrl: string,
  path: string,
  options: Pick<GoogleRequestOptions, 'query' | 'scopes' | 'timeoutMs'> = {},
): Promise<GoogleFile> {
  const { query, scopes = [STORAGE_SCOPE], timeoutMs = 60_000 } = options;
  const { bytes, headers } = await requestBytes(googlePlay(baseUrl), path, {
    ...(query && { query }),
    timeoutMs,
    headers: async () => ({
      Authorization: `Bearer ${await getAccessToken(credentials, scopes)}`,
      Accept: 'application/octet-stream,application/json',
    }),
    toError: errorsOf(DOWNLOAD_ERRORS),
  });
  const contentType = headers.get('content-type') || 'application/octet-stream';
  const disposition = headers.get('content-disposition') ?? '';
  const fileName = /filename="?([^";]+)/i.exec(disposition)?.[1]?.trim();
  return { body: bytes, contentType, ...(fileName && { fileName }) };
}

const segment = encodeURIComponent;
const appPath = (packageName: string) => `/applications/${segment(packageName)}`;

// Reviews

export type GooglePlayTimestamp = { seconds?: string | number; nanos?: number };

type GooglePlayReview = {
  reviewId?: string;
  authorName?: string;
  comments?: {
    userComment?: {
      text?: string;
      originalText?: string;
      lastModified?: GooglePlayTimestamp;
      starRating?: number;
      reviewerLanguage?: string;
      device?: string;
      appVersionCode?: number;
      appVersionName?: string;
    };
    developerComment?: { text?: string; lastModified?: GooglePlayTimestamp };
  }[];
};

export type GooglePlayReviewsPage = {
  reviews?: GooglePlayReview[];
  tokenPagination?: { nextPageToken?: string };
};

export function listReviews(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  options: { maxResults?: number; pageToken?: string | null; translationLanguage?: string } = {},
): Promise<GooglePlayReviewsPage> {
  return googleFetch(credentials, publisherBase(), `${appPath(packageName)}/reviews`, {
    query: {
      maxResults: options.maxResults ?? 50,
      token: options.pageToken,
      translationLanguage: options.translationLanguage,
    },
  });
}

export function getReview(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  reviewId: string,
  options: { translationLanguage?: string } = {},
): Promise<GooglePlayReview> {
  const path = `${appPath(packageName)}/reviews/${segment(reviewId)}`;
  return googleFetch(credentials, publisherBase(), path, {
    query: { translationLanguage: options.translationLanguage },
  });
}

export function replyToReview(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  reviewId: string,
  replyText: string,
): Promise<{ result?: { replyText?: string; lastEdited?: GooglePlayTimestamp } }> {
  const path = `${appPath(packageName)}/reviews/${segment(reviewId)}:reply`;
  return googleFetch(credentials, publisherBase(), path, { method: 'POST', body: { replyText } });
}

// Subscriptions and products

function listPage(
  credentials: GooglePlayServiceAccount,
  path: string,
  options: PageOptions,
): Promise<JsonRecord> {
  return googleFetch(credentials, publisherBase(), path, {
    query: { pageSize: options.pageSize ?? 100, pageToken: options.pageToken },
  });
}

export function listSubscriptions(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  options: PageOptions = {},
): Promise<JsonRecord> {
  return listPage(credentials, `${appPath(packageName)}/subscriptions`, options);
}

export function listOneTimeProducts(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  options: PageOptions = {},
): Promise<JsonRecord> {
  return listPage(credentials, `${appPath(packageName)}/oneTimeProducts`, options);
}

/** The base plan "-" stands for all base plans of the product. */
export function listSubscriptionOffers(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  productId: string,
  basePlanId = '-',
  options: PageOptions = {},
): Promise<JsonRecord> {
  const product = `${appPath(packageName)}/subscriptions/${segment(productId)}`;
  return listPage(credentials, `${product}/basePlans/${segment(basePlanId)}/offers`, options);
}

// Edits: Google changes a store entry only inside an edit, which is committed or thrown away whole

const editPath = (packageName: string, editId: string) =>
  `${appPath(packageName)}/edits/${segment(editId)}`;

export async function createEdit(
  credentials: GooglePlayServiceAccount,
  packageName: string,
): Promise<string> {
  const edit = await googleFetch<{ id?: string }>(
    credentials,
    publisherBase(),
    `${appPath(packageName)}/edits`,
    // A further one takes the place of the first.
    { method: 'POST', body: {}, isRead: true },
  );
  if (!edit.id) {
    throw new GooglePlayConnectError(
      500,
      'GOOGLE_PLAY_EDIT_ID_MISSING',
      'Google Play did not return an edit id',
    );
  }
  return edit.id;
}

async function discardEdit(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  editId: string,
): Promise<void> {
  try {
    await googleFetch(credentials, publisherBase(), editPath(packageName, editId), {
      method: 'DELETE',
    });
  } catch {
    // Google drops abandoned edits by itself after a while.
  }
}

/** An app has one open edit, and a new one ends the one before, whichever process began it. */
const turns = new Map<string, ReturnType<typeof inTurn>>();
const ENDED_EDIT = /edit has been deleted|already been successfully committed/i;
const EDIT_ATTEMPTS = 4;
const EDIT_PAUSE_MS = 500;

function inEdit<Result>(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  task: (editId: string) => Promise<Result>,
): Promise<Result> {
  const takeTurn = turns.getOrInsertComputed(packageName, () => inTurn());
  const attempt = async (number = 1): Promise<Result> => {
    const editId = await createEdit(credentials, packageName);
    try {
      return await task(editId);
    } catch (error) {
      const isEnded = ENDED_EDIT.test(errorMessage(error));
      if (!isEnded) await discardEdit(credentials, packageName, editId);
      if (!isEnded || number >= EDIT_ATTEMPTS) throw error;
    }
    // Two processes that went on at once would end each other's again.
    await wait(Math.random() * EDIT_PAUSE_MS * number);
    return attempt(number + 1);
  };
  return takeTurn(() => attempt());
}

export type EditOutcome<Result> = {
  result: Result;
  edit: JsonRecord;
  validatedOnly: boolean;
  /** Google has refused an update, and the owner must send the next changes for review in Play Console. */
  isHeldBack: boolean;
};

const MUST_BE_HELD_BACK = /set the query parameter changesNotSentForReview/i;

export function withMutableEdit<Result>(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  validateOnly: boolean,
  change: (editId: string) => Promise<Result>,
): Promise<EditOutcome<Result>> {
  return inEdit(credentials, packageName, async (editId) => {
    const finish = (verb: 'validate' | 'commit', query: RequestQuery = {}) =>
      googleFetch(credentials, publisherBase(), `${editPath(packageName, editId)}:${verb}`, {
        method: 'POST',
        query,
      });
    const result = await change(editId);
    const outcome = { result, validatedOnly: validateOnly, isHeldBack: false };
    if (validateOnly) {
      const edit = await finish('validate');
      await discardEdit(credentials, packageName, editId);
      return { ...outcome, edit };
    }
    try {
      return { ...outcome, edit: await finish('commit') };
    } catch (error) {
      if (!MUST_BE_HELD_BACK.test(errorMessage(error))) throw error;
      const edit = await finish('commit', { changesNotSentForReview: true });
      return { ...outcome, edit, isHeldBack: true };
    }
  });
}

export function withReadOnlyEdit<Result>(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  read: (editId: string) => Promise<Result>,
): Promise<Result> {
  return inEdit(credentials, packageName, async (editId) => {
    const result = await read(editId);
    await discardEdit(credentials, packageName, editId);
    return result;
  });
}

function readInEdit<Answer = JsonRecord>(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  path: string,
): Promise<Answer> {
  return withReadOnlyEdit(credentials, packageName, (editId) =>
    googleFetch<Answer>(credentials, publisherBase(), editPath(packageName, editId) + path),
  );
}

type Change = { validateOnly?: boolean };

function changeInEdit(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  path: string,
  { validateOnly = false, ...change }: Change & { method: 'PATCH' | 'PUT'; body: JsonRecord },
): Promise<EditOutcome<JsonRecord>> {
  return withMutableEdit(credentials, packageName, validateOnly, (editId) =>
    googleFetch(credentials, publisherBase(), editPath(packageName, editId) + path, {
      ...change,
      // Nothing shows before the commit.
      isRead: true,
    }),
  );
}

// Tracks and their releases

export function listTracks(
  credentials: GooglePlayServiceAccount,
  packageName: string,
): Promise<JsonRecord> {
  return readInEdit(credentials, packageName, '/tracks');
}

export function getTrack(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  track: string,
): Promise<JsonRecord> {
  return readInEdit(credentials, packageName, `/tracks/${segment(track)}`);
}

export function listTrackReleases(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  track: string,
  options: PageOptions = {},
): Promise<JsonRecord> {
  const path = `${appPath(packageName)}/tracks/${segment(track)}/releases`;
  return listPage(credentials, path, options);
}

export function patchTrack(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  track: string,
  body: JsonRecord,
  options: Change = {},
): Promise<EditOutcome<JsonRecord>> {
  const change = { ...options, method: 'PATCH', body: { track, ...body } } as const;
  return changeInEdit(credentials, packageName, `/tracks/${segment(track)}`, change);
}

// Store listings

export type GooglePlayListing = {
  language?: string;
  title?: string;
  shortDescription?: string;
  fullDescription?: string;
  video?: string;
};

export function listListings(
  credentials: GooglePlayServiceAccount,
  packageName: string,
): Promise<{ listings?: GooglePlayListing[] }> {
  return readInEdit(credentials, packageName, '/listings');
}

export function getListing(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  language: string,
): Promise<GooglePlayListing> {
  return readInEdit(credentials, packageName, `/listings/${segment(language)}`);
}

export function patchListing(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  language: string,
  body: GooglePlayListing,
  options: Change = {},
): Promise<EditOutcome<JsonRecord>> {
  const path = `/listings/${segment(language)}`;
  return changeInEdit(credentials, packageName, path, { ...options, method: 'PATCH', body });
}

/** For a language that the app doesn't have yet. */
export function putListing(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  language: string,
  body: GooglePlayListing,
): Promise<EditOutcome<JsonRecord>> {
  const path = `/listings/${segment(language)}`;
  return changeInEdit(credentials, packageName, path, { method: 'PUT', body });
}

export async function deleteListing(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  language: string,
  options: { validateOnly?: boolean } = {},
): Promise<void> {
  await withMutableEdit(credentials, packageName, options.validateOnly ?? false, (editId) => {
    const path = `${editPath(packageName, editId)}/listings/${segment(language)}`;
    return googleFetch(credentials, publisherBase(), path, { method: 'DELETE' });
  });
}

// Vitals

/** Each set under the name of its main metric. */
const VITALS_METRIC_SET_PATH = {
  crashRate: 'crashRateMetricSet',
  anrRate: 'anrRateMetricSet',
  errorReportCount: 'errorCountMetricSet',
  excessiveWakeupRate: 'excessiveWakeupRateMetricSet',
  slowRenderingRate20Fps: 'slowRenderingRateMetricSet',
  slowRenderingRate30Fps: 'slowRenderingRateMetricSet',
  slowStartRate: 'slowStartRateMetricSet',
  stuckBgWakelockRate: 'stuckBackgroundWakelockRateMetricSet',
} as const;

type VitalsMetricSet = keyof typeof VITALS_METRIC_SET_PATH;

const VITALS_ALIASES: Readonly<Record<string, VitalsMetricSet>> = {
  crash: 'crashRate',
  crashes: 'crashRate',
  crashrate: 'crashRate',
  crash_rate: 'crashRate',
  crashratemetricset: 'crashRate',
  anr: 'anrRate',
  anrs: 'anrRate',
  anrrate: 'anrRate',
  anr_rate: 'anrRate',
  anrratemetricset: 'anrRate',
  errors: 'errorReportCount',
  errorcount: 'errorReportCount',
  errorreportcount: 'errorReportCount',
  errorcountmetricset: 'errorReportCount',
  wakeups: 'excessiveWakeupRate',
  excessivewakeups: 'excessiveWakeupRate',
  excessivewakeuprate: 'excessiveWakeupRate',
  excessivewakeupratemetricset: 'excessiveWakeupRate',
  slowrendering: 'slowRenderingRate30Fps',
  slowrenderingrate: 'slowRenderingRate30Fps',
  slowrenderingratemetricset: 'slowRenderingRate30Fps',
  slowrenderingrate20fps: 'slowRenderingRate20Fps',
  slowrenderingrate30fps: 'slowRenderingRate30Fps',
  slowstart: 'slowStartRate',
  slowstartrate: 'slowStartRate',
  slowstartratemetricset: 'slowStartRate',
  wakelocks: 'stuckBgWakelockRate',
  stuckwakelocks: 'stuckBgWakelockRate',
  stuckbgwakelockrate: 'stuckBgWakelockRate',
  stuckbackgroundwakelockrate: 'stuckBgWakelockRate',
  stuckbackgroundwakelockratemetricset: 'stuckBgWakelockRate',
};

const isVitalsMetricSet = (name: string): name is VitalsMetricSet =>
  Object.hasOwn(VITALS_METRIC_SET_PATH, name);

export function normalizeVitalsMetricSet(raw: string): VitalsMetricSet {
  const key = raw.replace(/\s+/g, '').toLowerCase();
  const name = Object.hasOwn(VITALS_ALIASES, key) ? (VITALS_ALIASES[key] ?? raw) : raw;
  if (isVitalsMetricSet(name)) return name;
  throw new GooglePlayConnectError(
    400,
    'INVALID_METRIC_SET',
    `Unsupported vitals metric set: ${raw}`,
  );
}

const metricSetPath = (packageName: string, metricSet: VitalsMetricSet) =>
  `/apps/${segment(packageName)}/${VITALS_METRIC_SET_PATH[metricSet]}`;

export function queryVitalsMetricSet(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  metricSet: VitalsMetricSet,
  body: JsonRecord,
): Promise<JsonRecord> {
  const path = `${metricSetPath(packageName, metricSet)}:query`;
  return googleFetch(credentials, reportingBase(), path, {
    method: 'POST',
    isRead: true,
    body,
    scopes: [REPORTING_SCOPE],
    timeoutMs: 45_000,
  });
}

type GoogleDateTime = { year?: number; month?: number; day?: number };

type VitalsMetricSetDescription = {
  name?: string;
  freshnessInfo?: {
    freshnesses?: { aggregationPeriod?: string; latestEndTime?: GoogleDateTime }[];
  };
};

export function getVitalsMetricSet(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  metricSet: VitalsMetricSet,
): Promise<VitalsMetricSetDescription> {
  return googleFetch(credentials, reportingBase(), metricSetPath(packageName, metricSet), {
    scopes: [REPORTING_SCOPE],
  });
}

/**
 * The latest day that a daily vitals query may end on, at most `requestedTo`: Google refuses windows
 * that reach beyond its published data.
 */
export async function resolveVitalsDailyEndDate(
  credentials: GooglePlayServiceAccount,
  packageName: string,
  metricSet: VitalsMetricSet,
  requestedTo: string,
): Promise<string> {
  const earlier = (day: string | null) => (day && day < requestedTo ? day : requestedTo);
  try {
    const set = await getVitalsMetricSet(credentials, packageName, metricSet);
    const daily = set.freshnessInfo?.freshnesses?.find(
      (freshness) => freshness.aggregationPeriod === 'DAILY',
    );
    return earlier(dayOf(daily?.latestEndTime));
  } catch {
    // Without the description, yesterday is the safe guess; the query itself reports what is wrong.
    return earlier(isoDaysAgo(1));
  }
}

function dayOf(time: GoogleDateTime | undefined): string | null {
  if (!time?.year || !time.month || !time.day) return null;
  return [time.year, time.month, time.day].map((part) => String(part).padStart(2, '0')).join('-');
}

export type AccessibleApp = { name?: string; displayName?: string; packageName?: string };

export function searchAccessibleApps(
  credentials: GooglePlayServiceAccount,
  options: PageOptions = {},
): Promise<{ apps?: AccessibleApp[]; nextPageToken?: string }> {
  return googleFetch(credentials, reportingBase(), '/apps:search', {
    query: { pageSize: options.pageSize, pageToken: options.pageToken },
    scopes: [REPORTING_SCOPE],
  });
}

/** However many the account has. */
export async function listAccessibleApps(
  credentials: GooglePlayServiceAccount,
): Promise<AccessibleApp[]> {
  const found: AccessibleApp[] = [];
  let pageToken: string | undefined;
  do {
    const page = await searchAccessibleApps(credentials, { pageSize: 1000, pageToken });
    const { apps = [] } = page;
    found.push(...apps);
    // A service in trouble gives the same page again and again.
    pageToken =
      apps.length > 0 && page.nextPageToken !== pageToken ? page.nextPageToken : undefined;
  } while (pageToken);
  return found;
}

// The bucket with the report files

type ReportObjectsPage = {
  items?: { name?: string; generation?: string }[];
  nextPageToken?: string;
};

export function listReportObjects(
  credentials: GooglePlayServiceAccount,
  bucket: string,
  options: { prefix?: string; pageToken?: string | null; maxResults?: number } = {},
): Promise<ReportObjectsPage> {
  return googleFetch(credentials, storageBase(), `/b/${segment(bucket)}/o`, {
    query: {
      prefix: options.prefix,
      pageToken: options.pageToken,
      maxResults: options.maxResults ?? 100,
    },
    scopes: [STORAGE_SCOPE],
  });
}

export function downloadReportObject(
  credentials: GooglePlayServiceAccount,
  bucket: string,
  objectName: string,
): Promise<GoogleFile> {
  const path = `/b/${segment(bucket)}/o/${segment(objectName)}`;
  return googleDownload(credentials, storageBase(), path, { query: { alt: 'media' } });
}
