/** An app's page in its store, as it was when the hosted service last looked. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { HOUR_MS } from '#common/times.ts';
import { listStoreListingCountries } from '#renderer/app-stores/storefront-picker.tsx';
import { desktop } from '#renderer/data/bridge.ts';
import { supabase } from '#renderer/data/session.ts';
import {
  getCachedListing,
  getCachedListingExact,
  type StoreListing,
} from '#renderer/data/store-listings.ts';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { getErrorMessage } from '#renderer/ui/states.tsx';

export const STORE_LISTING_SYNC_COOLDOWN_MS = HOUR_MS;

/** How long the store isn't asked again; null once it may be. */
export function getStoreListingSyncCooldownRemainingMs(
  syncedAt: string | null | undefined,
  now = Date.now(),
): number | null {
  const remaining = Date.parse(syncedAt ?? '') + STORE_LISTING_SYNC_COOLDOWN_MS - now;
  return remaining > 0 ? remaining : null;
}

export function formatStoreListingSyncCooldown(remainingMs: number): string {
  const total = Math.ceil(remainingMs / 60_000);
  if (total < 60) return `${total}m`;
  const minutes = total % 60;
  return `${Math.floor(total / 60)}h${minutes > 0 ? ` ${minutes}m` : ''}`;
}

const listingsKey = (rowId: string) => ['store-listings', rowId];
const storefrontsKey = (rowId: string) => [...listingsKey(rowId), 'storefronts'];
const listingKey = (rowId: string, country: string) => [...listingsKey(rowId), 'in', country];

/** Two letters each, whatever region they carry. */
const languagesOf = (listing: StoreListing | null) => [
  ...new Set((listing?.languageCodes ?? []).map((code) => code.slice(0, 2))),
];

/** Null for an app that isn't in the store there. */
async function readFromStore(
  rowId: string,
  country: string,
  refresh: boolean,
): Promise<StoreListing | null> {
  const { data } = await supabase.auth.getSession();
  if (!data.session) throw new Error('Not signed in.');
  const session = { ...data.session };
  const reply = await desktop().syncStoreListing({ rowId, country, refresh, session });
  return reply.listing ?? null;
}

/** Of one store build. */
export function useStoreListing(rowId: string, onAppsChanged: () => Promise<void>) {
  const queryClient = useQueryClient();
  const [chosen, setStoreCountry] = useState<string | null>(null);
  const countries = useQuery({
    queryKey: storefrontsKey(rowId),
    queryFn: () => listStoreListingCountries(rowId),
  });
  const { data: storefronts = [] } = countries;
  const storeCountry = chosen ?? storefronts[0]?.country ?? 'us';
  const snapshot = useQuery({
    queryKey: listingKey(rowId, storeCountry),
    queryFn: async () => {
      const row =
        (await getCachedListingExact(rowId, storeCountry)) ??
        (await getCachedListing(rowId, storeCountry));
      if (row) return row.listing;
      const first = await readFromStore(rowId, storeCountry, false);
      if (first) await queryClient.invalidateQueries({ queryKey: storefrontsKey(rowId) });
      return first;
    },
  });
  const { data: listing = null } = snapshot;
  const loadErrors = [useLoadError(countries), useLoadError(snapshot)];
  const syncedAt = storefronts.find(({ country }) => country === storeCountry)?.synced_at;

  const refresh = useMutation({
    mutationFn: async () => {
      const newest = await readFromStore(rowId, storeCountry, true);
      if (!newest) throw new Error("The store doesn't show this app in this country.");
      queryClient.setQueryData(listingKey(rowId, storeCountry), newest);
      await queryClient.invalidateQueries({ queryKey: storefrontsKey(rowId) });
      await onAppsChanged();
    },
  });

  return {
    listing,
    isUnread: loadErrors.some(Boolean),
    storeCountry,
    setStoreCountry,
    syncedCountries: storefronts.map(({ country }) => country),
    languageCodes: languagesOf(listing),
    cooldownMs: getStoreListingSyncCooldownRemainingMs(syncedAt),
    isSyncing: refresh.isPending,
    syncError: refresh.error && (getErrorMessage(refresh.error) ?? 'Store sync failed.'),
    dismissSyncError: refresh.reset,
    syncFromStore: () => {
      const isTooEarly = getStoreListingSyncCooldownRemainingMs(syncedAt) !== null;
      if (!refresh.isPending && !isTooEarly) refresh.mutate();
    },
  };
}

export type StoreListingState = ReturnType<typeof useStoreListing>;
