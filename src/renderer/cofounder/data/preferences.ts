import { useQueryClient } from '@tanstack/react-query';
import { preferenceRoutes } from '#common/api/preferences.ts';
import type { Route } from '#common/api/route.ts';
import type { ApiPreferences } from '#common/cofounder-preferences.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { queryKeyOf, useCofounderChange, useCofounderQuery } from './requests.ts';

/** Null for an owner who hasn't saved any. */
export const usePreferences = () =>
  useCofounderQuery(cofounderKeys.preferences, preferenceRoutes.getPreferences, {});

export const useLlmCatalog = () =>
  useCofounderQuery(cofounderKeys.llmCatalog, preferenceRoutes.getLlmModels, {});

export const useUpdatePreferences = () => usePreferencesChange(preferenceRoutes.upsertPreferences);

export const useUpdateLlmSettings = () => usePreferencesChange(preferenceRoutes.putLlmSettings);

/** The reply is what is stored now, so the pages show it without asking again. */
function usePreferencesChange<Changes extends object>(route: Route<Changes, ApiPreferences>) {
  const queryClient = useQueryClient();
  return useCofounderChange(async (changes: Changes) => {
    const stored = await callCofounder(route)(changes);
    const key = queryKeyOf(cofounderKeys.preferences, preferenceRoutes.getPreferences, {});
    // An answer that is still on its way may be older than the change.
    await queryClient.cancelQueries({ queryKey: key });
    queryClient.setQueryData(key, stored);
    return stored;
  }, cofounderKeys.llmCatalog);
}
