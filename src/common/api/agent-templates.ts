/** Recipes for specialists that owners share with each other. */

import type { SpecialistAgentId, SpecialistAgentInstall } from '../cofounder-preferences.ts';
import type { LooseRecord } from '../loose-values.ts';
import { coreRoute } from './route.ts';

export type AgentTemplate = {
  id: string;
  slug: string;
  title: string;
  description: string;
  /** The section of the catalogue. */
  solution: string;
  baseAgentId: SpecialistAgentId;
  instructions: string;
  config: LooseRecord;
  suggestedIntegrations: string[];
  suggestedTriggers: LooseRecord;
  isPublic: boolean;
  isOfficial: boolean;
  authorEmail: string | null;
  authorName: string | null;
  useCount: number;
  createdAt: string;
  updatedAt: string;
};

type TemplateToPublish = Pick<AgentTemplate, 'slug' | 'title' | 'baseAgentId'> &
  Partial<
    Pick<
      AgentTemplate,
      | 'description'
      | 'solution'
      | 'instructions'
      | 'config'
      | 'suggestedIntegrations'
      | 'suggestedTriggers'
      | 'isPublic'
      | 'authorName'
    >
  >;

export type TemplateUse = { agentId: SpecialistAgentId; install: SpecialistAgentInstall };

export const agentTemplateRoutes = {
  listAgentTemplates: coreRoute<
    { solution?: string; limit?: number },
    { count: number; templates: AgentTemplate[] }
  >()('GET', '/cofounder/agent-templates'),
  publishAgentTemplate: coreRoute<TemplateToPublish, { template: AgentTemplate }>()(
    'POST',
    '/cofounder/agent-templates',
  ),
  getAgentTemplate: coreRoute<{ slug: string }, { template: AgentTemplate }>()(
    'GET',
    '/cofounder/agent-templates/:slug',
  ),
  /** Installs its agent, in place of the one that the owner has. */
  installAgentTemplate: coreRoute<{ slug: string; appIds?: string[] }, TemplateUse>()(
    'POST',
    '/cofounder/agent-templates/:slug/use',
  ),
};
