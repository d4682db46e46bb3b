import { integrationRoutes, integrationHealthRoutes as routes } from '#common/api/integrations.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

/** Connections that need the owner. */
export const useIntegrationHealth = () =>
  useApiQuery(routes.listIntegrationHealth, {}, { staleTime: 30_000 });

export const useSnoozeIntegrationHealth = () =>
  useApiChange(routes.snoozeIntegrationHealth, routes);

export const useResolveIntegrationHealth = () =>
  useApiChange(routes.resolveIntegrationHealth, routes, integrationRoutes.listIntegrations);
