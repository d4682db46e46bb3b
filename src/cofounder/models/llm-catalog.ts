/**
 * The providers, models and ready-made profiles that an owner may choose from, and the checks of what
 * is chosen.
 */

import { DEFAULT_LLM_PROVIDER } from '#common/llm-providers.ts';
import { config } from '#server/config/config.ts';
import { supabase } from '#server/database/client.ts';
import { BUILT_IN_CATALOG, type LlmCatalog, type LlmProfile } from './built-in-catalog.ts';
import { catalogFromRows } from './catalog-rows.ts';
import { replaceRetiredModelId } from './model-ids.ts';

export type LlmCatalogSnapshot = LlmCatalog & {
  /** Whether the operator's own key pays for a provider. */
  readonly platformAvailable: Readonly<Record<string, boolean>>;
};

const CACHE_TTL_MS = 60_000;

let cached: { snapshot: LlmCatalogSnapshot; loadedAt: number } | null = null;

/** The database's catalog when it lists any provider, else the built-in one. */
export async function loadLlmCatalog(): Promise<LlmCatalogSnapshot> {
  if (cached && Date.now() - cached.loadedAt < CACHE_TTL_MS) return cached.snapshot;
  const catalog = (await readStoredCatalog()) ?? BUILT_IN_CATALOG;
  const platformKeys = Object.entries(config.llmPlatformKeys);
  const snapshot = {
    ...catalog,
    platformAvailable: Object.fromEntries(platformKeys.map(([id, key]) => [id, key !== ''])),
  };
  cached = { snapshot, loadedAt: Date.now() };
  return snapshot;
}

export function invalidateLlmCatalogCache(): void {
  cached = null;
}

async function readStoredCatalog(): Promise<LlmCatalog | null> {
  const [providers, models, profiles] = await Promise.all([
    supabase.from('cofounder_llm_providers').select().eq('enabled', true).order('sort_order'),
    supabase.from('cofounder_llm_models').select().eq('enabled', true).order('sort_order'),
    supabase.from('cofounder_llm_profiles').select().eq('enabled', true).order('sort_order'),
  ]);
  return catalogFromRows(providers.data, models.data, profiles.data);
}

/** The profile with that id; without one, the default profile. */
export function findProfile(
  catalog: LlmCatalogSnapshot,
  profileId: string | null | undefined,
): LlmProfile | null {
  const id = profileId?.trim() || catalog.defaultProfileId;
  return catalog.profiles.find((profile) => profile.id === id) ?? null;
}

/** What the settings screen offers an owner with or without a key of their own. */
export async function buildLlmCatalogApiResponse(hasByok: boolean) {
  const catalog = await loadLlmCatalog();
  return {
    ...catalog,
    profiles: catalog.profiles.map((profile) => ({
      id: profile.id,
      label: profile.label,
      description: profile.description,
      provider: profile.providerId,
      researchModel: profile.researchModelId,
      synthesisModel: profile.synthesisModelId,
      requiresByok: profile.requiresByok,
      isDefault: profile.isDefault,
      /** Somebody's key can pay for it. */
      available:
        hasByok ||
        (!profile.requiresByok && catalog.platformAvailable[profile.providerId] === true),
    })),
  };
}

type LlmSettingsErrorCode =
  | 'INVALID_PROFILE'
  | 'INVALID_PROVIDER'
  | 'INVALID_MODEL'
  | 'BYOK_REQUIRED'
  | 'PROVIDER_UNAVAILABLE';

export class LlmSettingsError extends Error {
  override readonly name = 'LlmSettingsError';
  readonly code: LlmSettingsErrorCode;

  constructor(code: LlmSettingsErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export type LlmSelection = {
  provider: string;
  researchModel: string;
  synthesisModel: string;
  /** The profile that the choice came from. */
  profileId: string | null;
};

type LlmChoice = {
  llmProfile?: string | null;
  llmProvider?: string | null;
  researchModel?: string | null;
  synthesisModel?: string | null;
};

export type LlmPatch = LlmChoice & { apiKey?: string | null; clearApiKey?: boolean | null };

/** Whose key could pay: the stored one of the owner, or one that comes with the change. */
type KeyContext = { hasByok: boolean; incomingApiKey: boolean };

export type LlmPatchResult = LlmSelection & {
  /** The stored profile must go: the owner chose provider or models. */
  clearProfile: boolean;
  /** The stored key must go: it belongs to the provider that was left, and would be sent to another. */
  clearApiKey: boolean;
};

function profileToSelection(profile: LlmProfile): LlmSelection {
  return {
    provider: profile.providerId,
    researchModel: profile.researchModelId,
    synthesisModel: profile.synthesisModelId,
    profileId: profile.id,
  };
}

/** The models of a profile, or of an explicit choice. */
export async function resolveLlmSelection(input: LlmChoice): Promise<LlmSelection> {
  const catalog = await loadLlmCatalog();
  if (input.llmProfile) return profileToSelection(requireProfile(catalog, input.llmProfile));
  const provider = input.llmProvider || DEFAULT_LLM_PROVIDER;
  assertProviderEnabled(catalog, provider);
  const defaults = catalog.defaults[provider];
  const selection = {
    provider,
    researchModel: replaceRetiredModelId(input.researchModel?.trim() || defaults?.research || ''),
    synthesisModel: replaceRetiredModelId(
      input.synthesisModel?.trim() || defaults?.synthesis || '',
    ),
    profileId: null,
  };
  assertModelsInCatalog(catalog, selection);
  return selection;
}

/** Checks a change of an owner's model settings; raises `LlmSettingsError` with what is wrong. */
export async function validateLlmPatch(
  patch: LlmPatch,
  current: LlmChoice & { hasByok: boolean },
  context: KeyContext,
): Promise<LlmPatchResult> {
  const catalog = await loadLlmCatalog();
  const storedProvider = current.llmProvider || DEFAULT_LLM_PROVIDER;
  const bringsKey = Boolean(patch.apiKey?.trim());
  /** A stored key pays only for the provider that it was stored for. */
  const keysFor = (provider: string): KeyContext => ({
    hasByok: !patch.clearApiKey && (bringsKey || (current.hasByok && provider === storedProvider)),
    incomingApiKey: context.incomingApiKey,
  });
  const accept = (selection: LlmSelection, clearProfile: boolean): LlmPatchResult => ({
    ...selection,
    clearProfile,
    clearApiKey: current.hasByok && !bringsKey && selection.provider !== storedProvider,
  });
  const acceptProfile = (profile: LlmProfile) => {
    const keys = keysFor(profile.providerId);
    assertProfileAccess(profile, keys);
    assertProviderResolvable(profile.providerId, keys, catalog);
    return accept(profileToSelection(profile), false);
  };

  if (patch.llmProfile) {
    const profile = requireProfile(catalog, patch.llmProfile);
    const accepted = acceptProfile(profile);
    assertModelsInCatalog(catalog, accepted);
    return accepted;
  }

  const stored: LlmSelection = {
    provider: storedProvider,
    researchModel: replaceRetiredModelId(current.researchModel ?? ''),
    synthesisModel: replaceRetiredModelId(current.synthesisModel ?? ''),
    profileId: current.llmProfile || null,
  };
  const { llmProvider, researchModel, synthesisModel } = patch;
  if ([llmProvider, researchModel, synthesisModel].some((member) => member !== undefined)) {
    const selection = {
      provider: llmProvider ?? stored.provider,
      researchModel: replaceRetiredModelId(researchModel ?? stored.researchModel),
      synthesisModel: replaceRetiredModelId(synthesisModel ?? stored.synthesisModel),
      profileId: null,
    };
    assertProviderEnabled(catalog, selection.provider);
    assertModelsInCatalog(catalog, selection);
    assertProviderResolvable(selection.provider, keysFor(selection.provider), catalog);
    return accept(selection, true);
  }

  const storedProfile = stored.profileId ? findProfile(catalog, stored.profileId) : null;
  if (storedProfile) return acceptProfile(storedProfile);
  assertProviderResolvable(stored.provider, keysFor(stored.provider), catalog);
  return accept(stored, false);
}

function requireProfile(catalog: LlmCatalogSnapshot, profileId: string): LlmProfile {
  const profile = findProfile(catalog, profileId);
  if (profile) return profile;
  throw new LlmSettingsError('INVALID_PROFILE', `Unknown LLM profile '${profileId}'.`);
}

function assertProviderEnabled(catalog: LlmCatalogSnapshot, provider: string): void {
  if (catalog.providers.includes(provider)) return;
  throw new LlmSettingsError('INVALID_PROVIDER', `Unknown LLM provider '${provider}'.`);
}

function assertModelInCatalog(
  catalog: LlmCatalogSnapshot,
  provider: string,
  modelId: string,
): void {
  if (catalog.catalog[provider]?.some((model) => model.id === modelId)) return;
  throw new LlmSettingsError(
    'INVALID_MODEL',
    `Unknown model '${modelId}' for provider '${provider}'.`,
  );
}

function assertModelsInCatalog(catalog: LlmCatalogSnapshot, selection: LlmSelection): void {
  assertModelInCatalog(catalog, selection.provider, selection.researchModel);
  assertModelInCatalog(catalog, selection.provider, selection.synthesisModel);
}

function assertProfileAccess(profile: LlmProfile, keys: KeyContext): void {
  if (!profile.requiresByok || keys.hasByok || keys.incomingApiKey) return;
  throw new LlmSettingsError(
    'BYOK_REQUIRED',
    `Profile '${profile.label}' requires a BYOK API key for ${profile.providerId}.`,
  );
}

function assertProviderResolvable(
  provider: string,
  keys: KeyContext,
  catalog: LlmCatalogSnapshot,
): void {
  if (catalog.platformAvailable[provider] || keys.hasByok || keys.incomingApiKey) return;
  throw new LlmSettingsError(
    'PROVIDER_UNAVAILABLE',
    `Provider '${provider}' is not available without a BYOK API key.`,
  );
}
