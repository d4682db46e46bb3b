/** The TikTok API for Business: an advertiser's campaigns, ad groups and ads, and what they cost. */

import {
  asArray,
  fieldsOf,
  type LooseRecord,
  parseNumber,
  trimmedText,
} from '#common/loose-values.ts';
import {
  ServiceError,
  type ServiceErrorDetails,
  type ServiceFailureKind,
} from '#common/service-error.ts';
import { type RequestFailure, requestJson } from '#node/request.ts';
import { serviceAddress } from '#node/service-addresses.ts';
import { config } from '#server/config/config.ts';

/** A connection is one, too. */
export type TikTokAdsToken = { accessToken: string };

/** Every failure of a call to TikTok. Its message is for the user. */
export class TikTokMarketingError extends ServiceError {
  constructor(status: number, code: string, message: string, details?: ServiceErrorDetails) {
    super('TikTok', status, code, message, details);
  }
}

const missingField = (message: string) =>
  new TikTokMarketingError(400, 'TIKTOK_MISSING_FIELD', message);

type Body = LooseRecord;

const TIMEOUT_MS = 30_000;

/** Answers the `data` of TikTok's envelope. */
export async function tiktokFetch(
  accessToken: string | null,
  path: string,
  { query = {}, body, form }: { query?: LooseRecord; body?: Body; form?: FormData } = {},
): Promise<LooseRecord> {
  const sent = body ?? form;
  const { apiVersion } = config.tiktokMarketing;
  const answer = await requestJson('tiktok-business', `/open_api/${apiVersion}${path}`, {
    ...(sent && { method: 'POST', body: sent }),
    query: Object.fromEntries(
      Object.entries(query).map(([name, value]) => [
        name,
        typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? ''),
      ]),
    ),
    headers: accessToken ? { 'Access-Token': accessToken } : {},
    timeoutMs: TIMEOUT_MS,
    kindOf: ({ code }) => (parseNumber(code) === 0 ? null : (KINDS[Number(code)] ?? 'rejected')),
    toError,
  });
  return fieldsOf(answer.data);
}

/** Nearly everything comes with the status 200. */
const KINDS: Readonly<Record<number, ServiceFailureKind>> = {
  40001: 'forbidden',
  40100: 'rate_limit',
  40102: 'auth',
  40104: 'auth',
  40105: 'auth',
  50000: 'unavailable',
  50002: 'unavailable',
};

function toError(failure: RequestFailure): TikTokMarketingError {
  const { kind, status, body, message: silence, isOutcomeUnknown } = failure;
  if (kind === 'timeout') {
    const message = isOutcomeUnknown ? silence : 'TikTok Marketing API request timed out.';
    return new TikTokMarketingError(504, 'TIKTOK_MARKETING_TIMEOUT', message, failure);
  }
  if (!body) {
    return new TikTokMarketingError(500, 'TIKTOK_MARKETING_REQUEST_FAILED', silence, failure);
  }
  const code = parseNumber(body.code);
  return new TikTokMarketingError(
    status !== null && status >= 400 ? status : 400,
    code === null ? 'TIKTOK_MARKETING_API_ERROR' : `TIKTOK_${code}`,
    trimmedText(body.message) ?? `TikTok Marketing API error (code ${body.code})`,
    failure,
  );
}

// Authorization, which needs the service's own app at TikTok

export type TikTokTokenGrant = {
  accessToken: string;
  refreshToken: string | null;
  scope: string | null;
  advertiserIds: string[];
  coreUserId: string | null;
  expiresAt: string | null;
  refreshExpiresAt: string | null;
};

export function buildTikTokAuthorizeUrl(asked: { state: string; redirectUri: string }): string {
  const address = new URL(`${serviceAddress('tiktok-business')}/portal/auth`);
  address.search = new URLSearchParams({
    app_id: config.tiktokMarketing.appId,
    state: asked.state,
    redirect_uri: asked.redirectUri,
  }).toString();
  return address.href;
}

const ownApp = () => {
  const { appId, appSecret } = config.tiktokMarketing;
  return { app_id: appId, secret: appSecret };
};

export async function exchangeTikTokAuthCode(code: string): Promise<TikTokTokenGrant> {
  const body = { ...ownApp(), auth_code: code, grant_type: 'authorization_code' };
  return grantOf(await tiktokFetch(null, '/oauth2/access_token/', { body }), 'OAuth');
}

/** The refresh token stays the same where TikTok gives no new one. */
export async function refreshTikTokAccessToken(refreshToken: string): Promise<TikTokTokenGrant> {
  const body = { ...ownApp(), refresh_token: refreshToken, grant_type: 'refresh_token' };
  const grant = grantOf(await tiktokFetch(null, '/oauth2/refresh_token/', { body }), 'refresh');
  return { ...grant, refreshToken: grant.refreshToken ?? refreshToken };
}

function grantOf(data: LooseRecord, what: string): TikTokTokenGrant {
  const accessToken = trimmedText(data.access_token);
  if (!accessToken) {
    const message = `TikTok ${what} response missing access_token.`;
    throw new TikTokMarketingError(502, 'TIKTOK_TOKEN_MISSING', message);
  }
  return {
    accessToken,
    refreshToken: trimmedText(data.refresh_token),
    scope: stringifyTikTokScope(data.scope),
    advertiserIds: asArray(data.advertiser_ids).map(String),
    coreUserId: idText(data.core_user_id),
    expiresAt: timeIn(data.expires_in),
    refreshExpiresAt: timeIn(data.refresh_expires_in),
  };
}

const idText = (id: unknown) => (id === undefined || id === null ? null : String(id));

/** TikTok lists permissions by their numbers. */
export function stringifyTikTokScope(scope: unknown): string | null {
  const names = asArray(scope).filter((one) => ['string', 'number'].includes(typeof one));
  return names.join(',') || trimmedText(scope);
}

function timeIn(seconds: unknown): string | null {
  const length = Math.trunc(parseNumber(seconds) ?? 0);
  return length > 0 ? new Date(Date.now() + length * 1000).toISOString() : null;
}

// Advertisers

export async function getTikTokAuthorizedAdvertisers({
  accessToken,
}: TikTokAdsToken): Promise<LooseRecord[]> {
  const query = { access_token: accessToken, ...ownApp() };
  return listIn(await tiktokFetch(null, '/oauth2/advertiser/get/', { query }));
}

const ADVERTISER_FIELDS = [
  ...['advertiser_id', 'name', 'currency', 'timezone', 'status', 'company', 'role'],
];

export async function getTikTokAdvertiserInfo(
  { accessToken }: TikTokAdsToken,
  advertiserIds: readonly string[],
): Promise<LooseRecord[]> {
  if (advertiserIds.length === 0) return [];
  const query = { advertiser_ids: advertiserIds, fields: ADVERTISER_FIELDS };
  return listIn(await tiktokFetch(accessToken, '/advertiser/info/', { query }));
}

/** An answer without its list isn't an empty one. */
function listIn({ list }: LooseRecord): LooseRecord[] {
  if (Array.isArray(list)) return list.map(fieldsOf);
  throw new TikTokMarketingError(
    502,
    'TIKTOK_INCOMPLETE_ANSWER',
    'TikTok answered without what was asked for. Try again later.',
    { kind: 'unreadable' },
  );
}

// Lists

type TikTokPageOptions = { page?: number | undefined; pageSize?: number | undefined };

type ListOptions = TikTokPageOptions & { filtering?: LooseRecord; fields?: readonly string[] };

const PAGE_SIZE = 100;
const MAX_PAGE_SIZE = 1000;
const MAX_IDENTITIES = 100;

/** What isn't positive counts as left out. */
function pageQuery({ page = 0, pageSize = 0 }: TikTokPageOptions, most = MAX_PAGE_SIZE) {
  return {
    page: page >= 1 ? Math.trunc(page) : 1,
    page_size: pageSize >= 1 ? Math.min(Math.trunc(pageSize), most) : PAGE_SIZE,
  };
}

/** Every entry of a list or report, page after page. */
export async function readAllTikTokPages(
  read: (page: TikTokPageOptions) => Promise<LooseRecord>,
): Promise<LooseRecord[]> {
  const items: LooseRecord[] = [];
  for (let page = 1; ; page += 1) {
    const answer = await read({ page, pageSize: MAX_PAGE_SIZE });
    items.push(...listIn(answer));
    if (page >= (parseNumber(fieldsOf(answer.page_info).total_page) ?? 0)) return items;
  }
}

const listed = (
  { accessToken }: TikTokAdsToken,
  path: string,
  advertiserId: string,
  { filtering, fields, ...page }: ListOptions,
) =>
  tiktokFetch(accessToken, path, {
    query: { advertiser_id: advertiserId, filtering, fields, ...pageQuery(page) },
  });

export const listTikTokCampaigns = (
  token: TikTokAdsToken,
  advertiserId: string,
  options: ListOptions = {},
): Promise<LooseRecord> => listed(token, '/campaign/get/', advertiserId, options);

export function listTikTokAdGroups(
  token: TikTokAdsToken,
  advertiserId: string,
  { campaignId, ...options }: ListOptions & { campaignId?: string } = {},
): Promise<LooseRecord> {
  const within = campaignId && { filtering: { campaign_ids: [campaignId] } };
  return listed(token, '/adgroup/get/', advertiserId, { ...within, ...options });
}

export function listTikTokAds(
  token: TikTokAdsToken,
  advertiserId: string,
  options: ListOptions & { campaignId?: string; adgroupId?: string } = {},
): Promise<LooseRecord> {
  const { campaignId, adgroupId, ...others } = options;
  const ofCampaign = campaignId && { filtering: { campaign_ids: [campaignId] } };
  const within = adgroupId ? { filtering: { adgroup_ids: [adgroupId] } } : ofCampaign;
  return listed(token, '/ad/get/', advertiserId, { ...within, ...others });
}

export function listTikTokIdentities(
  { accessToken }: TikTokAdsToken,
  advertiserId: string,
  options: TikTokPageOptions & { identityType?: string; identityAuthorizedBcId?: string } = {},
): Promise<LooseRecord> {
  const { identityType, identityAuthorizedBcId, ...page } = options;
  const query = {
    advertiser_id: advertiserId,
    identity_type: identityType,
    identity_authorized_bc_id: identityAuthorizedBcId,
    ...pageQuery(page, MAX_IDENTITIES),
  };
  return tiktokFetch(accessToken, '/identity/get/', { query });
}

// Reports

export type TikTokDataLevel =
  'AUCTION_ADVERTISER' | 'AUCTION_CAMPAIGN' | 'AUCTION_ADGROUP' | 'AUCTION_AD';

export const DIMENSION_BY_LEVEL: Readonly<Record<TikTokDataLevel, string>> = {
  AUCTION_ADVERTISER: 'advertiser_id',
  AUCTION_CAMPAIGN: 'campaign_id',
  AUCTION_ADGROUP: 'adgroup_id',
  AUCTION_AD: 'ad_id',
};

export const DEFAULT_REPORT_METRICS: readonly string[] = [
  ...['spend', 'impressions', 'clicks', 'ctr', 'cpc', 'cpm'],
  ...['conversion', 'cost_per_conversion', 'conversion_rate'],
  ...['real_time_conversion', 'real_time_cost_per_conversion'],
];

type TikTokReportOptions = TikTokPageOptions & {
  reportType?: string;
  dataLevel?: TikTokDataLevel;
  /** Deleted campaigns and ads are left out unless it asks for them. */
  filtering?: readonly LooseRecord[] | undefined;
  /** With `stat_time_day` among them a report covers 30 days at most, else 365. */
  dimensions?: readonly string[];
  metrics?: readonly string[] | undefined;
  startDate: string;
  endDate: string;
};

export function getTikTokIntegratedReport(
  { accessToken }: TikTokAdsToken,
  advertiserId: string,
  options: TikTokReportOptions,
): Promise<LooseRecord> {
  const { reportType = 'BASIC', dataLevel = 'AUCTION_CAMPAIGN', startDate, endDate } = options;
  const { dimensions = [], metrics = [] } = options;
  const query = {
    advertiser_id: advertiserId,
    report_type: reportType,
    data_level: dataLevel,
    dimensions:
      dimensions.length > 0 ? dimensions : [DIMENSION_BY_LEVEL[dataLevel], 'stat_time_day'],
    metrics: metrics.length > 0 ? metrics : DEFAULT_REPORT_METRICS,
    start_date: startDate,
    end_date: endDate,
    filtering: options.filtering,
    ...pageQuery(options),
  };
  return tiktokFetch(accessToken, '/report/integrated/get/', { query });
}

// Changes

/** What the caller's record names wins over the ids given beside it. */
function change(
  path: string,
  required: readonly string[],
  { accessToken }: TikTokAdsToken,
  given: Body,
  ids: Record<string, string | undefined>,
): Promise<LooseRecord> {
  const body: Body = { ...ids, ...given };
  const missing = required.find((member) => !String(body[member] ?? '').trim());
  if (missing) throw missingField(`${missing} is required.`);
  return tiktokFetch(accessToken, path, { body });
}

export const createTikTokCampaign = async (
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
): Promise<LooseRecord> =>
  change('/campaign/create/', ['advertiser_id', 'campaign_name', 'objective_type'], token, body, {
    advertiser_id: advertiserId,
  });

export const updateTikTokCampaign = async (
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
  campaignId?: string,
): Promise<LooseRecord> =>
  change('/campaign/update/', ['advertiser_id', 'campaign_id'], token, body, {
    advertiser_id: advertiserId,
    campaign_id: campaignId,
  });

const AD_GROUP_FIELDS = [
  ...['advertiser_id', 'campaign_id', 'adgroup_name', 'billing_event', 'budget_mode', 'budget'],
  ...['optimization_goal', 'pacing', 'schedule_start_time', 'schedule_type'],
];

export const createTikTokAdGroup = async (
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
): Promise<LooseRecord> =>
  change('/adgroup/create/', AD_GROUP_FIELDS, token, body, { advertiser_id: advertiserId });

export const updateTikTokAdGroup = async (
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
  adGroupId?: string,
): Promise<LooseRecord> =>
  change('/adgroup/update/', ['advertiser_id', 'adgroup_id'], token, body, {
    advertiser_id: advertiserId,
    adgroup_id: adGroupId,
  });

export async function createTikTokAd(
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
): Promise<LooseRecord> {
  const ids = { advertiser_id: advertiserId };
  if (asArray(body.creatives).length === 0) {
    throw missingField('creatives must be a non-empty array.');
  }
  return change('/ad/create/', ['advertiser_id', 'adgroup_id'], token, body, ids);
}

export const updateTikTokAd = async (
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
): Promise<LooseRecord> =>
  change('/ad/update/', ['advertiser_id'], token, body, { advertiser_id: advertiserId });

/** Ads that TikTok puts together from several texts and videos. */
export const createTikTokAcoAd = async (
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
): Promise<LooseRecord> =>
  change('/ad/aco/create/', ['advertiser_id', 'adgroup_id'], token, body, {
    advertiser_id: advertiserId,
  });

export const updateTikTokAcoAd = async (
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
): Promise<LooseRecord> =>
  change('/ad/aco/update/', ['advertiser_id'], token, body, { advertiser_id: advertiserId });

export const createTikTokIdentity = async (
  token: TikTokAdsToken,
  body: Body,
  advertiserId?: string,
): Promise<LooseRecord> =>
  change('/identity/create/', ['advertiser_id', 'display_name', 'image_uri'], token, body, {
    advertiser_id: advertiserId,
  });

type TikTokOperationStatus = 'ENABLE' | 'DISABLE';

const statusChange =
  (path: string, idsMember: string) =>
  async (
    { accessToken }: TikTokAdsToken,
    advertiserId: string,
    ids: readonly string[],
    status: TikTokOperationStatus,
  ): Promise<LooseRecord> => {
    // It may be a model's word.
    if (!['ENABLE', 'DISABLE'].includes(status)) {
      const message = 'operationStatus must be ENABLE or DISABLE.';
      throw new TikTokMarketingError(400, 'TIKTOK_INVALID_STATUS', message);
    }
    const body = { advertiser_id: advertiserId, [idsMember]: ids, operation_status: status };
    return tiktokFetch(accessToken, path, { body });
  };

export const updateTikTokCampaignStatus = statusChange('/campaign/status/update/', 'campaign_ids');
export const updateTikTokAdGroupStatus = statusChange('/adgroup/status/update/', 'adgroup_ids');
export const updateTikTokAdStatus = statusChange('/ad/status/update/', 'ad_ids');

// Files, which TikTok fetches itself

type Upload = { advertiserId: string; uploadType?: string; fileName?: string };

function upload(
  { accessToken }: TikTokAdsToken,
  path: string,
  { advertiserId, uploadType = 'UPLOAD_BY_URL', fileName }: Upload,
  others: Record<string, string>,
): Promise<LooseRecord> {
  const form = new FormData();
  const name = fileName?.trim();
  const fields = { advertiser_id: advertiserId, upload_type: uploadType, ...others };
  for (const [field, value] of Object.entries(fields)) form.set(field, value);
  if (name) form.set('file_name', name);
  return tiktokFetch(accessToken, path, { form });
}

export const uploadTikTokImageByUrl = (
  token: TikTokAdsToken,
  { imageUrl, ...file }: Upload & { imageUrl: string },
): Promise<LooseRecord> => upload(token, '/file/image/ad/upload/', file, { image_url: imageUrl });

export const uploadTikTokVideoByUrl = (
  token: TikTokAdsToken,
  { videoUrl, isThirdParty, ...file }: Upload & { videoUrl: string; isThirdParty?: boolean },
): Promise<LooseRecord> =>
  upload(token, '/file/video/ad/upload/', file, {
    video_url: videoUrl,
    ...(isThirdParty !== undefined && { is_third_party: String(isThirdParty) }),
  });
