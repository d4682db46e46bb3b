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
import { accepted, limitOf, type UgcRoutes } from './route-table.ts';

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

export const clipRoutes = {
  'POST ugc/personas/:personaId/clips': async ({ params, body }) => {
    const persona = requirePersona(params.personaId);
    if (body.dryRun === true) {
      return { costUsd: (await quoteClip(persona, clipInput(body))).costUsd };
    }
    const { clip, costUsd } = await createClip(persona, clipInput(body));
    return accepted({ clip: publicClip(clip), costUsd });
  },

  'GET ugc/clips?personaId&status&limit': ({ query }) => ({
    clips: listClips({
      personaId: query.personaId || null,
      status: query.status || null,
      limit: limitOf(query),
    }).map(publicClip),
  }),

  'GET ugc/clips/checklist': () => ({ items: [...APPROVAL_CHECKLIST] }),

  'PATCH ugc/clips/:clipId': ({ params, body }) => ({
    clip: publicClip(updateClipReview(requireClip(params.clipId), body)),
  }),

  'POST ugc/clips/:clipId/regenerate': async ({ params, body }) => {
    const clip = requireClip(params.clipId);
    if (body.dryRun === true) return quoteRegeneration(clip);
    const made = await regenerateClip(clip);
    return 'clip' in made ? { ...made, clip: publicClip(made.clip) } : made;
  },
} satisfies Partial<UgcRoutes>;
