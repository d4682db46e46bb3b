/** Making, changing and picking the look of the personas on this machine. */

import { trimmedText } from '#common/loose-values.ts';
import type { Persona } from '#common/persona.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { prepareImageJob } from '#ugc/media-models/prepare.ts';
import { isStockVoice, type PersonaInput, personaInputToRow } from '#ugc/persona.ts';
import { lookPrompt } from '#ugc/prompt-specs.ts';
import { createJob, type MediaJob } from './job-records.ts';
import { requireFalKey, startJob } from './media-jobs.ts';
import { getAsset } from './media-library/assets.ts';
import { ensurePersonaFolder } from './media-library/folders.ts';
import { insertPersona, patchPersona, requirePersona } from './persona-records.ts';
import { personaReferenceUrls } from './run-planning/job-context.ts';

const MAX_REFERENCES = 6;

/** The pickers also offer the voices of the owner's ElevenLabs account, which only have ids. */
const isValidVoice = (voice: string) => isStockVoice(voice) || /^[\w-]{16,64}$/.test(voice);

export function createPersona(input: PersonaInput): Persona {
  const name = trimmedText(input.name);
  if (!name) throw new MediaJobError('name is required', 'MISSING_NAME');
  const columns = personaInputToRow(input, { isValidVoice });
  return insertPersona({ ...columns, folder_id: ensurePersonaFolder(name) });
}

export const updatePersona = (id: string, input: PersonaInput): Persona =>
  patchPersona(id, personaInputToRow(input, { isValidVoice }));

/** With a look, a persona is ready for videos. */
export function setPersonaReferences(id: string, assetIds: readonly unknown[]): Persona {
  requirePersona(id);
  const picked = [...new Set(assetIds.map(String))];
  if (picked.length === 0 || picked.length > MAX_REFERENCES) {
    throw new MediaJobError(`Pick 1–${MAX_REFERENCES} reference images`, 'INVALID_REFERENCES');
  }
  if (!picked.every((assetId) => getAsset(assetId)?.mimeType.startsWith('image/'))) {
    throw new MediaJobError('References must be images from your library', 'INVALID_REFERENCES');
  }
  return patchPersona(id, { reference_asset_ids: picked, status: 'active' });
}

/** Candidates for the look, from which the owner picks. They come as the job's pictures. */
export async function generateLooks(persona: Persona, count: unknown): Promise<MediaJob> {
  await requireFalKey();
  const fromReferences = persona.referenceAssetIds.length > 0;
  const prepared = prepareImageJob({
    modelId: fromReferences ? 'nano-banana-edit' : 'nano-banana',
    prompt: lookPrompt(persona, { fromReferences }),
    imageUrls: await personaReferenceUrls(persona, false),
    count: Number(count ?? 1),
    aspectRatio: '4:5',
  });
  const job = createJob(prepared, {
    folderId: persona.folderId,
    personaId: persona.id,
    source: 'persona',
    metadata: { purpose: 'look' },
  });
  startJob(job.id);
  return job;
}
