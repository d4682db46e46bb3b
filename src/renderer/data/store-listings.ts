/** An app's page in its store, as it was when somebody last looked: one row a storefront and visit. */

import type { StoreListing as WholeListing } from '#common/api/user-apps.ts';
import { supabase } from './session.ts';

/** Rows of other versions lack some members. */
export type StoreListing = Partial<WholeListing>;

type Told = { listing: StoreListing | null };
type ListingRow = { country: string; synced_at: string } & Told;

const rowsOf = (userAppId: string) =>
  supabase
    .from('app_store_listings')
    .select('country, synced_at, listing')
    .eq('user_app_id', userAppId)
    .order('synced_at', { ascending: false })
    .overrideTypes<Told>();

export async function getCachedListingExact(
  userAppId: string,
  country: string,
): Promise<ListingRow | null> {
  const { data } = await rowsOf(userAppId).eq('country', country.toLowerCase()).limit(1);
  return data[0] ?? null;
}

/** The storefront's own, else the newest of any storefront. */
export async function getCachedListing(
  userAppId: string,
  country = 'us',
): Promise<ListingRow | null> {
  const { data: rows } = await rowsOf(userAppId);
  const wanted = country.toLowerCase();
  return rows.find((row) => row.country?.toLowerCase() === wanted) ?? rows[0] ?? null;
}
