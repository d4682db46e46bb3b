/** What the studio's screens change: personas, clips, and the files that lie on this machine. */

import { type QueryClient, useMutation, useQueryClient } from '@tanstack/react-query';
import { MEDIA_UPLOAD_PATH, type UgcLocalReply } from '#bridge/ugc.ts';
import type { InputOf } from '#common/api/route.ts';
import {
  clipPostRoutes,
  clipRoutes,
  mediaLibraryRoutes,
  personaRoutes,
  studioQuoteRoutes,
} from '#common/api/ugc.ts';
import type { SocialMediaAsset } from '#common/social.ts';
import { ownTimeZone } from '#common/time-zones.ts';
import type { PersonaFields, PublicAsset, PublicClip } from '#common/ugc.ts';
import type { ClipRequest } from '#common/ugc-clip.ts';
import { ugcKeys } from './keys.ts';
import { toAsset } from './queries.ts';
import { dataOf, ugcFetch, ugcQuote } from './request.ts';

/** Refreshes what a change has made old; one that failed may have been made, and only its answer was lost. */
function useChange<Input, Reply>(
  change: (input: Input) => Promise<Reply>,
  staleKey?: (input: Input) => readonly unknown[],
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    onSettled: (_, _error, input) => refresh(queryClient, staleKey?.(input)),
  });
}

const refresh = (queryClient: QueryClient, queryKey: readonly unknown[] | undefined) =>
  queryKey && queryClient.invalidateQueries({ queryKey });

type Clip = Pick<PublicClip, 'id' | 'personaId'>;
type ForPersona<Input> = Input & { personaId: string };

const allClips = () => ugcKeys.allClips;
const allPersonas = () => ugcKeys.personas;

export const useUgcMutations = () => ({
  createPersona: useChange(
    async (fields: PersonaFields) => (await ugcFetch(personaRoutes.createPersona, fields)).persona,
    allPersonas,
  ),
  updatePersona: useChange(
    async (input: ForPersona<PersonaFields>) =>
      (await ugcFetch(personaRoutes.updatePersona, input)).persona,
    allPersonas,
  ),
  setReferences: useChange(
    async (input: ForPersona<{ assetIds: string[] }>) =>
      (await ugcFetch(personaRoutes.setReferences, input)).persona,
    allPersonas,
  ),
  generateLooks: useChange(
    (input: ForPersona<{ count: number }>) => ugcFetch(personaRoutes.generateLooks, input),
    ({ personaId }) => ugcKeys.jobs(personaId),
  ),
  quoteClip: useChange((input: ForPersona<ClipRequest>) =>
    ugcQuote(studioQuoteRoutes.createClip, input),
  ),
  createClip: useChange(
    async (input: ForPersona<ClipRequest>) => (await ugcFetch(clipRoutes.createClip, input)).clip,
    allClips,
  ),
  scheduleClip: useChange(
    async ({
      clip,
      ...post
    }: { clip: Clip } & Omit<
      InputOf<typeof clipPostRoutes.scheduleClip>,
      'clipId' | 'timezone'
    >) => {
      const input = { ...post, clipId: clip.id, timezone: ownTimeZone() };
      return (await ugcFetch(clipPostRoutes.scheduleClip, input)).clip;
    },
    allClips,
  ),
  updateClip: useChange(
    async ({
      clip,
      ...changes
    }: { clip: Clip } & Omit<InputOf<typeof clipRoutes.updateClip>, 'clipId'>) =>
      (await ugcFetch(clipRoutes.updateClip, { ...changes, clipId: clip.id })).clip,
    allClips,
  ),
  regenerateClip: useChange(
    ({ clip }: { clip: Clip }) => ugcFetch(clipRoutes.regenerateClip, { clipId: clip.id }),
    allClips,
  ),
});

/** For the files of the media library on this machine, by their ids. */
export const useLocalAssetActions = () => ({
  reveal: useChange((assetId: string) => ugcFetch(mediaLibraryRoutes.revealAsset, { assetId })),
  exportFile: useChange((assetId: string) => ugcFetch(mediaLibraryRoutes.exportAsset, { assetId })),
  /** Into the hosted library, once. */
  upload: useChange((input: { assetId: string; again: boolean }) =>
    ugcFetch(mediaLibraryRoutes.uploadAsset, input),
  ),
});

/** The page hands its own server the file as it is: the bridge would have to carry it whole. */
export async function uploadLocalMedia(file: File): Promise<SocialMediaAsset> {
  const response = await fetch(`${MEDIA_UPLOAD_PATH}?${new URLSearchParams({ name: file.name })}`, {
    method: 'POST',
    headers: { 'Content-Type': file.type || 'application/octet-stream' },
    body: file,
  });
  return toAsset(dataOf((await response.json()) as UgcLocalReply) as PublicAsset);
}
