/** How an own app stands in its store, kept each time that somebody looks, with what has changed since. */

import {
  diffSnapshots,
  type ListingEvent,
  versionHistoryToEvents,
} from '#cofounder/agents/competitor-tracking/listing-changes.ts';
import {
  type CompetitorListing,
  type SnapshotFields,
  scrapeCompetitorListing,
} from '#cofounder/agents/competitor-tracking/store-listing.ts';
import type { StoreListing, userAppRoutes } from '#common/api/user-apps.ts';
import { inTurn } from '#common/in-turn.ts';
import { fieldsOf, parseNumber } from '#common/loose-values.ts';
import { parseStorePlatform, storeDevice } from '#common/store-platform.ts';
import type { Handlers } from '#server/api/area.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import type { OwnerApp } from '#server/owner-apps.ts';
import { bare, ownRowOf } from './requests.ts';
import { languagesOf, lastUpdateOf } from './store-apps.ts';

/** The texts and figures that are compared, and what pages show beside them. */
type KeptListing = SnapshotFields & StoreListing;

export const storeListings: Handlers<Pick<typeof userAppRoutes, 'getStoreListing' | 'trackApp'>> = {
  getStoreListing: async (c, { rowId, refresh }) => {
    const app = await ownRowOf(c, rowId);
    const country = countryOf(c);
    const known = refresh === '1' ? null : await newestListing(app, country);
    const listing = known ?? (await look(app, country))?.listing;
    return listing ? bare(c, { listing }) : notListed(c);
  },
  trackApp: async (c, { rowId }) => {
    const app = await ownRowOf(c, rowId);
    // A second look at the same time would note the same changes once more.
    const tracked = await takeTurn(() => track(app, countryOf(c)));
    return tracked ? ok(c, tracked) : notListed(c);
  },
};

const takeTurn = inTurn();

const countryOf = (c: ServerContext) => (c.req.query('country') || 'us').toLowerCase();

const notListed = (c: ServerContext) =>
  error(c, 'NOT_LISTED', "The store doesn't show this app in this country.", 404);

async function newestListing(app: OwnerApp, country: string): Promise<KeptListing | null> {
  const { data: row } = await supabase
    .from('app_store_listings')
    .select('listing')
    .match({ user_app_id: app.id, country })
    .order('synced_at', { ascending: false })
    .limit(1)
    .overrideTypes<{ listing: KeptListing }>()
    .maybeSingle();
  return row?.listing ?? null;
}

/** Null when the store shows none; raises when it doesn't answer. */
async function look(
  app: OwnerApp,
  country: string,
): Promise<(CompetitorListing & { listing: KeptListing }) | null> {
  const platform = parseStorePlatform(app.platform);
  const found = await scrapeCompetitorListing(app.store_app_id ?? app.app_id, country, platform);
  if (!found) return null;
  const metadata = fieldsOf(found.raw.metadata);
  const listing = {
    ...found.fields,
    lastUpdateDate: lastUpdateOf(metadata),
    fileSizeBytes: parseNumber(metadata.fileSizeBytes),
    languageCodes: languagesOf(metadata) ?? [],
  };
  await supabase
    .from('app_store_listings')
    .insert({ user_app_id: app.id, country, device: storeDevice(platform), listing });
  return { ...found, listing };
}

async function track(
  app: OwnerApp,
  country: string,
): Promise<{ listing: KeptListing; eventsCreated: number } | null> {
  const before = await newestListing(app, country);
  const found = await look(app, country);
  if (!found) return null;
  const reading = { listId: app.id, country, at: new Date().toISOString() };
  const releases = versionHistoryToEvents(found.versionHistory, app.app_name, reading);
  const changes = before ? diffSnapshots({ ...NOTHING, ...before }, found.fields, reading) : [];
  const events = [...(await unknownReleases(app, country, releases)), ...changes];
  if (events.length > 0) {
    await supabase.from('app_timeline_events').insert(
      events.map(({ fingerprint: _, ...event }) => ({
        ...event,
        user_id: app.user_id ?? '',
        user_app_id: app.id,
        app_id: Number(app.app_id),
        country,
      })),
    );
  }
  return { listing: found.listing, eventsCreated: events.length };
}

/** Listings that were kept by others may lack some. */
const NOTHING: SnapshotFields = {
  title: null,
  subtitle: null,
  description: null,
  keywords: null,
  promotional_text: null,
  version: null,
  rating: null,
  review_count: null,
  price_cents: null,
  currency: null,
  icon_url: null,
  developer: null,
};

async function unknownReleases(
  app: OwnerApp,
  country: string,
  releases: readonly ListingEvent[],
): Promise<ListingEvent[]> {
  const { data: known } = await supabase
    .from('app_timeline_events')
    .select('after_value')
    .match({ user_app_id: app.id, country, kind: 'version_release' });
  const versions = new Set(known.map((event) => event.after_value));
  return releases.filter((release) => !versions.has(release.after_value ?? null));
}
