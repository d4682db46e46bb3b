/** An owner's settings of the co-founder, read from one row with the same defaults for everybody. */

import type { ApiPreferences, CofounderPreferences } from '#common/cofounder-preferences.ts';
import { supabase } from '#server/database/client.ts';
import { type LlmCatalogSnapshot, loadLlmCatalog } from '../models/llm-catalog.ts';
import { mapPreferences } from './preference-fields.ts';

/** What every answer of the API carries: whether there is a key, never the key. */
export function sanitizePreferencesForApi(
  prefs: CofounderPreferences,
  { timezone }: { timezone: string | null },
): ApiPreferences {
  const { llmApiKeyEncrypted, ...shown } = prefs;
  return {
    ...shown,
    hasLlmApiKey: Boolean(llmApiKeyEncrypted),
    hasTimezone: Boolean(timezone),
  };
}

/**
 * The provider and models of the profile that the owner chose, `rawProfileId` being the row's own
 * `llm_profile`: a row without one keeps its models. The owner's own key pins them too.
 */
function applyProfileModels(
  prefs: CofounderPreferences,
  rawProfileId: unknown,
  catalog: LlmCatalogSnapshot,
): CofounderPreferences {
  const profileId = typeof rawProfileId === 'string' ? rawProfileId.trim() : '';
  if (!profileId || prefs.llmApiKeyEncrypted || catalog.source !== 'db') return prefs;
  const profile = catalog.profiles.find(({ id }) => id === profileId);
  if (!profile?.enabled || profile.requiresByok) return prefs;
  return {
    ...prefs,
    llmProfile: profile.id,
    llmProvider: profile.providerId,
    researchModel: profile.researchModelId,
    synthesisModel: profile.synthesisModelId,
  };
}

export async function withProfileModels(
  prefs: CofounderPreferences,
  rawProfileId: unknown,
): Promise<CofounderPreferences> {
  return applyProfileModels(prefs, rawProfileId, await loadLlmCatalog());
}

/** Null when the owner has no row. */
export async function loadCofounderPreferences(
  ownerEmail: string,
): Promise<CofounderPreferences | null> {
  const { data } = await supabase
    .from('cofounder_preferences')
    .select('*')
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return data && withProfileModels(mapPreferences(data), data.llm_profile);
}

export async function ensureCofounderPreferences(
  ownerEmail: string,
): Promise<CofounderPreferences> {
  const existing = await loadCofounderPreferences(ownerEmail);
  if (existing) return existing;
  // Never merged: somebody else may have made the row just now, switched off.
  const { data } = await supabase
    .from('cofounder_preferences')
    .upsert(
      { owner_email: ownerEmail, enabled: true },
      { onConflict: 'owner_email', ignoreDuplicates: true },
    )
    .select()
    .maybeSingle();
  if (data) return withProfileModels(mapPreferences(data), data.llm_profile);
  const createdByAnother = await loadCofounderPreferences(ownerEmail);
  if (createdByAnother) return createdByAnother;
  throw new Error(`The settings of ${ownerEmail} couldn't be made.`);
}
