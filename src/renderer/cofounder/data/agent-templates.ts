import { agentTemplateRoutes as routes } from '#common/api/agent-templates.ts';
import { preferenceRoutes } from '#common/api/preferences.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

export const useAgentTemplates = () => useApiQuery(routes.listAgentTemplates, {});

export const useInstallAgentTemplate = () =>
  useApiChange(routes.installAgentTemplate, preferenceRoutes.getPreferences, routes);

export const usePublishAgentTemplate = () => useApiChange(routes.publishAgentTemplate, routes);
