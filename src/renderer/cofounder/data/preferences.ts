import { useMutation, useQueryClient } from '@tanstack/react-query';
import { onboardingRoutes } from '#common/api/onboarding.ts';
import { preferenceRoutes as routes } from '#common/api/preferences.ts';
import type { Route } from '#common/api/route.ts';
import type { ApiPreferences } from '#common/cofounder-preferences.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { apiQuery, reload, useApiQuery } from '#renderer/data/api/hooks.ts';

/** Null for an owner who hasn't saved any. */
export const usePreferences = () => useApiQuery(routes.getPreferences, {});

export const useLlmCatalog = () => useApiQuery(routes.getLlmModels, {});

export const useUpdatePreferences = () => usePreferencesChange(routes.upsertPreferences);

export const useUpdateLlmSettings = () => usePreferencesChange(routes.putLlmSettings);

/** The reply is what is stored now, so the pages show it without asking again. */
function usePreferencesChange<Changes extends object>(route: Route<Changes, ApiPreferences>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: (changes: Changes) => callApi(route, changes),
    onSuccess: async (stored) => {
      const { queryKey } = apiQuery(routes.getPreferences, {});
      // An answer that is still on its way may be older than the change.
      await queryClient.cancelQueries({ queryKey });
      queryClient.setQueryData(queryKey, stored);
      void reload(queryClient, routes.getLlmModels, onboardingRoutes.getNextSteps);
    },
  });
}
