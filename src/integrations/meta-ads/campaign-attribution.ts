/**
 * Which of the owner's apps a Meta campaign promotes. One ad account often pays for several of them, and
 * for what isn't listed at all.
 */

import { asArray, asRecord, fieldsOf, type LooseRecord, pickString } from '#common/loose-values.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import type { OwnerAppListing } from '#server/product-groups.ts';

/** A store build, as far as campaigns can tell of it. */
export type PromotedListing = Pick<
  OwnerAppListing,
  'appId' | 'storeAppId' | 'appName' | 'platform'
>;

/** An app as Meta knows it for the ad account. */
export type MetaAdvertisableApp = {
  applicationId: string;
  name: string | null;
  objectStoreUrls: Record<string, string>;
};

type PromotedObject = { application_id: string | null; object_store_url: string | null };

export type MetaAdSetScopeRow = {
  id: string | null;
  campaignId: string;
  name: string | null;
  promotedObject: PromotedObject | null;
};

export type MetaCampaignScope = {
  campaignId: string;
  campaignName: string | null;
  scope: 'this_app' | 'other_app' | 'unknown';
  matchedBy: 'promoted_object' | 'name' | null;
  attributedAppName: string | null;
  attributedAppId: string | null;
};

/** All that decides. */
type MetaScopeSources = {
  adSets: readonly MetaAdSetScopeRow[];
  /** The builds of the app's product, and those of all others. */
  thisListings: readonly PromotedListing[];
  otherListings: readonly PromotedListing[];
  advertisableApps: readonly MetaAdvertisableApp[];
};

// Reading Meta's answers

export function extractMetaGraphRows(payload: unknown): LooseRecord[] {
  const { rows, data } = fieldsOf(payload);
  const list = asArray(rows).length > 0 ? rows : data;
  return asArray(list)
    .map(asRecord)
    .filter((row) => row !== null);
}

export const campaignIdFromInsightRow = (row: LooseRecord): string =>
  pickString([row], ['campaign_id', 'campaignId', 'id']) ?? '';

export const campaignNameFromInsightRow = (row: LooseRecord): string | null =>
  pickString([row], ['campaign_name', 'campaignName', 'name']) ?? null;

/** Null for an ad set of no campaign. */
export function normalizeMetaAdSetScopeRow(adSet: LooseRecord): MetaAdSetScopeRow | null {
  const text = (record: LooseRecord | null, ...keys: string[]) =>
    pickString([record], keys) ?? null;
  const campaignId = text(adSet, 'campaign_id', 'campaignId');
  const promoted = asRecord(adSet.promoted_object ?? adSet.promotedObject);
  if (!campaignId) return null;
  return {
    id: text(adSet, 'id'),
    campaignId,
    name: text(adSet, 'name'),
    promotedObject: promoted && {
      application_id: text(promoted, 'application_id', 'applicationId'),
      object_store_url: text(promoted, 'object_store_url', 'objectStoreUrl'),
    },
  };
}

// Comparing

const plain = (text: string | null | undefined) => (text ?? '').trim().toLowerCase();

const storeIdsOf = ({ storeAppId, appId }: PromotedListing) =>
  [storeAppId, appId].map(plain).filter(Boolean);

/** The whole id must be the same: 123 is not 1234, and `com.app` not `com.app.pro`. */
export function storeReferenceMatchesObjectStoreUrl(
  storeId: string,
  platform: string | null,
  url: string,
): boolean {
  const isApple = parseStorePlatform(platform) === 'apple';
  const found = (isApple ? /(?:\/id|\bid=)(\d+)/ : /\bid=([\w.]+)/).exec(plain(url))?.[1];
  return found !== undefined && found === plain(storeId);
}

const pointsAt = (listing: PromotedListing, url: string) =>
  storeIdsOf(listing).some((id) => storeReferenceMatchesObjectStoreUrl(id, listing.platform, url));

/** Too many apps begin with these. */
const GENERIC_NAME_TOKENS = new Set([
  ...['app', 'audio', 'camera', 'chat', 'focus', 'free', 'game', 'install', 'ios', 'menu'],
  ...['music', 'note', 'notes', 'photo', 'pro', 'scale', 'ua', 'video', 'voice'],
]);
const SHORTEST_NAME = 4;

const firstWord = (name: string) => name.split(/[\s:_/–—-]+/).find(Boolean) ?? '';

/** Whether the right name may be the left app's, also with something added. Short names say nothing. */
export function namesMatch(left: string | null, right: string | null): boolean {
  const [one, other] = [plain(left), plain(right)];
  if (one.length < SHORTEST_NAME || !other) return false;
  if (one === other || [' ', ':', '-', '—'].some((mark) => other.startsWith(one + mark)))
    return true;
  if ([' ', ':', '-'].some((mark) => one.startsWith(other + mark))) return true;
  const word = firstWord(one);
  return (
    word.length >= SHORTEST_NAME && word === firstWord(other) && !GENERIC_NAME_TOKENS.has(word)
  );
}

const findAtItsAddress = (apps: readonly MetaAdvertisableApp[], listing: PromotedListing) =>
  apps.find(({ objectStoreUrls }) =>
    Object.values(objectStoreUrls).some((url) => pointsAt(listing, url)),
  ) ?? null;

/** By its address in the store, else by its name. */
export const resolveMetaAdvertisableForListing = (
  apps: readonly MetaAdvertisableApp[],
  listing: PromotedListing,
): MetaAdvertisableApp | null =>
  findAtItsAddress(apps, listing) ??
  apps.find(({ name }) => namesMatch(name, listing.appName)) ??
  null;

export function promotedObjectMatchesListing(
  promoted: PromotedObject | null,
  listing: PromotedListing,
  application: MetaAdvertisableApp | null,
): boolean {
  if (!promoted) return false;
  const { application_id: id, object_store_url: url } = promoted;
  return Boolean((id && id === application?.applicationId) || (url && pointsAt(listing, url)));
}

export function textMentionsListing(text: string, listing: PromotedListing): boolean {
  const words = plain(text).split(/[^\w.]+/);
  if (storeIdsOf(listing).some((id) => words.includes(id))) return true;
  return namesMatch(listing.appName, text) || namesMatch(text, listing.appName);
}

export const listingLabel = ({ appName, storeAppId, appId }: PromotedListing): string | null =>
  [appName, storeAppId, appId].map((text) => text?.trim()).find(Boolean) ?? null;

// Deciding

/** What Meta calls each of the owner's builds: by its address in the store, and by its name where that tells nothing. */
type KnownApps = ReadonlyMap<
  PromotedListing,
  Record<'atItsAddress' | 'likely', MetaAdvertisableApp | null>
>;

const knownAppsOf = ({ thisListings, otherListings, advertisableApps: apps }: MetaScopeSources) =>
  new Map(
    [...thisListings, ...otherListings].map((listing) => {
      const atItsAddress = findAtItsAddress(apps, listing);
      const likely = atItsAddress ?? resolveMetaAdvertisableForListing(apps, listing);
      return [listing, { atItsAddress, likely }];
    }),
  );

/**
 * What a campaign's ad sets promote counts before any name, and the app itself before the others. A maker's apps
 * may begin alike, so a likeness counts only where no app is meant for certain.
 */
export function classifyMetaCampaign(
  campaignId: string,
  campaignName: string | null,
  sources: MetaScopeSources,
  knownApps: KnownApps = knownAppsOf(sources),
): MetaCampaignScope {
  const id = campaignId.trim();
  const name = campaignName?.trim() || null;
  const adSets = sources.adSets.filter((adSet) => adSet.campaignId === id);
  const text = [name, ...adSets.map((adSet) => adSet.name)].filter(Boolean).join(' · ');

  const promotes = (how: 'atItsAddress' | 'likely') => (listing: PromotedListing) =>
    adSets.some((adSet) =>
      promotedObjectMatchesListing(
        adSet.promotedObject,
        listing,
        knownApps.get(listing)?.[how] ?? null,
      ),
    );
  const isNamed = (listing: PromotedListing) => text !== '' && textMentionsListing(text, listing);
  const isNamedInFull = ({ appName }: PromotedListing) =>
    plain(appName).length >= SHORTEST_NAME && plain(text).includes(plain(appName));
  for (const [matchedBy, matches] of [
    ['promoted_object', promotes('atItsAddress')],
    ['promoted_object', promotes('likely')],
    ['name', isNamedInFull],
    ['name', isNamed],
  ] as const) {
    for (const [scope, listings] of [
      ['this_app', sources.thisListings],
      ['other_app', sources.otherListings],
    ] as const) {
      const listing = listings.find(matches);
      if (!listing) continue;
      return {
        campaignId: id,
        campaignName: name,
        scope,
        matchedBy,
        attributedAppName: listingLabel(listing),
        attributedAppId: listing.appId,
      };
    }
  }
  const nobody = { matchedBy: null, attributedAppName: null, attributedAppId: null };
  return { campaignId: id, campaignName: name, scope: 'unknown', ...nobody };
}

export type ScopedMetaRows = {
  thisAppRows: LooseRecord[];
  /** Each campaign once, in the order of the rows. */
  otherAppCampaigns: MetaCampaignScope[];
  unscopedCampaigns: MetaCampaignScope[];
};

/** Rows of no campaign belong nowhere. */
export function scopeMetaInsightRows(
  rows: readonly LooseRecord[],
  sources: MetaScopeSources,
  campaignNames: ReadonlyMap<string, string> = new Map(),
): ScopedMetaRows {
  const scopes = new Map<string, MetaCampaignScope>();
  // Once for all campaigns: an agency has hundreds of them, and dozens of apps.
  const knownApps = knownAppsOf(sources);
  const thisAppRows = rows.flatMap((row) => {
    const id = campaignIdFromInsightRow(row);
    if (!id) return [];
    const found = scopes.getOrInsertComputed(id, () => {
      const name = campaignNameFromInsightRow(row) ?? campaignNames.get(id) ?? null;
      return classifyMetaCampaign(id, name, sources, knownApps);
    });
    if (found.scope !== 'this_app') return [];
    return {
      ...row,
      scoped_app_id: found.attributedAppId,
      scoped_app_name: found.attributedAppName,
      scoped_by: found.matchedBy,
    };
  });
  const campaignsOf = (scope: MetaCampaignScope['scope']) =>
    [...scopes.values()].filter((one) => one.scope === scope);
  return {
    thisAppRows,
    otherAppCampaigns: campaignsOf('other_app'),
    unscopedCampaigns: campaignsOf('unknown'),
  };
}
