/** Clips that the co-founder asks for, wherever videos are made. */

import { camelCased } from '#common/camel-cased.ts';
import type { TableRow } from '#common/database.ts';
import { normalizeEmail } from '#common/email.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { PLACEHOLDER_IMAGE } from '#common/media-models/costs.ts';
import type { Persona } from '#common/persona.ts';
import type { ClipRequest, ClipStatus, UgcClip } from '#common/ugc-clip.ts';
import { supabase } from '#server/database/client.ts';
import { ownerStudio } from '#server/owner-studio.ts';
import { MediaJobError } from './errors.ts';
import { localPersonas, referenceUrls } from './owner-personas.ts';
import { normalizeClip, planClip } from './persona-clips.ts';

/** The task that makes a clip of `clipId`. */
export const CLIP_TASK = 'ugc-clip-render';

const needsLook = (message: string) => new MediaJobError(message, 'PERSONA_NEEDS_LOOK', 409);

/** Refuses what couldn't be made. */
export async function checkClip(
  ownerEmail: string,
  persona: Persona,
  input: ClipRequest,
): Promise<void> {
  const clip = normalizeClip(input);
  if (persona.referenceAssetIds.length === 0) {
    throw needsLook("Pick the persona's look (reference images) before making clips");
  }
  const isLocal = (await localPersonas(ownerEmail)) !== null;
  const refs = isLocal ? [PLACEHOLDER_IMAGE] : await referenceUrls(persona);
  if (refs.length === 0) {
    throw needsLook("The persona's look images are missing from the library — pick the look again");
  }
  planClip(persona, clip, refs);
}

type NewEpisode = ClipRequest & { episode: number; source: string; metadata: LooseRecord };

export async function insertClip(
  ownerEmail: string,
  persona: Persona,
  input: NewEpisode,
): Promise<UgcClip> {
  const { episode, source, metadata } = input;
  const clip = normalizeClip(input);
  if (await localPersonas(ownerEmail)) {
    const inserted = await ownerStudio()?.ugcInsertClip({
      ownerEmail,
      clip: {
        ...clip,
        ...{ episode, source, metadata, personaId: persona.id, status: 'generating' },
        ...{ stillJobId: null, videoJobId: null, stillAssetId: null, videoAssetId: null },
        ...{ scheduledFor: null, socialPostId: null, error: null },
      },
    });
    if (inserted) return inserted;
  }
  const { videoModelId, durationSec, aspectRatio, ...others } = clip;
  const { data } = await supabase
    .from('ugc_clips')
    .insert({
      ...others,
      ...{ owner_email: persona.ownerEmail, persona_id: persona.id, status: 'generating' },
      ...{ video_model_id: videoModelId, duration_sec: durationSec, aspect_ratio: aspectRatio },
      ...{ episode, source, metadata },
    })
    .select()
    .single();
  return rowToClip(data);
}

/** The persona's, the newest first. */
export async function listClips(ownerEmail: string, personaId: string): Promise<UgcClip[]> {
  if (await localPersonas(ownerEmail)) {
    return (await ownerStudio()?.ugcClips({ ownerEmail, personaId })) ?? [];
  }
  const { data } = await supabase
    .from('ugc_clips')
    .select('*')
    .eq('owner_email', normalizeEmail(ownerEmail))
    .eq('persona_id', personaId)
    .order('created_at', { ascending: false })
    .limit(200);
  return data.map(rowToClip);
}

/** In the hosted service's table. On this machine the clip is made after the next start instead. */
export async function failClip(clipId: string, reason: string): Promise<void> {
  await supabase.from('ugc_clips').update({ status: 'failed', error: reason }).eq('id', clipId);
}

const rowToClip = (row: TableRow<'ugc_clips'>): UgcClip => ({
  ...camelCased(row),
  status: row.status as ClipStatus,
  title: row.title ?? '',
  script: row.script ?? '',
  scene: row.scene ?? '',
  caption: row.caption ?? '',
  pipeline: row.pipeline === 'reference_video' ? row.pipeline : 'still_then_video',
  videoModelId: row.video_model_id ?? '',
  durationSec: Number(row.duration_sec ?? 8),
  aspectRatio: row.aspect_ratio ?? '9:16',
  source: row.source ?? 'web',
  metadata: fieldsOf(row.metadata),
});
