/** The clips on this machine, each kept whole beside what is filtered by. */

import { randomUUID } from 'node:crypto';
import { parseRecord } from '#common/parse-record.ts';
import type { NewClip, UgcClip } from '#common/ugc-clip.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { LOCAL_OWNER, ugcDb } from './ugc-database.ts';

const clipFrom = (row: Record<string, unknown> | undefined) =>
  parseRecord(String(row?.clip_json)) as UgcClip | null;

export function insertClip(input: NewClip): UgcClip {
  const now = new Date().toISOString();
  const clip: UgcClip = {
    ...input,
    id: randomUUID(),
    ownerEmail: LOCAL_OWNER,
    createdAt: now,
    updatedAt: now,
  };
  ugcDb()
    .prepare('INSERT INTO ugc_clips VALUES (?, ?, ?, ?, ?5, ?5)')
    .run(clip.id, clip.personaId, clip.status, JSON.stringify(clip), now);
  return clip;
}

export const MOST_CLIPS = 200;

/** The newest first. */
export function listClips({
  personaId = null,
  status = null,
  limit,
}: {
  personaId?: string | null;
  status?: string | null;
  limit: number;
}): UgcClip[] {
  return ugcDb()
    .prepare(
      `SELECT clip_json FROM ugc_clips
       WHERE (?1 IS NULL OR persona_id = ?1) AND (?2 IS NULL OR status = ?2)
       ORDER BY created_at DESC, rowid DESC LIMIT ?3`,
    )
    .all(personaId, status, limit)
    .flatMap((row) => clipFrom(row) ?? []);
}

export function getClip(id: string): UgcClip | null {
  return clipFrom(ugcDb().prepare('SELECT clip_json FROM ugc_clips WHERE id = ?').get(id));
}

export function requireClip(id: string): UgcClip {
  const clip = getClip(id);
  if (!clip) throw new MediaJobError('Clip not found', 'CLIP_NOT_FOUND', 404);
  return clip;
}

/** Members left out stay as they are. */
export function patchClip(id: string, patch: Partial<NewClip>): UgcClip {
  const clip: UgcClip = { ...requireClip(id), ...patch, updatedAt: new Date().toISOString() };
  ugcDb()
    .prepare('UPDATE ugc_clips SET status = ?, clip_json = ?, updated_at = ? WHERE id = ?')
    .run(clip.status, JSON.stringify(clip), clip.updatedAt, id);
  return clip;
}
