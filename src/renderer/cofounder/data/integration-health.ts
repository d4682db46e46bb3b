import { integrationHealthRoutes } from '#common/api/integrations.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

/** Connections that need the owner. */
export const useIntegrationHealth = () =>
  useCofounderQuery(
    cofounderKeys.integrationHealth,
    integrationHealthRoutes.listIntegrationHealth,
    {},
    { staleTime: 30_000 },
  );

export const useSnoozeIntegrationHealth = () =>
  useShownChange(
    callCofounder(integrationHealthRoutes.snoozeIntegrationHealth),
    cofounderKeys.integrationHealth,
  );

export const useResolveIntegrationHealth = () =>
  useShownChange(
    callCofounder(integrationHealthRoutes.resolveIntegrationHealth),
    cofounderKeys.integrationHealth,
    cofounderKeys.integrations,
  );
