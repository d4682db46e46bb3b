/** The shared recipes for specialists: browsing them, using one, and sharing one's own. */

import type { AgentTemplate, agentTemplateRoutes } from '#common/api/agent-templates.ts';
import { asArray, asRecord, trimmedText } from '#common/loose-values.ts';
import type { Handler } from '#server/api/area.ts';
import { limitOf, ownerOf } from '#server/api/requests.ts';
import { error, ok } from '#server/http.ts';
import {
  getTemplateBySlug,
  installTemplateForOwner,
  listPublicTemplates,
  publishTemplate,
  slugOf,
} from '../agents/agent-templates.ts';
import { canonicalizeSpecialistAgentId } from '../preferences/specialist-agents.ts';

const TEMPLATES = 50;
const MAX_TEMPLATES = 100;

export const listAgentTemplates: Handler<typeof agentTemplateRoutes.listAgentTemplates> = async (
  c,
  { solution, limit },
) => {
  const templates = await listPublicTemplates({
    solution: trimmedText(solution),
    limit: limitOf(limit, TEMPLATES, MAX_TEMPLATES),
  });
  return ok(c, { count: templates.length, templates: templates.map(withoutAddress) });
};

export const getAgentTemplate: Handler<typeof agentTemplateRoutes.getAgentTemplate> = async (
  c,
  { slug },
) => {
  const template = await findPublic(slug);
  if (!template) return error(c, 'NOT_FOUND', 'Template not found', 404);
  return ok(c, { template: withoutAddress(template) });
};

export const installAgentTemplate: Handler<
  typeof agentTemplateRoutes.installAgentTemplate
> = async (c, { slug, appIds }) => {
  const template = await findPublic(slug);
  if (!template) return error(c, 'NOT_FOUND', 'Template not found', 404);
  const apps = Array.isArray(appIds) ? appIds.flatMap((id) => trimmedText(id) ?? []) : undefined;
  return ok(c, await installTemplateForOwner({ ownerEmail: ownerOf(c), template, appIds: apps }));
};

export const publishAgentTemplate: Handler<
  typeof agentTemplateRoutes.publishAgentTemplate
> = async (c, given) => {
  const [name, title, agent] = [given.slug, given.title, given.baseAgentId].map(trimmedText);
  if (!name || !title || !agent) {
    return error(c, 'BAD_REQUEST', 'slug, title, and baseAgentId are required', 400);
  }
  const baseAgentId = canonicalizeSpecialistAgentId(agent);
  if (!baseAgentId) return error(c, 'BAD_REQUEST', 'Invalid baseAgentId', 400);
  const slug = slugOf(name);
  if (!slug) return error(c, 'BAD_REQUEST', 'Invalid slug', 400);
  const template = await publishTemplate({
    ownerEmail: ownerOf(c),
    slug,
    title,
    baseAgentId,
    authorName: trimmedText(given.authorName),
    description: trimmedText(given.description) ?? '',
    solution: trimmedText(given.solution) ?? 'Growth',
    instructions: trimmedText(given.instructions) ?? '',
    config: asRecord(given.config) ?? {},
    suggestedIntegrations: asArray(given.suggestedIntegrations).map(String),
    suggestedTriggers: asRecord(given.suggestedTriggers) ?? {},
    isPublic: given.isPublic !== false,
  });
  if (template) return ok(c, { template }, 201);
  const message = `Somebody else has shared a template as "${slug}". Choose another name.`;
  return error(c, 'SLUG_TAKEN', message, 409);
};

async function findPublic(slug: unknown): Promise<AgentTemplate | null> {
  const template = await getTemplateBySlug(String(slug).trim());
  return template?.isPublic ? template : null;
}

/** Its author's name is there for all to see, the address is not. */
const withoutAddress = (template: AgentTemplate): AgentTemplate => ({
  ...template,
  authorEmail: null,
});
