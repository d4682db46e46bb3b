/** Reading and changing the owner's settings of the co-founder, its models among them. */

import { randomBytes } from 'node:crypto';
import type { preferenceRoutes } from '#common/api/preferences.ts';
import type { ApiPreferences } from '#common/cofounder-preferences.ts';
import {
  DatabaseError,
  type NewRow,
  type RowChanges,
  type TableRow,
  unlessRefused,
} from '#common/database.ts';
import { isLlmProviderId } from '#common/llm-providers.ts';
import { type LooseRecord, trimmedText } from '#common/loose-values.ts';
import type { Given, Handler } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type Reply, type ServerContext } from '#server/http.ts';
import { optional } from '#server/optional.ts';
import { encryptApiKey } from '#server/secret-vault.ts';
import { giveRefusedRunsAnotherTry } from '../automation/runs-of-today.ts';
import { refusalOfKey } from '../models/key-check.ts';
import {
  buildLlmCatalogApiResponse,
  type LlmPatch,
  type LlmPatchResult,
  LlmSettingsError,
  validateLlmPatch,
} from '../models/llm-catalog.ts';
import { answeringModel } from '../models/llm-providers.ts';
import { changedColumns, mapPreferences } from '../preferences/preference-fields.ts';
import { sanitizePreferencesForApi, withProfileModels } from '../preferences/preferences.ts';

const TABLE = 'cofounder_preferences';

/** Hosted databases of earlier versions lack some or all of these: the other settings are saved then. */
const LATER_COLUMNS = [/^specialist_agents$/, /^alerts_/, /^(?:specialist_agents$|alerts_)/];

type Row = TableRow<typeof TABLE>;
type Patch = RowChanges<typeof TABLE>;

export const getPreferences: Handler<typeof preferenceRoutes.getPreferences> = async (c) => {
  const row = await readRow(ownerOf(c));
  return row ? replyWith(c, row) : ok(c, null);
};

/** Fields with values that they can't have are left out; the others are saved. */
export const upsertPreferences: Handler<typeof preferenceRoutes.upsertPreferences> = async (
  c,
  given,
) => {
  const ownerEmail = ownerOf(c);
  const stored = await readRow(ownerEmail);
  const changes = patchFrom(given, stored ?? {});
  if (stored && Object.keys(changes).length === 0) return replyWith(c, stored);

  const patch = { ...changes, owner_email: ownerEmail };
  for (const attempt of [patch, ...LATER_COLUMNS.map((columns) => without(patch, columns))]) {
    const written = await unlessRefused('no such column', writeRow(attempt));
    if (written) return replyWith(c, written);
  }
  throw new DatabaseError({ message: `${TABLE} lacks columns that every version has` });
};

export const getLlmModels: Handler<typeof preferenceRoutes.getLlmModels> = async (c) => {
  const row = await readRow(ownerOf(c));
  const offered = await buildLlmCatalogApiResponse(Boolean(row?.llm_api_key_encrypted));
  return ok(c, { ...offered, answering: answeringModel(mapPreferences(row ?? {})) });
};

export const putLlmSettings: Handler<typeof preferenceRoutes.putLlmSettings> = async (c, given) => {
  const ownerEmail = ownerOf(c);
  const row = await readRow(ownerEmail);
  const { apiKey, clearApiKey, ...choice } = llmPatchFrom(given);
  const prefs = mapPreferences(row ?? {});
  const hasByok = Boolean(prefs.llmApiKeyEncrypted);

  let accepted: LlmPatchResult;
  try {
    accepted = await validateLlmPatch(
      { ...choice, apiKey, clearApiKey },
      // Without a profile of its own the row keeps its models, so the default one doesn't count.
      { ...prefs, llmProfile: trimmedText(row?.llm_profile), hasByok },
      { hasByok, incomingApiKey: Boolean(apiKey) },
    );
  } catch (refusal) {
    if (refusal instanceof LlmSettingsError) return error(c, refusal.code, refusal.message, 400);
    throw refusal;
  }

  const sealedKey = apiKey ? encryptApiKey(apiKey) : null;
  if (apiKey && !sealedKey) {
    const message = 'Server cannot store API keys securely (COFOUNDER_CREDENTIALS_SECRET missing).';
    return error(c, 'NOT_CONFIGURED', message, 503);
  }
  const refusal =
    apiKey &&
    isLlmProviderId(accepted.provider) &&
    (await refusalOfKey(accepted.provider, apiKey, accepted.researchModel));
  if (refusal) return error(c, 'KEY_REFUSED', refusal, 400);
  const isKeyChanged = Boolean(sealedKey || clearApiKey || accepted.clearApiKey);
  const written = await writeRow({
    owner_email: ownerEmail,
    llm_provider: accepted.provider,
    research_model: accepted.researchModel,
    synthesis_model: accepted.synthesisModel,
    ...((accepted.clearProfile || accepted.profileId) && { llm_profile: accepted.profileId }),
    ...(isKeyChanged && { llm_api_key_encrypted: sealedKey }),
  });
  if (isKeyChanged) {
    await optional('briefings of the old key', undefined, giveRefusedRunsAnotherTry(ownerEmail));
  }
  return replyWith(c, written);
};

async function replyWith(c: ServerContext, row: Row): Promise<Reply<ApiPreferences>> {
  const prefs = await withProfileModels(mapPreferences(row), row.llm_profile);
  return ok(c, sanitizePreferencesForApi(prefs, row));
}

async function readRow(ownerEmail: string): Promise<Row | null> {
  const { data } = await supabase
    .from(TABLE)
    .select('*')
    .eq('owner_email', ownerEmail)
    .maybeSingle();
  return data;
}

async function writeRow(row: NewRow<typeof TABLE>): Promise<Row> {
  const { data } = await supabase
    .from(TABLE)
    .upsert(row, { onConflict: 'owner_email' })
    .select()
    .single();
  return data;
}

const without = <Fields extends object>(fields: Fields, columns: RegExp): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([column]) => !columns.test(column))) as Fields;

function patchFrom(change: LooseRecord, stored: LooseRecord): Patch {
  const patch = changedColumns(change);
  if (patch.public_diary_enabled && !stored.public_diary_slug) {
    patch.public_diary_slug = generateDiarySlug();
  }
  // The owner's key belongs to the provider that is left, and would be sent to the new one.
  const isNewProvider =
    patch.llm_provider && patch.llm_provider !== mapPreferences(stored).llmProvider;
  if (isNewProvider && stored.llm_api_key_encrypted) patch.llm_api_key_encrypted = null;
  return patch;
}

/** Only members that the request has: each counts as a choice, also an empty one. */
function llmPatchFrom(body: Given<typeof preferenceRoutes.putLlmSettings>): LlmPatch {
  const choice = (['llmProfile', 'llmProvider', 'researchModel', 'synthesisModel'] as const)
    .filter((name) => body[name] !== undefined)
    .map((name) => [name, trimmedText(body[name])]);
  return {
    ...Object.fromEntries(choice),
    apiKey: trimmedText(body.apiKey),
    clearApiKey: body.clearApiKey === true,
  };
}

/** Public, so it tells nothing about the owner. */
function generateDiarySlug(): string {
  return randomBytes(9).toString('base64url');
}
