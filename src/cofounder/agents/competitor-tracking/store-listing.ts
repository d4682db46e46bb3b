/** An app's page in its store, in one form for both stores, as it is now. */

import { fieldsOf, parseNumber, trimmedText } from '#common/loose-values.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { readAppRecord } from '#integrations/store-data/app-store-lookup.ts';
import { readStorePage, type StoreVersion } from '#integrations/store-data/app-store-page.ts';
import { readPlayListing } from '#integrations/store-data/google-play.ts';
import { unlessNotListed } from '#integrations/store-data/store-access.ts';

/** As snapshots keep it; null is what the store doesn't show. */
export type SnapshotFields = {
  title: string | null;
  subtitle: string | null;
  description: string | null;
  keywords: string | null;
  promotional_text: string | null;
  version: string | null;
  rating: number | null;
  review_count: number | null;
  price_cents: number | null;
  currency: string | null;
  icon_url: string | null;
  developer: string | null;
};

export type CompetitorListing = {
  fields: SnapshotFields;
  /** Google Play shows none. */
  versionHistory: StoreVersion[];
  raw: Record<string, unknown>;
};

/** Null when the store has no such app there; raises when it can't be asked. */
export function scrapeCompetitorListing(
  storeAppId: string,
  country: string,
  platform: string,
): Promise<CompetitorListing | null> {
  const scrape =
    parseStorePlatform(platform) === 'google'
      ? scrapeGoogleCompetitorListing
      : scrapeAppleCompetitorListing;
  return unlessNotListed(scrape(storeAppId, country));
}

async function scrapeAppleCompetitorListing(
  storeAppId: string,
  country: string,
): Promise<CompetitorListing> {
  const [app, page] = await Promise.all([
    readAppRecord(storeAppId, country, { force: true }),
    readStorePage(storeAppId, country, { force: true }),
  ]);
  return {
    fields: {
      ...textsAndPrice(app),
      title: app.trackName,
      subtitle: page?.subtitle ?? null,
      keywords: null,
      promotional_text: null,
      rating: app.averageUserRating ?? null,
      review_count: app.userRatingCount ?? null,
      icon_url: app.artworkUrl512 ?? app.artworkUrl100 ?? null,
      developer: trimmedText(app.artistName),
    },
    versionHistory: page?.versionHistory ?? [],
    raw: { platform: 'apple', metadata: app, page },
  };
}

async function scrapeGoogleCompetitorListing(
  packageName: string,
  country: string,
): Promise<CompetitorListing> {
  const app = await readPlayListing(packageName, country);
  const { summary, recentChanges, rating, reviews, ratings } = fieldsOf(app.metadata);
  return {
    fields: {
      ...textsAndPrice(app.metadata),
      title: app.title,
      subtitle: trimmedText(summary),
      keywords: null,
      promotional_text: trimmedText(recentChanges),
      rating: parseNumber(rating),
      review_count: parseNumber(reviews) ?? parseNumber(ratings),
      icon_url: app.iconUrl,
      developer: trimmedText(app.developer),
    },
    versionHistory: [],
    raw: { platform: 'google', metadata: app.metadata },
  };
}

/** What both stores call alike. */
function textsAndPrice(metadata: object) {
  const { description, version, price, currency } = fieldsOf(metadata);
  const amount = parseNumber(price);
  return {
    description: trimmedText(description),
    version: trimmedText(version),
    price_cents: amount === null ? null : Math.round(amount * 100),
    currency: trimmedText(currency),
  };
}
