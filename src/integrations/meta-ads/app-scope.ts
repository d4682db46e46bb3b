/** What of an ad account is about one app, and what it says of the rest. */

import { type LooseRecord, pickString } from '#common/loose-values.ts';
import { loadOwnerAppListings } from '#server/app-lookup.ts';
import { optional } from '#server/optional.ts';
import { listingGroupKey } from '#server/product-groups.ts';
import {
  classifyMetaCampaign,
  extractMetaGraphRows,
  type MetaAdSetScopeRow,
  type MetaAdvertisableApp,
  type MetaCampaignScope,
  normalizeMetaAdSetScopeRow,
  type PromotedListing,
  resolveMetaAdvertisableForListing,
  type ScopedMetaRows,
  scopeMetaInsightRows,
} from './campaign-attribution.ts';
import {
  isPartner,
  listMetaAdSets,
  listMetaAdvertisableApplications,
  listMetaCampaigns,
} from './graph-operations.ts';
import { type MetaAdsToken, readAllPages } from './transport.ts';

export type MetaAdsScopeRequest = {
  ownerEmail: string;
  appId: string;
  /** For an app that isn't in the owner's list. */
  storeAppId?: string | null;
  appName?: string | null;
  platform?: string | null;
};

/** May be kept as JSON between questions. */
export type MetaAdsScopeInputs = {
  adSets: MetaAdSetScopeRow[];
  advertisableApps: MetaAdvertisableApp[];
  /** By the campaign's id. */
  campaignNames: Record<string, string>;
};

export type MetaAdsScope = ScopedMetaRows & {
  /** The app as Meta knows it. */
  matchedMetaApplicationId: string | null;
  thisAppLabel: string;
};

type Account = { request: MetaAdsScopeRequest; token: MetaAdsToken; adAccountId: string };

type Listings = Record<'thisListings' | 'otherListings', PromotedListing[]>;

/** The builds of the app's product, and all others of the owner. */
export async function loadOrvantaMetaListings(request: MetaAdsScopeRequest): Promise<Listings> {
  const listings = await loadOwnerAppListings(request.ownerEmail);
  const app = listings.find(({ appId }) => appId === request.appId);
  if (!app) {
    const { appId, appName = null, platform = null } = request;
    const storeAppId = request.storeAppId?.trim() || appId;
    return { thisListings: [{ appId, storeAppId, appName, platform }], otherListings: listings };
  }
  const isSameProduct = (one: typeof app) => listingGroupKey(one) === listingGroupKey(app);
  return {
    thisListings: listings.filter(isSameProduct),
    otherListings: listings.filter((one) => !isSameProduct(one)),
  };
}

/** Without the apps that Meta knows, the store's addresses still tell most campaigns apart. */
export const fetchMetaAdsScopeInputs = (
  token: MetaAdsToken,
  adAccountId: string,
): Promise<MetaAdsScopeInputs> =>
  scopeInputsOf(
    token,
    adAccountId,
    optional('the apps that Meta knows', [], readApplications(token, adAccountId)),
  );

/** The partner doesn't tell them: campaigns are known by their names then. */
const readApplications = async (token: MetaAdsToken, adAccountId: string) =>
  isPartner(token)
    ? []
    : readAllPages((page) => listMetaAdvertisableApplications(token, adAccountId, page));

async function scopeInputsOf(
  token: MetaAdsToken,
  adAccountId: string,
  applications: Promise<LooseRecord[]>,
): Promise<MetaAdsScopeInputs> {
  const [adSets, campaigns, apps] = await Promise.all([
    readAllPages((page) => listMetaAdSets(token, adAccountId, page)),
    readAllPages((page) => listMetaCampaigns(token, adAccountId, page)),
    applications,
  ]);
  return {
    adSets: adSets.flatMap((adSet) => normalizeMetaAdSetScopeRow(adSet) ?? []),
    advertisableApps: apps.flatMap(advertisableApp),
    campaignNames: Object.fromEntries(
      campaigns.flatMap(({ id, name }) =>
        typeof name === 'string' && name.trim() ? [[String(id), name.trim()]] : [],
      ),
    ),
  };
}

function advertisableApp(app: LooseRecord): MetaAdvertisableApp[] {
  const applicationId = pickString([app], ['id']);
  if (!applicationId) return [];
  const urls = Object.entries(Object(app.object_store_urls)).filter(
    (entry): entry is [string, string] => typeof entry[1] === 'string' && entry[1].trim() !== '',
  );
  const name = typeof app.name === 'string' ? app.name : null;
  return [{ applicationId, name, objectStoreUrls: Object.fromEntries(urls) }];
}

/** Takes insights of campaigns or finer, or campaigns themselves under the names of insights. */
export async function scopeMetaInsightsForApp({
  insightsPayload,
  scopeInputs,
  ...account
}: Account & {
  insightsPayload: unknown;
  /** Read anew when left out. */
  scopeInputs?: MetaAdsScopeInputs;
}): Promise<MetaAdsScope> {
  const { request, token, adAccountId } = account;
  const [listings, inputs] = await Promise.all([
    loadOrvantaMetaListings(request),
    scopeInputs ?? fetchMetaAdsScopeInputs(token, adAccountId),
  ]);
  const [first] = listings.thisListings;
  const application = first && resolveMetaAdvertisableForListing(inputs.advertisableApps, first);
  return {
    ...scopeMetaInsightRows(
      extractMetaGraphRows(insightsPayload),
      { ...inputs, ...listings },
      new Map(Object.entries(inputs.campaignNames)),
    ),
    matchedMetaApplicationId: application?.applicationId ?? null,
    thisAppLabel: first?.appName?.trim() || request.appId,
  };
}

const NAMED_CAMPAIGNS = 8;

/** Tells a model what the rows are, and what they leave out. */
export function formatMetaAdsScopeNote(scope: MetaAdsScope): string {
  const { thisAppRows, otherAppCampaigns, unscopedCampaigns } = scope;
  const listed = (campaigns: readonly MetaCampaignScope[]) =>
    campaigns
      .slice(0, NAMED_CAMPAIGNS)
      .map(({ campaignName, campaignId, attributedAppName: app }) =>
        [campaignName ?? campaignId, app].filter(Boolean).join(' → '),
      )
      .join('; ');
  return [
    `Scoped to ${scope.thisAppLabel} only. Do not attribute excluded campaigns' spend, impressions, or installs to this app.`,
    scope.matchedMetaApplicationId &&
      `Matched Meta application id: ${scope.matchedMetaApplicationId}.`,
    otherAppCampaigns.length > 0 &&
      `Excluded campaigns for other tracked apps (${otherAppCampaigns.length}): ${listed(otherAppCampaigns)}.`,
    unscopedCampaigns.length > 0 &&
      `Excluded unscoped campaigns with no promoted app match (${unscopedCampaigns.length}): ${listed(unscopedCampaigns)}.`,
    thisAppRows.length === 0 && 'No Meta campaigns promote this app in the connected ad account.',
  ]
    .filter(Boolean)
    .join(' ');
}

/**
 * Null for what is neither an ad set nor a campaign of the account, such as an ad. Raises when a list
 * can't be read: whoever asks is about to change the object.
 */
export async function classifyMetaObjectForApp({
  objectId,
  ...account
}: Account & { objectId: string }): Promise<MetaCampaignScope | null> {
  const id = objectId.trim();
  if (!id) return null;
  const { request, token, adAccountId } = account;
  const [listings, inputs] = await Promise.all([
    loadOrvantaMetaListings(request),
    scopeInputsOf(token, adAccountId, readApplications(token, adAccountId)),
  ]);
  const { campaignNames } = inputs;
  const adSet = inputs.adSets.find((one) => one.id === id);
  const campaignId = adSet?.campaignId ?? (Object.hasOwn(campaignNames, id) ? id : null);
  if (!campaignId) return null;
  const name = campaignNames[campaignId] ?? adSet?.name ?? null;
  return classifyMetaCampaign(campaignId, name, { ...inputs, ...listings });
}
