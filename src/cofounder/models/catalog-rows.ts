/** The catalog of the database's tables, with the built-in one filling what they leave out. */

import type { LlmCatalogModel } from '#common/api/preferences.ts';
import type { TableRow } from '#common/database.ts';
import {
  BUILT_IN_CATALOG,
  DEFAULT_PROFILE_ID,
  type LlmCatalog,
  type LlmProfile,
} from './built-in-catalog.ts';
import { isRetiredModelId, replaceRetiredModelId } from './model-ids.ts';

type ProviderRow = TableRow<'cofounder_llm_providers'>;
type ModelRow = TableRow<'cofounder_llm_models'>;
type ProfileRow = TableRow<'cofounder_llm_profiles'>;

/** Null when no provider is offered. */
export function catalogFromRows(
  providerRows: readonly ProviderRow[],
  modelRows: readonly ModelRow[],
  profileRows: readonly ProfileRow[],
): LlmCatalog | null {
  if (providerRows.length === 0) return null;
  const builtIn = BUILT_IN_CATALOG;
  const perProvider = <Value>(memberOf: (row: ProviderRow) => Value) =>
    Object.fromEntries(providerRows.map((row) => [row.id, memberOf(row)]));
  const modelsOf = (provider: string) =>
    modelRows.filter((row) => row.provider_id === provider && !isRetiredModelId(row.id));
  const profiles = profileRows.map(profileFromRow);
  const defaultProfile = profiles.find((profile) => profile.isDefault) ?? profiles[0];
  return {
    providers: providerRows.map((row) => row.id),
    providerLabels: perProvider(
      ({ id, label }) => label?.trim() || builtIn.providerLabels[id] || id,
    ),
    catalog: perProvider(({ id }) => {
      const models = modelsOf(id).map(modelFromRow);
      return models.length > 0 ? models : (builtIn.catalog[id] ?? []);
    }),
    defaults: perProvider(({ id }) => {
      const models = modelsOf(id);
      const { research = '', synthesis = '' } = builtIn.defaults[id] ?? {};
      return {
        research: models.findLast((row) => row.is_default_research)?.id ?? research,
        synthesis: models.findLast((row) => row.is_default_synthesis)?.id ?? synthesis,
      };
    }),
    docs: perProvider(({ id, docs_url }) => docs_url || builtIn.docs[id] || ''),
    profiles,
    defaultProfileId: defaultProfile?.id ?? DEFAULT_PROFILE_ID,
    source: 'db',
  };
}

function modelFromRow(row: ModelRow): LlmCatalogModel {
  const model = {
    id: row.id,
    label: row.label ?? row.id,
    supportsTools: Boolean(row.supports_tools),
  };
  return row.supports_thinking === null
    ? model
    : { ...model, supportsThinking: row.supports_thinking };
}

function profileFromRow(row: ProfileRow): LlmProfile {
  return {
    id: row.id,
    label: row.label ?? row.id,
    description: row.description ?? '',
    providerId: row.provider_id,
    researchModelId: replaceRetiredModelId(row.research_model_id),
    synthesisModelId: replaceRetiredModelId(row.synthesis_model_id),
    requiresByok: Boolean(row.requires_byok),
    isDefault: Boolean(row.is_default),
    enabled: true,
    sortOrder: row.sort_order ?? 0,
  };
}
