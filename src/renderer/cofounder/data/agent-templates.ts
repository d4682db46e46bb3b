import { agentTemplateRoutes } from '#common/api/agent-templates.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderChange, useCofounderQuery, useShownChange } from './requests.ts';

export const useAgentTemplates = () =>
  useCofounderQuery(cofounderKeys.agentTemplates, agentTemplateRoutes.listAgentTemplates, {});

export const useInstallAgentTemplate = () =>
  useShownChange(
    callCofounder(agentTemplateRoutes.installAgentTemplate),
    cofounderKeys.preferences,
    cofounderKeys.agentTemplates,
  );

export const usePublishAgentTemplate = () =>
  useCofounderChange(
    callCofounder(agentTemplateRoutes.publishAgentTemplate),
    cofounderKeys.agentTemplates,
  );
