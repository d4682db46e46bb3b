/** Changing Apple Ads: campaigns, ad groups and keywords; and what Apple suggests for keywords. */

import { asArray, asRecord, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { AppleSearchAdsError, parsePlatformError } from './access/error.ts';
import { platformFetch, resolveAdAccountId, unwrapRows } from './access/platform.ts';
import type { AppleAdsCredentials } from './access/token.ts';
import { findReportRows, normalizeKey } from './report-rows.ts';
import { queryKeywordSuggestions, reportAppleSearchAdsKeywords } from './search-ads-reads.ts';
import {
  idNumber,
  toV5AdGroup,
  toV5Campaign,
  toV5Keyword,
  toV5NegativeKeyword,
  type V5Money,
} from './v5-shapes.ts';

type Id = string | number;
type Status = 'ENABLED' | 'PAUSED';
type MatchType = 'EXACT' | 'BROAD';

const invalidInput = (message: string) =>
  new AppleSearchAdsError(400, 'ASA_INVALID_INPUT', message);
const invalidUpdate = (message: string) =>
  new AppleSearchAdsError(400, 'ASA_INVALID_UPDATE', message);

async function change(
  credentials: AppleAdsCredentials,
  method: 'POST' | 'PUT',
  path: string,
  body: LooseRecord,
  adAccountId?: string,
): Promise<LooseRecord> {
  const answer = await platformFetch(credentials, path, { method, body, adAccountId });
  return asRecord(answer.result) ?? {};
}

const pathOf = (list: string, id: Id, label: string) => `/v1/${list}/${idNumber(id, label)}`;

/** The platform wants a start in the future, also when the request arrives. */
const SOON_MS = 10 * 60_000;
const soon = () => new Date(Date.now() + SOON_MS).toISOString().replace('Z', '');

// Campaigns and ad groups

type Changed = { data: LooseRecord };

export async function createAppleSearchAdsCampaign(
  credentials: AppleAdsCredentials,
  campaign: {
    name: string;
    adamId: Id;
    dailyBudgetAmount: V5Money;
    countriesOrRegions: readonly string[];
    status?: Status;
    startTime?: string;
    endTime?: string;
  },
): Promise<Changed> {
  const adAccountId = await resolveAdAccountId(credentials);
  const body = {
    adAccountId: idNumber(adAccountId, 'adAccountId'),
    name: campaign.name.trim(),
    promotedObjectType: 'APPSTORE_APP',
    promotedObjectId: String(campaign.adamId),
    billingEvent: 'TAPS',
    dailyBudget: { value: campaign.dailyBudgetAmount },
    targeting: {
      countryOrRegion: {
        include: campaign.countriesOrRegions.map((code) => code.trim().toUpperCase()),
      },
      supplyPlacement: { include: ['APPSTORE_SEARCH_RESULTS'] },
    },
    bidStrategy: { bidStrategyType: 'MANUAL_CPT', bidStrategyGoal: 'TAP' },
    status: campaign.status ?? 'ENABLED',
    startTime: campaign.startTime ?? soon(),
    ...(campaign.endTime && { endTime: campaign.endTime }),
  };
  const created = await change(credentials, 'POST', '/v1/campaigns', body, adAccountId);
  return { data: toV5Campaign(created, credentials.orgId) };
}

export async function createAppleSearchAdsAdGroup(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  adGroup: {
    name: string;
    defaultBidAmount: V5Money;
    startTime?: string;
    endTime?: string;
    automatedKeywordsOptIn?: boolean;
    status?: Status;
  },
): Promise<Changed> {
  const created = await change(credentials, 'POST', '/v1/adgroups', {
    campaignId: idNumber(campaignId, 'campaignId'),
    name: adGroup.name.trim(),
    pricingModel: 'CPT',
    bidStrategy: {
      bidStrategyType: 'MANUAL_CPT',
      bidStrategyGoal: 'TAP',
      bid: adGroup.defaultBidAmount,
    },
    startTime: adGroup.startTime ?? soon(),
    automatedKeywordsOptIn: adGroup.automatedKeywordsOptIn ?? false,
    status: adGroup.status ?? 'ENABLED',
    ...(adGroup.endTime && { endTime: adGroup.endTime }),
  });
  return { data: toV5AdGroup(created, credentials.orgId) };
}

type Renaming = { status?: Status | undefined; name?: string | undefined };

const renamed = ({ status, name }: Renaming): LooseRecord => ({
  ...(status && { status }),
  ...(name?.trim() && { name: name.trim() }),
});

export async function updateAppleSearchAdsCampaign(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  { dailyBudgetAmount, ...changes }: Renaming & { dailyBudgetAmount?: V5Money | undefined },
): Promise<Changed> {
  const body = {
    ...renamed(changes),
    ...(dailyBudgetAmount && { dailyBudget: { value: dailyBudgetAmount } }),
  };
  if (Object.keys(body).length === 0) {
    throw invalidUpdate('At least one of status, name, or dailyBudgetAmount is required.');
  }
  const path = pathOf('campaigns', campaignId, 'campaignId');
  const updated = await change(credentials, 'PUT', path, body);
  return { data: toV5Campaign(updated, credentials.orgId) };
}

export async function updateAppleSearchAdsAdGroup(
  credentials: AppleAdsCredentials,
  adGroupId: Id,
  { defaultBidAmount, ...changes }: Renaming & { defaultBidAmount?: V5Money },
): Promise<Changed> {
  const body = renamed(changes);
  if (Object.keys(body).length === 0 && !defaultBidAmount) {
    throw invalidUpdate('At least one of status, name, or defaultBidAmount is required.');
  }
  const path = pathOf('adgroups', adGroupId, 'adGroupId');
  if (defaultBidAmount) {
    // A strategy is replaced whole.
    const { result } = await platformFetch(credentials, path);
    const { bidStrategyType = 'MANUAL_CPT', bidStrategyGoal = 'TAP' } =
      asRecord(asRecord(result)?.bidStrategy) ?? {};
    body.bidStrategy = { bidStrategyType, bidStrategyGoal, bid: defaultBidAmount };
  }
  const updated = await change(credentials, 'PUT', path, body);
  return { data: toV5AdGroup(updated, credentials.orgId) };
}

// Keywords, many at once

export type KeywordChanges = {
  /** Those that Apple took. */
  data: LooseRecord[];
  /** The others as they were sent, with Apple's reason. */
  refused: { item: LooseRecord; reason: string }[];
};

/** Apple takes what it can and answers 200 whatever it refuses. */
async function bulk(
  credentials: AppleAdsCredentials,
  path: string,
  items: readonly LooseRecord[],
  toV5: (record: LooseRecord) => LooseRecord,
): Promise<KeywordChanges> {
  const body = {
    allowPartialSuccess: true,
    items: items.map((data, correlationId) => ({ correlationId, data })),
  };
  const answer = await platformFetch(credentials, path, { method: 'POST', body });
  const outcomes = new Map(unwrapRows(answer).map((row) => [Number(row.correlationId), row]));
  const changes: KeywordChanges = { data: [], refused: [] };
  for (const [place, item] of items.entries()) {
    const outcome = outcomes.get(place);
    if (outcome?.success === true) changes.data.push(toV5(asRecord(outcome.result) ?? {}));
    else changes.refused.push({ item, reason: reasonOf(outcome) });
  }
  return takenAtAll(changes);
}

const reasonOf = (outcome: LooseRecord | undefined): string =>
  outcome?.error
    ? parsePlatformError(outcome, '', 400).message
    : 'Apple Ads did not say what became of it';

function takenAtAll(changes: KeywordChanges): KeywordChanges {
  if (changes.data.length > 0 || changes.refused.length === 0) return changes;
  const reasons = new Set(changes.refused.map(({ reason }) => reason));
  throw new AppleSearchAdsError(400, 'ASA_ALL_REFUSED', [...reasons].join('; '));
}

/** Such as `"free" (it exists already)`; empty when Apple took all. */
export const describeRefused = ({ refused }: KeywordChanges): string =>
  refused
    .map(({ item, reason }) => `"${item.text ?? item.id}" (${reason.replace(/\.$/, '')})`)
    .join(', ');

const REFUSALS: ReadonlySet<string> = new Set(['rejected', 'not_found']);

/** Apple deletes them one by one. */
async function deleteEach(
  credentials: AppleAdsCredentials,
  list: 'keywords' | 'negative-keywords',
  ids: readonly Id[],
): Promise<KeywordChanges> {
  const changes: KeywordChanges = { data: [], refused: [] };
  for (const id of ids) {
    const item = { id: idNumber(id, 'id') };
    try {
      await platformFetch(credentials, pathOf(list, id, 'id'), { method: 'DELETE' });
      changes.data.push(item);
    } catch (error) {
      if (!(error instanceof AppleSearchAdsError) || !REFUSALS.has(error.kind)) throw error;
      changes.refused.push({ item, reason: error.message });
    }
  }
  return changes;
}

type NewKeyword = {
  text: string;
  matchType: MatchType;
  bidAmount?: V5Money;
  status?: Status;
};

export function createAppleSearchAdsTargetingKeywords(
  credentials: AppleAdsCredentials,
  adGroupId: Id,
  keywords: readonly NewKeyword[],
): Promise<KeywordChanges> {
  if (keywords.length === 0) throw invalidInput('At least one keyword is required.');
  const items = keywords.map(({ text, matchType, bidAmount, status }) => ({
    adGroupId: idNumber(adGroupId, 'adGroupId'),
    text,
    matchType,
    ...(bidAmount && { bid: bidAmount }),
    ...(status && { status }),
  }));
  return bulk(credentials, '/v1/keywords/bulk-create', items, toV5Keyword);
}

type KeywordUpdate = {
  id: Id;
  bidAmount?: V5Money | undefined;
  status?: Status | undefined;
  deleted?: boolean;
};

export async function updateAppleSearchAdsTargetingKeywords(
  credentials: AppleAdsCredentials,
  updates: readonly KeywordUpdate[],
): Promise<KeywordChanges> {
  if (updates.length === 0) throw invalidInput('At least one keyword update is required.');
  const gone = updates.filter(({ deleted }) => deleted).map(({ id }) => id);
  const items = updates
    .filter(({ deleted, bidAmount, status }) => !deleted && (bidAmount || status))
    .map(({ id, bidAmount, status }) => ({
      id: idNumber(id, 'keywordId'),
      ...(bidAmount && { bid: bidAmount }),
      ...(status && { status }),
    }));
  if (items.length === 0 && gone.length === 0) {
    throw invalidUpdate(
      "Each keyword update needs a bidAmount or status (text and matchType can't change).",
    );
  }
  const updated =
    items.length > 0
      ? await bulk(credentials, '/v1/keywords/bulk-update', items, toV5Keyword)
      : { data: [], refused: [] };
  const deleted = await deleteEach(credentials, 'keywords', gone);
  return takenAtAll({
    data: [...updated.data, ...deleted.data],
    refused: [...updated.refused, ...deleted.refused],
  });
}

export async function deleteAppleSearchAdsTargetingKeywords(
  credentials: AppleAdsCredentials,
  keywordIds: readonly Id[],
): Promise<KeywordChanges> {
  if (keywordIds.length === 0) throw invalidInput('At least one keyword ID is required.');
  return takenAtAll(await deleteEach(credentials, 'keywords', keywordIds));
}

export type NegativeKeyword = { text: string; matchType: MatchType };

/** Of an ad group when the scope names one, else of the campaign. */
export function createAppleSearchAdsNegativeKeywords(
  credentials: AppleAdsCredentials,
  { campaignId, adGroupId }: { campaignId: Id; adGroupId?: Id },
  keywords: readonly NegativeKeyword[],
): Promise<KeywordChanges> {
  if (keywords.length === 0) throw invalidInput('At least one negative keyword is required.');
  const items = keywords.map(({ text, matchType }) => ({
    campaignId: idNumber(campaignId, 'campaignId'),
    ...(adGroupId !== undefined && { adGroupId: idNumber(adGroupId, 'adGroupId') }),
    text,
    matchType,
  }));
  return bulk(credentials, '/v1/negative-keywords/bulk-create', items, toV5NegativeKeyword);
}

export function updateNegativeKeywords(
  credentials: AppleAdsCredentials,
  updates: readonly { id: Id; status?: Status }[],
): Promise<KeywordChanges> {
  if (updates.length === 0) throw invalidInput('At least one negative keyword update is required.');
  const items = updates.flatMap(({ id, status }) =>
    status ? [{ id: idNumber(id, 'id'), status }] : [],
  );
  if (items.length === 0) {
    throw invalidUpdate(
      "Negative keyword updates can only change status (text and matchType can't change).",
    );
  }
  return bulk(credentials, '/v1/negative-keywords/bulk-update', items, toV5NegativeKeyword);
}

export async function deleteNegativeKeywords(
  credentials: AppleAdsCredentials,
  ids: readonly Id[],
): Promise<KeywordChanges> {
  if (ids.length === 0) throw invalidInput('At least one negative keyword ID is required.');
  return takenAtAll(await deleteEach(credentials, 'negative-keywords', ids));
}

// Suggestions

/** For a campaign's app in its countries, unless others are named. */
export async function recommendAppleSearchAdsTargetingKeywords(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  wanted: {
    adamId?: Id;
    countriesOrRegions?: readonly string[];
    keywords?: readonly string[];
  } = {},
) {
  const { adamId, countriesOrRegions = [], keywords = [] } = wanted;
  const path = pathOf('campaigns', campaignId, 'campaignId');
  const campaign =
    adamId && countriesOrRegions.length > 0
      ? {}
      : toV5Campaign(
          asRecord((await platformFetch(credentials, path)).result) ?? {},
          credentials.orgId,
        );
  const own = asArray(campaign.countriesOrRegions).map(String);
  const given = countriesOrRegions.length > 0 ? countriesOrRegions : own;
  const { result, pagination } = await queryKeywordSuggestions(credentials, {
    adamId: adamId ?? String(campaign.adamId ?? campaign.promotedObjectId ?? ''),
    countries: given.length > 0 ? given : ['US'],
    terms: keywords,
    limit: 200,
  });
  return {
    data: result.map((suggestion) => ({ ...suggestion, matchType: 'EXACT' as const })),
    pagination,
  };
}

const MAX_REPORT_ROWS = 1000;

/** As Apple's keyword report suggests them, for the keywords that have run. */
export async function recommendAppleSearchAdsBids(
  credentials: AppleAdsCredentials,
  campaignId: Id,
  adGroupId: Id,
  { keywords = [], matchType }: { keywords?: readonly string[]; matchType?: MatchType },
) {
  if (keywords.length === 0) throw invalidInput('keywords array is required.');
  const report = await reportAppleSearchAdsKeywords(credentials, campaignId, {
    adGroupId,
    limit: MAX_REPORT_ROWS,
  });
  const rows = new Map<string, LooseRecord>();
  for (const row of findReportRows(report)) {
    const metadata = asRecord(row.metadata);
    const text = normalizeKey(trimmedText(metadata?.text) ?? '');
    const isOther = matchType && metadata?.matchType !== matchType;
    if (text && !(isOther && rows.has(text))) rows.set(text, row);
  }
  return {
    data: keywords.map((text) => {
      const row = rows.get(normalizeKey(text));
      const metadata = asRecord(row?.metadata);
      const { suggestedBidAmount: bid } =
        asRecord(asRecord(row?.insights)?.bidRecommendation) ?? {};
      return {
        text,
        matchType: metadata?.matchType ?? matchType ?? 'EXACT',
        keywordId: metadata?.keywordId ?? null,
        suggestedBidAmount:
          typeof bid === 'number'
            ? { amount: String(bid), currency: String(asRecord(metadata?.bid)?.currency ?? '') }
            : null,
      };
    }),
    source: 'keyword_report_insights',
  };
}
