import type { clipRoutes, studioQuoteRoutes } from '#common/api/ugc.ts';
import { asText, type LooseRecord } from '#common/loose-values.ts';
import type { ClipRequest } from '#common/ugc-clip.ts';
import { APPROVAL_CHECKLIST } from '#ugc/persona-clips.ts';
import { listClips, requireClip } from '../clip-records.ts';
import {
  createClip,
  quoteClip,
  quoteRegeneration,
  regenerateClip,
  updateClipReview,
} from '../persona-clips.ts';
import { requirePersona } from '../persona-records.ts';
import { publicClip } from './public-files.ts';
import { accepted, limitOf, type StudioHandlers } from './route-table.ts';

const TEXTS = ['title', 'scene', 'caption', 'videoModelId', 'pipeline', 'aspectRatio'];

/** Members of another type count as not given. */
function clipInput(body: LooseRecord): ClipRequest {
  const given = TEXTS.filter((name) => typeof body[name] === 'string');
  return {
    ...Object.fromEntries(given.map((name) => [name, body[name]])),
    ...(body.durationSec !== undefined && { durationSec: Number(body.durationSec) }),
    script: asText(body.script) ?? '',
  };
}

export const clips: StudioHandlers<typeof clipRoutes> = {
  createClip: async ({ personaId, ...request }) => {
    const persona = requirePersona(String(personaId));
    const { clip, costUsd } = await createClip(persona, clipInput(request));
    return accepted({ clip: publicClip(clip), costUsd });
  },

  listClips: ({ personaId, status, limit }) => ({
    clips: listClips({
      personaId: asText(personaId) || null,
      status: asText(status) || null,
      limit: limitOf({ limit }),
    }).map(publicClip),
  }),

  getChecklist: () => ({ items: [...APPROVAL_CHECKLIST] }),

  updateClip: ({ clipId, ...changes }) => ({
    clip: publicClip(updateClipReview(requireClip(String(clipId)), changes)),
  }),

  regenerateClip: async ({ clipId }) => {
    const made = await regenerateClip(requireClip(String(clipId)));
    return 'clip' in made ? { ...made, clip: publicClip(made.clip) } : made;
  },
};

export const clipQuotes: StudioHandlers<
  Pick<typeof studioQuoteRoutes, 'createClip' | 'regenerateClip'>
> = {
  createClip: async ({ personaId, ...request }) => {
    const persona = requirePersona(String(personaId));
    return { costUsd: (await quoteClip(persona, clipInput(request))).costUsd };
  },
  regenerateClip: ({ clipId }) => quoteRegeneration(requireClip(String(clipId))),
};
