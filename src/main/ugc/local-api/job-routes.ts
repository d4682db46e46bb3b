import type { mediaJobRoutes, studioQuoteRoutes } from '#common/api/ugc.ts';
import { asArray, asText, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { listMediaModels } from '#common/media-models/catalogue.ts';
import type { MediaRequest } from '#common/ugc.ts';
import { MediaJobError } from '#ugc/errors.ts';
import {
  type PreparedMediaJob,
  prepareAudioJob,
  prepareImageJob,
  prepareVideoJob,
} from '#ugc/media-models/prepare.ts';
import { createJob, listJobs, publicJob } from '../job-records.ts';
import { falPriceOf, requireFalKey, startJob } from '../media-jobs.ts';
import { requireFolder } from '../media-library/folders.ts';
import { accepted, limitOf, type StudioHandlers } from './route-table.ts';

const TEXTS = [
  ...['prompt', 'aspectRatio', 'imageUrl', 'audioUrl', 'videoUrl', 'resolution'],
  ...['negativePrompt', 'text', 'voice'],
];
const NUMBERS = ['count', 'seed', 'durationSec', 'speed', 'seconds'];
const LISTS = ['imageUrls', 'referenceImageUrls'];

/** Members of another type count as not given. */
function requestIn(body: LooseRecord): MediaRequest {
  const given = (names: readonly string[], isOne: (value: unknown) => boolean) =>
    names.filter((name) => isOne(body[name])).map((name) => [name, body[name]]);
  return {
    ...Object.fromEntries([
      ...given(TEXTS, (value) => typeof value === 'string'),
      ...given(NUMBERS, (value) => typeof value === 'number'),
      ...given(['audio'], (value) => typeof value === 'boolean'),
      ...given(LISTS, Array.isArray).map(([name = '', list]) => [name, asArray(list).map(String)]),
    ]),
    kind: body.kind as MediaRequest['kind'],
    modelId: asText(body.modelId) ?? '',
  };
}

function prepared({ prompt = '', ...request }: MediaRequest): PreparedMediaJob {
  if (request.kind === 'image') return prepareImageJob({ ...request, prompt });
  if (request.kind === 'video') return prepareVideoJob({ ...request, prompt });
  if (request.kind === 'audio') return prepareAudioJob({ ...request, prompt });
  throw new MediaJobError('kind must be image, video or audio', 'INVALID_KIND');
}

export const jobs: StudioHandlers<typeof mediaJobRoutes> = {
  listModels: () => ({ models: listMediaModels({ withUsd: true }) }),

  listJobs: ({ personaId, purpose, limit }) => ({
    jobs: listJobs({
      personaId: asText(personaId) || null,
      purpose: asText(purpose) || null,
      limit: limitOf({ limit }),
    }).map(publicJob),
  }),

  createJob: async (given) => {
    const job = prepared(requestIn(given));
    await requireFalKey();
    const folderId = trimmedText(given.folderId);
    if (folderId) requireFolder(folderId);
    const created = createJob(job, { folderId });
    startJob(created.id);
    return accepted(publicJob(created));
  },
};

export const jobQuotes: StudioHandlers<Pick<typeof studioQuoteRoutes, 'createJob'>> = {
  createJob: async (given) => {
    const job = prepared(requestIn(given));
    return { kind: job.kind, modelId: job.model.id, costUsd: await falPriceOf([job]) };
  },
};
