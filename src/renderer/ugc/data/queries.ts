/**
 * What the studio's screens read. Runs go on while other pages are shown, so what they change is asked for
 * anew whenever it is opened; until then the old answer stands.
 */

import {
  keepPreviousData,
  type Query,
  type UseQueryOptions,
  useInfiniteQuery,
  useQuery,
} from '@tanstack/react-query';
import {
  clipRoutes,
  mediaJobRoutes,
  mediaLibraryRoutes,
  personaRoutes,
  studioEngineRoutes,
  studioFileRoutes,
  studioQuoteRoutes,
} from '#common/api/ugc.ts';
import type { SocialMediaAsset } from '#common/social.ts';
import type {
  PublicAsset,
  PublicClip,
  PublicMediaJob,
  StudioRun,
  UgcLocalStatus,
} from '#common/ugc.ts';
import { studioKeys, ugcKeys, ugcLocalKeys } from './keys.ts';
import { askEngine, getUgcMode, ugcFetch, ugcQuote } from './request.ts';

const POLL_MS = 5000;

/** Asked once: most failures are refusals, which a second try doesn't change. */
export const useAnswer = <Reply>(
  options: UseQueryOptions<Reply, Error, Reply, readonly unknown[]>,
) => useQuery({ retry: false, ...options });

const IN_FLIGHT_JOB: ReadonlySet<string> = new Set(['queued', 'submitted', 'processing']);

export const isJobInFlight = ({ status }: Pick<PublicMediaJob, 'status'>): boolean =>
  IN_FLIGHT_JOB.has(status);

/** Asks again as long as something in the latest answer is being made. */
const pollWhile =
  <Row>(isMade: (row: Row) => boolean) =>
  ({ state }: Query<Row[]>): number | false =>
    state.data?.some(isMade) ? POLL_MS : false;

export const usePersonas = (enabled = true) =>
  useAnswer({
    queryKey: ugcKeys.personas,
    queryFn: async () => (await ugcFetch(personaRoutes.listPersonas, {})).personas,
    staleTime: 0,
    enabled,
  });

/** The newest, one more than `limit` where there are more. */
export const usePersonaClips = (personaId: string, limit: number) =>
  useAnswer({
    queryKey: [...ugcKeys.clips(personaId), limit],
    queryFn: async () =>
      (await ugcFetch(clipRoutes.listClips, { personaId, limit: limit + 1 })).clips,
    staleTime: 0,
    placeholderData: keepPreviousData,
    refetchInterval: pollWhile<PublicClip>(({ status }) => status === 'generating'),
  });

const MOST_WAITING = 200;

/** Of all personas. */
export const useWaitingClips = () =>
  useAnswer({
    queryKey: [...ugcKeys.allClips, 'waiting'],
    queryFn: async () => {
      const wanted = { status: 'ready', limit: MOST_WAITING };
      const { clips } = await ugcFetch(clipRoutes.listClips, wanted);
      return clips.filter(({ status }) => status === 'ready');
    },
    staleTime: 0,
  });

/** What making the clip again costs, where the owner pays. */
export const useRegenerationQuote = ({ id, personaId }: PublicClip) =>
  useAnswer({
    queryKey: [...ugcKeys.clips(personaId), id, 'quote'],
    queryFn: () => ugcQuote(studioQuoteRoutes.regenerateClip, { clipId: id }),
    enabled: getUgcMode() === 'local',
  });

export const useStudioRun = (runId: string | null) =>
  useAnswer({
    queryKey: studioKeys.run(runId ?? ''),
    queryFn: async () => (await ugcFetch(studioFileRoutes.getRun, { runId: runId ?? '' })).run,
    enabled: runId !== null,
    staleTime: 0,
    refetchInterval: ({ state }) => (isRunOpen(state.data) ? POLL_MS : false),
  });

export const isRunOpen = (run: StudioRun | undefined): boolean =>
  run?.status === 'queued' || run?.status === 'running';

/** The pictures that were made for the persona's look. */
export const useLookJobs = (personaId: string) =>
  useAnswer({
    queryKey: ugcKeys.jobs(personaId),
    queryFn: async () =>
      (await ugcFetch(mediaJobRoutes.listJobs, { personaId, purpose: 'look', limit: 60 })).jobs,
    staleTime: 0,
    refetchInterval: pollWhile<PublicMediaJob>(isJobInFlight),
  });

export const useStudioFiles = () =>
  useAnswer({
    queryKey: studioKeys.files,
    queryFn: async () => (await ugcFetch(studioFileRoutes.listFiles, {})).files,
    staleTime: 0,
  });

export const useStudioFile = (fileId: string, enabled: boolean) =>
  useAnswer({
    queryKey: studioKeys.file(fileId),
    queryFn: async () => (await ugcFetch(studioFileRoutes.getFile, { fileId })).file,
    enabled,
    staleTime: 0,
    // The hosted service pushes nothing; the engine on this machine does.
    refetchInterval: ({ state }) =>
      getUgcMode() === 'cloud' && state.data?.activeRunId ? POLL_MS : false,
  });

export const useStudioTemplates = () =>
  useAnswer({
    queryKey: studioKeys.templates,
    queryFn: async () => (await ugcFetch(studioFileRoutes.listTemplates, {})).templates,
  });

export const useStudioApps = () =>
  useAnswer({
    queryKey: studioKeys.apps,
    queryFn: async () => (await ugcFetch(studioFileRoutes.listApps, {})).apps,
  });

export const useAppScreenshots = (appId: string | null) =>
  useAnswer({
    queryKey: studioKeys.screenshots(appId),
    queryFn: () => ugcFetch(studioFileRoutes.getScreenshots, { appId: appId ?? '' }),
    enabled: appId !== null,
  });

export const useMediaModels = () =>
  useAnswer({
    queryKey: studioKeys.models,
    queryFn: async () => (await ugcFetch(mediaJobRoutes.listModels, {})).models,
  });

export const useReviewChecklist = () =>
  useAnswer({
    queryKey: studioKeys.checklist,
    queryFn: async () => (await ugcFetch(clipRoutes.getChecklist, {})).items,
  });

export const useUgcLocalStatus = () =>
  useAnswer<UgcLocalStatus>({
    queryKey: ugcLocalKeys.status,
    queryFn: () => askEngine(studioEngineRoutes.getStatus, {}),
    // A key may have been saved among the settings.
    staleTime: 0,
  });

/** Of the owner's own ElevenLabs account. */
export const useLocalVoices = (enabled: boolean) =>
  useAnswer({
    queryKey: ugcLocalKeys.voices,
    queryFn: async () => (await askEngine(studioEngineRoutes.listVoices, {})).voices,
    enabled,
  });

/** The pickers of the media library show the files of both libraries alike. */
export const toAsset = (row: PublicAsset): SocialMediaAsset => ({
  id: row.id,
  publicUrl: row.previewUrl || row.publicUrl,
  mimeType: row.mimeType,
  sizeBytes: row.sizeBytes,
  createdAt: row.createdAt,
  folderId: row.folderId,
  name: row.name,
});

/** All files, a page more whenever somebody has come to the end. */
export const useLocalLibrary = (enabled: boolean) =>
  useInfiniteQuery({
    queryKey: ugcLocalKeys.library,
    queryFn: async ({ pageParam: page }) => {
      const wanted = { page, limit: LIBRARY_PAGE };
      return { data: (await ugcFetch(mediaLibraryRoutes.listAssets, wanted)).map(toAsset) };
    },
    initialPageParam: 1,
    getNextPageParam: ({ data }, pages) =>
      data.length === LIBRARY_PAGE ? pages.length + 1 : undefined,
    retry: false,
    enabled,
    // What a run has made is in it at once.
    staleTime: 0,
  });

/** So many files are asked for at a time. */
export const LIBRARY_PAGE = 48;
