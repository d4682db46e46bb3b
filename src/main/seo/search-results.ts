/** A page of Google's results, and where a project stands on it. */

import { domainMatches, normalizeDomain } from '#common/domains.ts';
import { asArray, asText, fieldsOf, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import type { AiOverview, OrganicItem, SeoProject, SeoRankCheck } from '#common/seo.ts';
import { TRACKED_DEPTH } from '#common/seo.ts';
import { resolveDeviceParams } from '#integrations/dataforseo.ts';
import { itemsOf, numberOf } from './keyword-research.ts';
import type { SendTask } from './provider-tasks.ts';
import { extractStoreAppId, isAppStoreUrl } from './store/domains.ts';
import type { Search, SerpResult } from './store/serp-snapshots.ts';

export async function fetchSerp(send: SendTask, search: Search): Promise<SerpResult> {
  const task = {
    // The provider decodes what it gets.
    keyword: search.keyword.replaceAll('%', '%25').replaceAll('+', '%2B'),
    ...resolveDeviceParams(search.device),
    depth: TRACKED_DEPTH,
    load_async_ai_overview: true,
    group_organic_results: true,
  };
  const results = await send('/v3/serp/google/organic/live/advanced', task, search);
  const items = itemsOf(results);
  return {
    ...search,
    fetchedAt: new Date().toISOString(),
    provider: 'dataforseo',
    organic: toOrganicItems(items),
    aiOverview: collectAiOverview(items),
    totalResults: numberOf(fieldsOf(results[0]).se_results_count),
  };
}

/** The place among organic results is what people mean by it; the other counts ads too. */
export function toOrganicItems(items: readonly LooseRecord[]): OrganicItem[] {
  const organic: OrganicItem[] = [];
  for (const item of items) {
    const url = asText(item.url);
    const domain = normalizeDomain(asText(item.domain) ?? url);
    if (item.type !== 'organic' || !url || !domain) continue;
    organic.push({
      position: numberOf(item.rank_group) ?? numberOf(item.rank_absolute) ?? organic.length + 1,
      url,
      domain,
      title: asText(item.title) ?? '',
      description: asText(item.description),
      isAppStoreListing: isAppStoreUrl(url),
    });
  }
  return organic.sort((one, other) => one.position - other.position);
}

export function collectAiOverview(items: readonly LooseRecord[]): AiOverview {
  const block = items.find(({ type }) => type === 'ai_overview');
  if (!block) return { present: false, citedDomains: [], text: null };
  const nested = asArray(block.items).map(fieldsOf);
  const references = [block, ...nested].flatMap((part) => asArray(part.references).map(fieldsOf));
  const cited = references.flatMap(
    ({ domain, url }) => normalizeDomain(asText(domain) ?? asText(url)) ?? [],
  );
  const texts = nested.flatMap((part) => trimmedText(part.text) ?? []);
  return {
    present: true,
    citedDomains: [...new Set(cited)],
    text: trimmedText(block.markdown) ?? trimmedText(block.text) ?? trimmedText(texts.join('\n')),
  };
}

type ProjectPositions = Pick<
  SeoRankCheck,
  | 'websitePosition'
  | 'websiteResultUrl'
  | 'appStorePosition'
  | 'appStoreResultUrl'
  | 'aiOverviewCitesProject'
>;

export function extractProjectPositions(
  { organic, aiOverview }: Pick<SerpResult, 'organic' | 'aiOverview'>,
  project: Pick<SeoProject, 'websiteDomain' | 'appStoreUrl' | 'appId'>,
): ProjectPositions {
  const { websiteDomain, appStoreUrl, appId } = project;
  const ownApp = (appStoreUrl && extractStoreAppId(appStoreUrl)) || appId;
  const isOwn = (domain: string) => websiteDomain !== null && domainMatches(domain, websiteDomain);
  const tracked = organic.filter(({ position }) => position <= TRACKED_DEPTH);
  const website = tracked.find((item) => !item.isAppStoreListing && isOwn(item.domain));
  const listing = tracked.find(
    (item) => item.isAppStoreListing && ownApp && extractStoreAppId(item.url) === ownApp,
  );
  return {
    websitePosition: website?.position ?? null,
    websiteResultUrl: website?.url ?? null,
    appStorePosition: listing?.position ?? null,
    appStoreResultUrl: listing?.url ?? null,
    aiOverviewCitesProject: aiOverview.present && aiOverview.citedDomains.some(isOwn),
  };
}
