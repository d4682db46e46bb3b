import type { MediaRequest } from '#bridge/ugc.ts';
import { asArray, asText, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { MediaJobError } from '#ugc/errors.ts';
import {
  type PreparedMediaJob,
  prepareAudioJob,
  prepareImageJob,
  prepareVideoJob,
} from '#ugc/media-models/prepare.ts';
import { createJob, listJobs, publicJob } from '../job-records.ts';
import { requireFalKey, startJob } from '../media-jobs.ts';
import { requireFolder } from '../media-library/folders.ts';
import { accepted, limitOf, type UgcRoutes } from './route-table.ts';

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

export const jobRoutes = {
  'GET media/jobs?personaId&purpose&limit': ({ query }) => ({
    jobs: listJobs({
      personaId: query.personaId || null,
      purpose: query.purpose || null,
      limit: limitOf(query),
    }).map(publicJob),
  }),

  'POST media/jobs': async ({ body }) => {
    const job = prepared(requestIn(body));
    if (body.dryRun === true) {
      return { kind: job.kind, modelId: job.model.id, costUsd: job.costUsd };
    }
    await requireFalKey();
    const folderId = trimmedText(body.folderId);
    if (folderId) requireFolder(folderId);
    const created = createJob(job, { folderId });
    startJob(created.id);
    return accepted(publicJob(created));
  },
} satisfies Partial<UgcRoutes>;
