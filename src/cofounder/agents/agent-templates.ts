/** The catalogue of shared recipes for specialists, one for all owners. */

import type { AgentTemplate, TemplateUse } from '#common/api/agent-templates.ts';
import { camelCased } from '#common/camel-cased.ts';
import type { SpecialistAgentInstall } from '#common/cofounder-preferences.ts';
import { type TableRow, unlessRefused } from '#common/database.ts';
import { asArray, fieldsOf, trimmedText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { supabase } from '#server/database/client.ts';
import { ensureCofounderPreferences } from '../preferences/preferences.ts';
import { canonicalizeSpecialistAgentId } from '../preferences/specialist-agents.ts';
import { LEGACY_AGENT_ID_MAP } from '../preferences/specialist-registry.ts';

const TABLE = 'cofounder_agent_templates';

const MAX_SLUG_CHARS = 80;
const MAX_TITLE_CHARS = 120;
const MAX_DESCRIPTION_CHARS = 2000;
const MAX_SOLUTION_CHARS = 40;
const MAX_INSTRUCTIONS_CHARS = 8000;
const TEMPLATES = 50;

const templates = () => supabase.from(TABLE);

/** The official ones first, then those that are used most. */
export async function listPublicTemplates({
  solution,
  limit = TEMPLATES,
}: {
  solution?: string | null;
  limit?: number;
} = {}): Promise<AgentTemplate[]> {
  const listed = templates().select().eq('is_public', true);
  if (solution) listed.eq('solution', solution);
  const { data } = await listed
    .order('is_official', { ascending: false })
    .order('use_count', { ascending: false })
    .limit(limit);
  return data.map(templateOf);
}

/** Also one that isn't public. */
export async function getTemplateBySlug(slug: string): Promise<AgentTemplate | null> {
  const { data } = await templates().select().eq('slug', slug).maybeSingle();
  return data && templateOf(data);
}

type TemplateToPublish = Omit<
  AgentTemplate,
  'id' | 'isOfficial' | 'authorEmail' | 'useCount' | 'createdAt' | 'updatedAt'
> & { ownerEmail: string };

/** Takes the place of the owner's own template of that name; null when it is somebody else's. */
export async function publishTemplate(template: TemplateToPublish): Promise<AgentTemplate | null> {
  const { ownerEmail, authorName } = template;
  const row = {
    slug: slugOf(template.slug),
    title: cutText(template.title, MAX_TITLE_CHARS),
    description: cutText(template.description, MAX_DESCRIPTION_CHARS),
    solution: cutText(template.solution, MAX_SOLUTION_CHARS) || 'Growth',
    base_agent_id: template.baseAgentId,
    instructions: cutText(template.instructions, MAX_INSTRUCTIONS_CHARS),
    config: template.config,
    suggested_integrations: template.suggestedIntegrations,
    suggested_triggers: template.suggestedTriggers,
    is_public: template.isPublic,
    is_official: false,
    author_email: ownerEmail,
    author_name: authorName || (ownerEmail.split('@')[0] ?? ownerEmail),
  };
  const made = await unlessRefused('there already', templates().insert(row).select().single());
  if (made) return templateOf(made.data);
  const { data } = await templates()
    .update(row)
    .eq('slug', row.slug)
    .eq('author_email', ownerEmail)
    .select()
    .maybeSingle();
  return data && templateOf(data);
}

/** Empty when nothing of the name can stand in an address. */
export const slugOf = (name: string): string =>
  name
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, MAX_SLUG_CHARS);

/** Installs the template's agent, in place of the one that the owner has. */
export async function installTemplateForOwner({
  ownerEmail,
  template,
  appIds,
}: {
  ownerEmail: string;
  template: AgentTemplate;
  appIds?: string[] | undefined;
}): Promise<TemplateUse> {
  const { baseAgentId: agentId, suggestedTriggers: triggers } = template;
  const install: SpecialistAgentInstall = {
    id: agentId,
    enabled: true,
    installedAt: new Date().toISOString(),
    profileImageUrl: null,
    ...(appIds && { appIds }),
    config: {
      ...template.config,
      instructions: template.instructions,
      templateId: template.id,
      templateSlug: template.slug,
      triggers: {
        scheduleCrons: asArray(triggers.scheduleCrons),
        signalKinds: asArray(triggers.signalKinds),
        timezone: trimmedText(triggers.timezone) ?? 'UTC',
      },
      connectors: template.suggestedIntegrations,
    },
  };
  await ensureCofounderPreferences(ownerEmail);
  const formerIds = Object.entries(LEGACY_AGENT_ID_MAP).filter(([, id]) => id === agentId);
  await supabase.rpc('install_cofounder_agent', {
    p_owner_email: ownerEmail,
    p_replaced: [agentId, ...formerIds.map(([id]) => id)],
    p_install: install,
  });
  await supabase.rpc('increment_agent_template_use_count', { p_template_id: template.id });
  return { agentId, install };
}

const templateOf = (row: TableRow<typeof TABLE>): AgentTemplate => ({
  ...camelCased(row),
  description: row.description ?? '',
  solution: row.solution ?? 'Growth',
  baseAgentId: canonicalizeSpecialistAgentId(row.base_agent_id) ?? 'aso',
  instructions: row.instructions ?? '',
  config: fieldsOf(row.config),
  suggestedIntegrations: row.suggested_integrations ?? [],
  suggestedTriggers: fieldsOf(row.suggested_triggers),
  isPublic: row.is_public !== false,
  isOfficial: row.is_official ?? false,
});
