/** The product's build in the other store, as far as a briefing about the product needs it. */

import { platformLabel } from '#common/store-platform.ts';
import type { SiblingSnapshot } from '../../context/loaders/sibling-platform.ts';
import { formatMonetizationCatalog } from '../../context/monetization-catalog-text.ts';
import { section } from '../../context/owner-conversations.ts';
import {
  describePlayAccess,
  loadPlayMonetizationCatalog,
} from '../../context/play-monetization-catalog.ts';
import { formatKeywordMovers, formatNewReviews, formatStoreFigures } from './store-blocks.ts';

type Reader = { ownerEmail: string; country: string; since: Date; rcConnected: boolean };

export async function describeOtherStore(sibling: SiblingSnapshot, by: Reader): Promise<string> {
  const store = platformLabel(sibling.platform);
  return [
    formatStoreFigures(sibling),
    sibling.platform === 'google' ? await describeProducts(sibling.storeAppId, by) : '',
    formatNewReviews(sibling.recentReviews, by.since, store),
    formatKeywordMovers(sibling.keywordMovers, store),
  ].join('');
}

/** Nothing without an account; one that can't be read may need the owner. */
async function describeProducts(
  packageName: string,
  { ownerEmail, country, rcConnected }: Reader,
): Promise<string> {
  const { catalog, ascAccess } = await loadPlayMonetizationCatalog(
    ownerEmail,
    packageName,
    country,
  );
  if (!catalog && ascAccess === 'not_connected') return '';
  const lines = catalog
    ? formatMonetizationCatalog(catalog, { rcConnected })
    : [`Google Play products: unknown — ${describePlayAccess(ascAccess, rcConnected)}`];
  return section('What the app sells on Google Play', lines);
}
