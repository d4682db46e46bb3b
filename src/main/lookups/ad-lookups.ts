/** The ads that an app runs at Meta, which knows advertisers by their pages and not by their apps. */

import { META_AD_STATUSES, type MetaAdIntelligence, MOST_META_ADS } from '#common/ad-libraries.ts';
import {
  findMetaPages,
  type MetaPage,
  searchMetaAdsViaScraper,
} from '#integrations/ad-libraries/meta-ad-library-scraper.ts';
import { getOrFetchApp } from '#integrations/store-data/google-play.ts';
import { lookupAppMetadata } from './store-lookups.ts';

type Advertiser = { title: string; developer: string | null };

export async function getMetaAdsLocal(
  appId: string,
  { country = 'us', status }: { country?: string | undefined; status?: string | undefined } = {},
): Promise<MetaAdIntelligence> {
  const isApple = /^\d+$/.test(appId);
  const app = await (isApple ? lookupAppMetadata(appId, country) : getOrFetchApp(appId, country));
  // Under an id nobody advertises, which would pass for "no ads".
  if (!app?.title) throw new Error("The store doesn't tell whose app this is. Try again later.");
  const advertiser = { title: app.title, developer: app.developer };
  const place = country.toUpperCase();
  const page = await findPage(advertiser, place);
  if (!page) return { pageName: null, ads: [] };
  const ads = await searchMetaAdsViaScraper({
    query: '',
    pageIds: [page.id],
    country: place,
    activeStatus: META_AD_STATUSES.find((one) => one === status) ?? 'ACTIVE',
    limit: MOST_META_ADS,
  });
  return { pageName: page.name, ads };
}

/** A store name often goes on after the app's own. */
const shortName = (title: string) => title.split(/[:–—|]/)[0]?.trim() ?? '';

async function findPage(advertiser: Advertiser, country: string): Promise<MetaPage | null> {
  const { title, developer } = advertiser;
  const names = new Set([title.trim(), shortName(title), developer?.trim() ?? '']);
  for (const name of names) {
    const pages = name.length < 2 ? [] : await findMetaPages(name, country);
    if (pages.length > 0) return bestPage(pages, advertiser);
  }
  return null;
}

export function bestPage(
  pages: readonly MetaPage[],
  { title, developer }: Advertiser,
): MetaPage | null {
  const plain = (text: string) => text.trim().toLowerCase();
  const parts = [shortName(title), developer ?? ''].map(plain).filter(Boolean);
  return (
    pages.find(({ name }) => plain(name) === plain(title)) ??
    pages.find(({ name }) => parts.some((part) => plain(name).includes(part))) ??
    pages[0] ??
    null
  );
}
