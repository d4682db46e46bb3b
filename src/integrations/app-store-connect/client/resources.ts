/** The resources of App Store Connect that the system reads and writes, one function a request. */

import { serviceAddress } from '#node/service-addresses.ts';
import {
  type AscDocument,
  type AscQuery,
  type AscReference,
  type AscResource,
  ascRawFetch,
} from './request.ts';
import type { AscCredentials } from './token.ts';

export type AscList = AscDocument<AscResource[]>;
export type AscSingle = AscDocument<AscResource>;

type Attributes = Record<string, unknown>;
type PageOptions = { limit?: number; cursor?: string | null };

const DEFAULT_PAGE = 50;
const MAX_PAGE = 200;
const MAX_APP_PAGES = 10;

const REVIEW_FIELDS: AscQuery = {
  'fields[customerReviews]': 'rating,title,body,reviewerNickname,createdDate,territory,response',
  'fields[customerReviewResponses]': 'responseBody,state,lastModifiedDate',
};

/** Ids come from callers and models too: each is one segment of the path, whatever it holds. */
const to = (collection: string, id: string, relation = '') =>
  `/${collection}/${encodeURIComponent(id)}${relation && `/${relation}`}`;

const list = (credentials: AscCredentials, path: string, query?: AscQuery) =>
  ascRawFetch<AscResource[]>(credentials, path, { query });

const get = (credentials: AscCredentials, path: string, query?: AscQuery) =>
  ascRawFetch<AscResource>(credentials, path, { query });

function create(
  credentials: AscCredentials,
  type: string,
  attributes: Attributes,
  relation: string,
  target: AscReference,
): Promise<AscSingle> {
  const data = { type, attributes, relationships: { [relation]: { data: target } } };
  return ascRawFetch(credentials, placeOf(type), { method: 'POST', body: { data } });
}

function update(
  credentials: AscCredentials,
  type: string,
  id: string,
  attributes: Attributes,
): Promise<AscSingle> {
  const body = { data: { type, id, attributes } };
  const path = `${placeOf(type)}/${encodeURIComponent(id)}`;
  return ascRawFetch(credentials, path, { method: 'PATCH', body });
}

/** Experiments alone are in version 2 of the interface. */
const placeOf = (type: string) => (type === EXPERIMENTS ? `/v2/${type}` : `/${type}`);
const EXPERIMENTS = 'appStoreVersionExperiments';

/** All resources of a list, each once: a service in trouble gives the same page again and again. */
export async function listEveryPage(
  load: (cursor: string | null) => Promise<AscList>,
  maxPages: number = Number.POSITIVE_INFINITY,
): Promise<AscResource[]> {
  const resources = new Map<string, AscResource>();
  let cursor: string | null = null;
  for (let page = 0; page < maxPages; page += 1) {
    const document = await load(cursor);
    const known = resources.size;
    for (const resource of document.data ?? []) resources.set(resource.id, resource);
    cursor = nextCursor(document);
    if (!cursor || resources.size === known) break;
  }
  return [...resources.values()];
}

/** Null on the last page. */
export function nextCursor({ links }: AscDocument): string | null {
  const next = URL.parse(links?.next ?? '', serviceAddress('app-store-connect'));
  return next?.searchParams.get('cursor') || null;
}

// Apps and versions

export function listApps(
  credentials: AscCredentials,
  { limit = DEFAULT_PAGE, cursor, bundleId }: PageOptions & { bundleId?: string } = {},
): Promise<AscList> {
  return list(credentials, '/apps', { limit, cursor, 'filter[bundleId]': bundleId });
}

export function getApp(credentials: AscCredentials, appId: string): Promise<AscSingle> {
  return get(credentials, to('apps', appId));
}

export function listAllAscApps(credentials: AscCredentials): Promise<AscResource[]> {
  return listEveryPage(
    (cursor) => listApps(credentials, { limit: MAX_PAGE, cursor }),
    MAX_APP_PAGES,
  );
}

export function listAppVersions(
  credentials: AscCredentials,
  appId: string,
  { limit = DEFAULT_PAGE, cursor, platform }: PageOptions & { platform?: string } = {},
): Promise<AscList> {
  return list(credentials, to('apps', appId, 'appStoreVersions'), {
    limit,
    cursor,
    'filter[platform]': platform,
    'fields[appStoreVersions]':
      'versionString,platform,appStoreState,releaseType,earliestReleaseDate,createdDate',
  });
}

export function createAppVersion(
  credentials: AscCredentials,
  { appId, ...attributes }: { appId: string; versionString: string; platform: string },
): Promise<AscSingle> {
  const app = { type: 'apps', id: appId };
  return create(credentials, 'appStoreVersions', attributes, 'app', app);
}

// Texts of the store page

export function listAppInfos(credentials: AscCredentials, appId: string): Promise<AscList> {
  return list(credentials, to('apps', appId, 'appInfos'));
}

export function listAppInfoLocalizations(
  credentials: AscCredentials,
  appInfoId: string,
): Promise<AscList> {
  const path = to('appInfos', appInfoId, 'appInfoLocalizations');
  return list(credentials, path, { limit: MAX_PAGE });
}

export function updateAppInfoLocalization(
  credentials: AscCredentials,
  localizationId: string,
  attributes: Attributes,
): Promise<AscSingle> {
  return update(credentials, 'appInfoLocalizations', localizationId, attributes);
}

export function createAppInfoLocalization(
  credentials: AscCredentials,
  appInfoId: string,
  attributes: Attributes,
): Promise<AscSingle> {
  const appInfo = { type: 'appInfos', id: appInfoId };
  return create(credentials, 'appInfoLocalizations', attributes, 'appInfo', appInfo);
}

export function listAppStoreVersionLocalizations(
  credentials: AscCredentials,
  versionId: string,
): Promise<AscList> {
  const path = to('appStoreVersions', versionId, 'appStoreVersionLocalizations');
  return list(credentials, path, { limit: MAX_PAGE });
}

export function updateAppStoreVersionLocalization(
  credentials: AscCredentials,
  localizationId: string,
  attributes: Attributes,
): Promise<AscSingle> {
  return update(credentials, 'appStoreVersionLocalizations', localizationId, attributes);
}

export function createAppStoreVersionLocalization(
  credentials: AscCredentials,
  versionId: string,
  attributes: Attributes,
): Promise<AscSingle> {
  const version = { type: 'appStoreVersions', id: versionId };
  return create(
    credentials,
    'appStoreVersionLocalizations',
    attributes,
    'appStoreVersion',
    version,
  );
}

// Customer reviews

export function listCustomerReviews(
  credentials: AscCredentials,
  appId: string,
  {
    limit = DEFAULT_PAGE,
    cursor,
    sort = '-createdDate',
    withResponse = false,
  }: PageOptions & { sort?: string; withResponse?: boolean } = {},
): Promise<AscList> {
  return list(credentials, to('apps', appId, 'customerReviews'), {
    limit,
    cursor,
    sort,
    include: withResponse ? 'response' : null,
    ...REVIEW_FIELDS,
  });
}

export function getCustomerReview(
  credentials: AscCredentials,
  reviewId: string,
): Promise<AscSingle> {
  const query = { include: 'response', ...REVIEW_FIELDS };
  return get(credentials, to('customerReviews', reviewId), query);
}

/** Another response takes the place of the first. */
export function createOrUpdateReviewResponse(
  credentials: AscCredentials,
  reviewId: string,
  responseBody: string,
): Promise<AscSingle> {
  const review = { type: 'customerReviews', id: reviewId };
  return create(credentials, 'customerReviewResponses', { responseBody }, 'review', review);
}

export function deleteReviewResponse(
  credentials: AscCredentials,
  responseId: string,
): Promise<AscDocument> {
  return ascRawFetch(credentials, to('customerReviewResponses', responseId), { method: 'DELETE' });
}

// Analytics reports: a request yields reports, a report has an instance a day, an instance has
// segments, and each segment names the address of its file.

export function listAppAnalyticsReportRequests(
  credentials: AscCredentials,
  appId: string,
  { limit = DEFAULT_PAGE, accessType }: { limit?: number; accessType?: string } = {},
): Promise<AscList> {
  return list(credentials, to('apps', appId, 'analyticsReportRequests'), {
    limit,
    'filter[accessType]': accessType,
    'fields[analyticsReportRequests]': 'accessType,stoppedDueToInactivity,reports',
  });
}

/** Answers 409 when the app already has a request of this kind. */
export function createAnalyticsReportRequest(
  credentials: AscCredentials,
  appId: string,
  accessType: string,
): Promise<AscSingle> {
  const app = { type: 'apps', id: appId };
  return create(credentials, 'analyticsReportRequests', { accessType }, 'app', app);
}

export function listReportsForRequest(
  credentials: AscCredentials,
  requestId: string,
  { category, limit = DEFAULT_PAGE }: { category?: string; limit?: number } = {},
): Promise<AscList> {
  const path = to('analyticsReportRequests', requestId, 'reports');
  return list(credentials, path, { limit, 'filter[category]': category });
}

export function listAnalyticsReportInstances(
  credentials: AscCredentials,
  reportId: string,
  limit: number = DEFAULT_PAGE,
  cursor: string | null = null,
  { granularity, processingDate }: { granularity?: string; processingDate?: string } = {},
): Promise<AscList> {
  return list(credentials, to('analyticsReports', reportId, 'instances'), {
    limit,
    cursor,
    'filter[granularity]': granularity,
    'filter[processingDate]': processingDate,
    'fields[analyticsReportInstances]': 'granularity,processingDate,segments',
  });
}

export function listAnalyticsReportSegments(
  credentials: AscCredentials,
  instanceId: string,
  limit: number = DEFAULT_PAGE,
  cursor: string | null = null,
): Promise<AscList> {
  return list(credentials, to('analyticsReportInstances', instanceId, 'segments'), {
    limit,
    cursor,
  });
}

// What an app sells

export function listIaps(credentials: AscCredentials, appId: string): Promise<AscList> {
  return list(credentials, to('apps', appId, 'inAppPurchasesV2'), {
    limit: MAX_PAGE,
    'fields[inAppPurchases]': 'name,productId,inAppPurchaseType,state',
  });
}

export function listSubscriptionGroups(
  credentials: AscCredentials,
  appId: string,
): Promise<AscList> {
  return list(credentials, to('apps', appId, 'subscriptionGroups'), { limit: MAX_PAGE });
}

export function listSubscriptions(credentials: AscCredentials, groupId: string): Promise<AscList> {
  return list(credentials, to('subscriptionGroups', groupId, 'subscriptions'), {
    limit: MAX_PAGE,
    'fields[subscriptions]': 'name,productId,state,subscriptionPeriod',
  });
}

/** One for each territory, those that are over included. */
export async function listSubscriptionIntroductoryOffers(
  credentials: AscCredentials,
  subscriptionId: string,
): Promise<AscList> {
  const path = to('subscriptions', subscriptionId, 'introductoryOffers');
  const data = await listEveryPage((cursor) =>
    list(credentials, path, {
      limit: MAX_PAGE,
      cursor,
      'fields[subscriptionIntroductoryOffers]':
        'offerMode,duration,numberOfPeriods,startDate,endDate',
    }),
  );
  return { data };
}

/** Past and announced ones too; the amounts come along as `subscriptionPricePoints`. */
export function listSubscriptionPrices(
  credentials: AscCredentials,
  subscriptionId: string,
  territory: string,
): Promise<AscList> {
  return list(credentials, to('subscriptions', subscriptionId, 'prices'), {
    limit: DEFAULT_PAGE,
    'filter[territory]': territory,
    include: 'subscriptionPricePoint',
    'fields[subscriptionPrices]': 'startDate,subscriptionPricePoint',
    'fields[subscriptionPricePoints]': 'customerPrice',
  });
}

// Experiments with the product page: each has treatments, a treatment has localizations, and those have
// sets of screenshots.

export function listExperiments(credentials: AscCredentials, appId: string): Promise<AscList> {
  return list(credentials, to('apps', appId, 'appStoreVersionExperimentsV2'), { limit: MAX_PAGE });
}

export function createExperiment(
  credentials: AscCredentials,
  appId: string,
  attributes: { name: string; platform: string; trafficProportion: number },
): Promise<AscSingle> {
  return create(credentials, EXPERIMENTS, attributes, 'app', { type: 'apps', id: appId });
}

/** Answers 409 until App Review has approved it. */
export function startExperiment(
  credentials: AscCredentials,
  experimentId: string,
): Promise<AscSingle> {
  return update(credentials, EXPERIMENTS, experimentId, { started: true });
}

const TREATMENTS = 'appStoreVersionExperimentTreatments';
const TREATMENT_LOCALIZATIONS = 'appStoreVersionExperimentTreatmentLocalizations';

export function listTreatments(
  credentials: AscCredentials,
  experimentId: string,
): Promise<AscList> {
  return list(credentials, `/v2${to(EXPERIMENTS, experimentId, TREATMENTS)}`);
}

export function createTreatment(
  credentials: AscCredentials,
  experimentId: string,
  attributes: { name: string; appIconName?: string },
): Promise<AscSingle> {
  const experiment = { type: EXPERIMENTS, id: experimentId };
  const relation = 'appStoreVersionExperimentV2';
  return create(credentials, TREATMENTS, attributes, relation, experiment);
}

export function listTreatmentLocalizations(
  credentials: AscCredentials,
  treatmentId: string,
): Promise<AscList> {
  const path = to(TREATMENTS, treatmentId, TREATMENT_LOCALIZATIONS);
  return list(credentials, path, { limit: MAX_PAGE });
}

export function createTreatmentLocalization(
  credentials: AscCredentials,
  treatmentId: string,
  locale: string,
): Promise<AscSingle> {
  const treatment = { type: TREATMENTS, id: treatmentId };
  const relation = 'appStoreVersionExperimentTreatment';
  return create(credentials, TREATMENT_LOCALIZATIONS, { locale }, relation, treatment);
}

export function listScreenshotSets(
  credentials: AscCredentials,
  treatmentLocalizationId: string,
): Promise<AscList> {
  return list(
    credentials,
    to(TREATMENT_LOCALIZATIONS, treatmentLocalizationId, 'appScreenshotSets'),
  );
}

export function createScreenshotSet(
  credentials: AscCredentials,
  treatmentLocalizationId: string,
  screenshotDisplayType: string,
): Promise<AscSingle> {
  const localization = { type: TREATMENT_LOCALIZATIONS, id: treatmentLocalizationId };
  const relation = 'appStoreVersionExperimentTreatmentLocalization';
  return create(
    credentials,
    'appScreenshotSets',
    { screenshotDisplayType },
    relation,
    localization,
  );
}

export function listScreenshots(
  credentials: AscCredentials,
  screenshotSetId: string,
): Promise<AscList> {
  return list(credentials, to('appScreenshotSets', screenshotSetId, 'appScreenshots'));
}

/** Its `uploadOperations` say where the file's parts go. */
export function reserveScreenshot(
  credentials: AscCredentials,
  screenshotSetId: string,
  file: { fileName: string; fileSize: number },
): Promise<AscSingle> {
  const set = { type: 'appScreenshotSets', id: screenshotSetId };
  return create(credentials, 'appScreenshots', file, 'appScreenshotSet', set);
}

export function commitScreenshot(
  credentials: AscCredentials,
  screenshotId: string,
  sourceFileChecksum: string,
): Promise<AscSingle> {
  const attributes = { uploaded: true, sourceFileChecksum };
  return update(credentials, 'appScreenshots', screenshotId, attributes);
}

export async function deleteScreenshot(
  credentials: AscCredentials,
  screenshotId: string,
): Promise<void> {
  await ascRawFetch(credentials, to('appScreenshots', screenshotId), { method: 'DELETE' });
}

export function getScreenshot(
  credentials: AscCredentials,
  screenshotId: string,
): Promise<AscSingle> {
  return get(credentials, to('appScreenshots', screenshotId));
}
