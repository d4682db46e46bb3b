/** The owner's personas for the co-founder, wherever videos are made. */

import { normalizeEmail } from '#common/email.ts';
import type { Persona } from '#common/persona.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { ownerStudio } from '#server/owner-studio.ts';
import { personaFromRow } from './persona.ts';

/** Null where the hosted service keeps them. */
export const localPersonas = async (ownerEmail: string): Promise<Persona[] | null> =>
  (await ownerStudio()?.ugcPersonas({ ownerEmail })) ?? null;

/** The oldest first. */
async function loadPersonas(ownerEmail: string): Promise<Persona[]> {
  const local = await localPersonas(ownerEmail);
  if (local) return local;
  const { data } = await supabase
    .from('ugc_personas')
    .select('*')
    .eq('owner_email', normalizeEmail(ownerEmail))
    .order('created_at');
  return data.map(personaFromRow);
}

export const getPersona = async (ownerEmail: string, personaId: string): Promise<Persona | null> =>
  (await loadPersonas(ownerEmail)).find(({ id }) => id === personaId) ?? null;

/** Those who have a look and so can be filmed; without `appIds` for any app. */
export async function listReadyPersonas(
  ownerEmail: string,
  appIds?: readonly string[],
): Promise<Persona[]> {
  const personas = await loadPersonas(ownerEmail);
  return personas.filter(
    (persona) =>
      persona.status === 'active' &&
      persona.referenceAssetIds.length > 0 &&
      (!appIds || persona.appId === null || appIds.includes(persona.appId)),
  );
}

const SIGNED_SECONDS = 7200;
const MAX_LOOK_IMAGES = 6;

/** Where the models find the look, in its order; files that are gone are left out. */
export async function referenceUrls(persona: Persona): Promise<string[]> {
  const ids = [...new Set(persona.referenceAssetIds.slice(0, MAX_LOOK_IMAGES))].filter((id) => id);
  const { data: assets } = await supabase
    .from('social_media_assets')
    .select('id, storage_key')
    .in('id', ids);
  const keys = ids.flatMap((id) => assets.find((asset) => asset.id === id)?.storage_key ?? []);
  if (keys.length === 0) return [];
  const { data: signed, error } = await supabase.storage
    .from(config.socialMediaBucket)
    .createSignedUrls(keys, SIGNED_SECONDS);
  if (error) throw error;
  return keys.flatMap((key) => signed.find(({ path }) => path === key)?.signedUrl || []);
}
