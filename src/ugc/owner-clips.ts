/** Clips that the co-founder asks for, wherever videos are made. */

import { camelCased } from '#common/camel-cased.ts';
import type { TableRow } from '#common/database.ts';
import { normalizeEmail } from '#common/email.ts';
import { fieldsOf, type LooseRecord } from '#common/loose-values.ts';
import { PLACEHOLDER_IMAGE } from '#common/media-models/costs.ts';
import type { Persona } from '#common/persona.ts';
import { type ClipRequest, type ClipStatus, type UgcClip, UNMADE_CLIP } from '#common/ugc-clip.ts';
import { supabase } from '#server/database/client.ts';
import { ownerStudio } from '#server/owner-studio.ts';
import { localPersonas, referenceUrls } from './owner-personas.ts';
import { checkedClip, normalizeClip } from './persona-clips.ts';

/** Null where the hosted service makes the videos. */
const localStudio = async (ownerEmail: string) =>
  (await localPersonas(ownerEmail)) ? ownerStudio() : null;

/** Whose voice a clip has there is decided by the hosted service itself. */
const SPEAKER_THERE = { voiceId: null };

/** Refuses what couldn't be made. */
export async function checkClip(
  ownerEmail: string,
  persona: Persona,
  input: ClipRequest,
): Promise<void> {
  if (await localStudio(ownerEmail)) {
    await checkedClip(persona, input, async () => [PLACEHOLDER_IMAGE]);
  } else {
    await checkedClip({ ...persona, ...SPEAKER_THERE }, input, () => referenceUrls(persona));
  }
}

type NewEpisode = ClipRequest & { episode: number; source: string; metadata: LooseRecord };

export async function insertClip(
  ownerEmail: string,
  persona: Persona,
  input: NewEpisode,
): Promise<UgcClip> {
  const { episode, source, metadata } = input;
  const studio = await localStudio(ownerEmail);
  if (studio) {
    const clip = { ...UNMADE_CLIP, ...normalizeClip(persona, input), personaId: persona.id };
    return studio.ugcInsertClip({ ownerEmail, clip: { ...clip, episode, source, metadata } });
  }
  const clip = normalizeClip(SPEAKER_THERE, input);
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
  const studio = await localStudio(ownerEmail);
  if (studio) return studio.ugcClips({ ownerEmail, personaId });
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
