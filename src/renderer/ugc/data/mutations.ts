/** What the studio's screens change: personas, clips, and the files that lie on this machine. */

import { type QueryClient, useMutation, useQueryClient } from '@tanstack/react-query';
import {
  MEDIA_UPLOAD_PATH,
  type PersonaFields,
  type PublicAsset,
  type PublicClip,
  type UgcLocalReply,
} from '#bridge/ugc.ts';
import type { SocialMediaAsset } from '#common/social.ts';
import { ownTimeZone } from '#common/time-zones.ts';
import type { ClipRequest } from '#common/ugc-clip.ts';
import { ugcKeys } from './keys.ts';
import { toAsset } from './queries.ts';
import { dataOf, type UgcInput, ugcFetch, ugcQuote } from './request.ts';

/** Refreshes what a change has made old. */
function useChange<Input, Reply>(
  change: (input: Input) => Promise<Reply>,
  staleKey?: (input: Input) => readonly unknown[],
) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    onSuccess: (_, input) => refresh(queryClient, staleKey?.(input)),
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
    async (fields: PersonaFields) => (await ugcFetch('POST ugc/personas', fields)).persona,
    allPersonas,
  ),
  updatePersona: useChange(
    async (input: ForPersona<PersonaFields>) =>
      (await ugcFetch('PATCH ugc/personas/:personaId', input)).persona,
    allPersonas,
  ),
  setReferences: useChange(
    async (input: ForPersona<{ assetIds: string[] }>) =>
      (await ugcFetch('PUT ugc/personas/:personaId/references', input)).persona,
    allPersonas,
  ),
  generateLooks: useChange(
    (input: ForPersona<{ count: number }>) => ugcFetch('POST ugc/personas/:personaId/looks', input),
    ({ personaId }) => ugcKeys.jobs(personaId),
  ),
  quoteClip: useChange((input: ForPersona<ClipRequest>) =>
    ugcQuote('POST ugc/personas/:personaId/clips', input),
  ),
  createClip: useChange(
    async (input: ForPersona<ClipRequest>) =>
      (await ugcFetch('POST ugc/personas/:personaId/clips', input)).clip,
    allClips,
  ),
  scheduleClip: useChange(
    async ({
      clip,
      ...post
    }: { clip: Clip } & Omit<
      UgcInput<'POST ugc/clips/:clipId/schedule'>,
      'clipId' | 'timezone'
    >) => {
      const input = { ...post, clipId: clip.id, timezone: ownTimeZone() };
      return (await ugcFetch('POST ugc/clips/:clipId/schedule', input)).clip;
    },
    allClips,
  ),
  updateClip: useChange(
    async ({
      clip,
      ...changes
    }: { clip: Clip } & Omit<UgcInput<'PATCH ugc/clips/:clipId'>, 'clipId'>) =>
      (await ugcFetch('PATCH ugc/clips/:clipId', { ...changes, clipId: clip.id })).clip,
    allClips,
  ),
  regenerateClip: useChange(
    ({ clip }: { clip: Clip }) =>
      ugcFetch('POST ugc/clips/:clipId/regenerate', { clipId: clip.id }),
    allClips,
  ),
});

/** For the files of the media library on this machine, by their ids. */
export const useLocalAssetActions = () => ({
  reveal: useChange((assetId: string) =>
    ugcFetch('POST ugc/local/assets/:assetId/reveal', { assetId }),
  ),
  exportFile: useChange((assetId: string) =>
    ugcFetch('POST ugc/local/assets/:assetId/export', { assetId }),
  ),
  /** Into the hosted library, once. */
  upload: useChange((input: { assetId: string; again: boolean }) =>
    ugcFetch('POST ugc/local/assets/:assetId/upload', input),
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
