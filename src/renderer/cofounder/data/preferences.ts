import { useQueryClient } from '@tanstack/react-query';
import type { ApiPreferences } from '#cofounder/context/preferences.ts';
import type { buildLlmCatalogApiResponse } from '#cofounder/models/llm-catalog.ts';
import { apiSend } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery } from './requests.ts';

export type LlmCatalogReply = Awaited<ReturnType<typeof buildLlmCatalogApiResponse>>;

/** Null for an owner who hasn't saved any. */
export const usePreferences = () =>
  useCofounderQuery<ApiPreferences | null>(cofounderKeys.preferences, '/preferences');

export const useLlmCatalog = () =>
  useCofounderQuery<LlmCatalogReply>(cofounderKeys.llmCatalog, '/llm/models');

/** Members that are left out stay as they are stored. */
export const useUpdatePreferences = () =>
  usePreferencesChange((changes: Partial<ApiPreferences>) =>
    apiSend<ApiPreferences>('PUT', '/preferences', changes),
  );

export type LlmSettingsChange = {
  llmProvider: string;
  researchModel: string;
  synthesisModel: string;
  apiKey?: string;
  clearApiKey?: true;
};

export const useUpdateLlmSettings = () =>
  usePreferencesChange((changes: LlmSettingsChange) =>
    apiSend<ApiPreferences>('PUT', '/llm/settings', changes),
  );

/** The reply is what is stored now, so the pages show it without asking again. */
function usePreferencesChange<Changes>(send: (changes: Changes) => Promise<ApiPreferences>) {
  const queryClient = useQueryClient();
  return useCofounderChange(async (changes: Changes) => {
    const stored = await send(changes);
    queryClient.setQueryData(cofounderKeys.preferences, stored);
    return stored;
  }, cofounderKeys.llmCatalog);
}
