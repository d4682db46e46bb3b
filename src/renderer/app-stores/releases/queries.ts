/** What the releases tab and its editor read and change. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { AppIntelligence } from '#common/api/store-apps.ts';
import { userAppRoutes } from '#common/api/user-apps.ts';
import { trimmedText } from '#common/loose-values.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { fetchAppIntelligence } from '#renderer/data/hosted-api/store-data.ts';
import type { StoreListing } from '#renderer/data/store-listings.ts';
import {
  getAppVersions,
  proposeRelease,
  type ReleaseProposalInput,
  type VersionTexts,
} from '../app-versions-store.ts';
import { getTimeline } from '../timeline-events.ts';

const releasesKey = (rowId: string) => ['releases', rowId];

export const useAppVersions = (rowId: string) =>
  useQuery({
    queryKey: [...releasesKey(rowId), 'versions'],
    queryFn: () => getAppVersions(rowId),
    // The co-founder drafts some too.
    staleTime: 0,
  });

export const useAppTimeline = (userId: string, rowId: string, country: string) =>
  useQuery({
    queryKey: [...releasesKey(rowId), 'timeline', userId, country],
    queryFn: () => getTimeline('app_timeline_events', userId, rowId, country),
    staleTime: 0,
  });

/** A change is done only when the tab shows it. */
export function useReleasesChange<Input>(
  rowId: string,
  change: (input: Input) => Promise<unknown>,
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    onSuccess: () => queryClient.invalidateQueries({ queryKey: releasesKey(rowId) }),
  });
}

export const useCreateRelease = (rowId: string, country: string) =>
  useReleasesChange(rowId, (input: ReleaseProposalInput) =>
    proposeRelease(rowId, { ...input, country }),
  );

export const useRefreshHistory = (rowId: string, country: string) =>
  useReleasesChange(rowId, () => callApi(userAppRoutes.trackApp, { rowId, country }));

/** The live texts, as far as a store shows them: never its keywords. */
export type ProductionMetadata = VersionTexts;

const listedMetadata = (listing: StoreListing | null): ProductionMetadata => ({
  title: listing?.title ?? null,
  subtitle: listing?.subtitle ?? null,
  description: listing?.description ?? null,
  keywords: null,
});

function intelligenceMetadata(
  { app, metadata }: AppIntelligence,
  listing: StoreListing | null,
): ProductionMetadata {
  const listed = listedMetadata(listing);
  return {
    title: trimmedText(app?.title) ?? trimmedText(metadata?.trackName) ?? listed.title,
    subtitle: trimmedText(metadata?.subtitle) ?? listed.subtitle,
    description:
      trimmedText(app?.description) ?? trimmedText(metadata?.description) ?? listed.description,
    keywords: null,
  };
}

/** As the store shows them now, or else as they were when the listing was last read. */
export function useProductionMetadata(
  liveAppId: string | null,
  country: string,
  listing: StoreListing | null,
): ProductionMetadata {
  const { data } = useQuery({
    queryKey: ['app-intelligence', liveAppId, country],
    queryFn: () => fetchAppIntelligence(liveAppId ?? '', country),
    enabled: liveAppId !== null,
    retry: false,
  });
  return data ? intelligenceMetadata(data, listing) : listedMetadata(listing);
}
