/** Which specialists an owner has installed, and which of them take part in a run. */

import type { SpecialistAgentId, SpecialistAgentInstall } from '#common/cofounder-preferences.ts';
import { asArray, asRecord, type LooseRecord, trimmedText } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import {
  LEGACY_AGENT_ID_MAP,
  SPECIALIST_AGENT_REGISTRY,
  type SpecialistAgentDefinition,
} from './specialist-registry.ts';

export type EnabledSpecialistAgent = SpecialistAgentInstall & {
  definition: SpecialistAgentDefinition;
};

export function canonicalizeSpecialistAgentId(raw: unknown): SpecialistAgentId | null {
  if (typeof raw !== 'string') return null;
  if (Object.hasOwn(SPECIALIST_AGENT_REGISTRY, raw)) return raw as SpecialistAgentId;
  return Object.hasOwn(LEGACY_AGENT_ID_MAP, raw) ? (LEGACY_AGENT_ID_MAP[raw] ?? null) : null;
}

/** One entry for each agent, whatever was stored. */
export function normalizeSpecialistAgents(raw: unknown): SpecialistAgentInstall[] {
  const installs = new Map<SpecialistAgentId, SpecialistAgentInstall>();
  for (const entry of Array.isArray(raw) ? raw : []) {
    const install = readInstall(asRecord(entry) ?? {});
    if (!install) continue;
    const earlier = installs.get(install.id);
    installs.set(install.id, earlier ? merged(earlier, install) : install);
  }
  return [...installs.values()];
}

function readInstall(entry: LooseRecord): SpecialistAgentInstall | null {
  const id = canonicalizeSpecialistAgentId(entry.id);
  if (!id) return null;
  const definition = SPECIALIST_AGENT_REGISTRY[id];
  const { installedAt, profileImageUrl } = entry;
  const image = typeof profileImageUrl === 'string' ? profileImageUrl.trim() : '';
  const appIds = Array.isArray(entry.appIds)
    ? entry.appIds.map((appId) => String(appId ?? '').trim()).filter(Boolean)
    : [];
  const level = Number(entry.maxAutopilotLevel);
  const config = asRecord(entry.config);
  return {
    id,
    enabled: definition.status === 'available' && Boolean(entry.enabled ?? true),
    installedAt: typeof installedAt === 'string' ? installedAt : null,
    profileImageUrl: image || definition.profileImageUrl,
    ...(appIds.length > 0 && { appIds }),
    ...([0, 1, 2, 3, 4].includes(level) && { maxAutopilotLevel: level }),
    ...(config && { config }),
  };
}

function merged(
  earlier: SpecialistAgentInstall,
  later: SpecialistAgentInstall,
): SpecialistAgentInstall {
  const appIds = new Set([...(earlier.appIds ?? []), ...(later.appIds ?? [])]);
  return {
    ...later,
    ...earlier,
    enabled: earlier.enabled || later.enabled,
    installedAt: earlier.installedAt ?? later.installedAt,
    profileImageUrl: earlier.profileImageUrl ?? later.profileImageUrl,
    ...(appIds.size > 0 && { appIds: [...appIds] }),
    ...((earlier.config || later.config) && { config: { ...earlier.config, ...later.config } }),
  };
}

/** Without an app id, those of every app. */
export function getEnabledSpecialistAgents(
  installs: readonly SpecialistAgentInstall[] | null | undefined,
  appId?: string | null,
): EnabledSpecialistAgent[] {
  const runsForApp = ({ appIds = [] }: SpecialistAgentInstall) =>
    !appId || appIds.length === 0 || appIds.includes(appId);
  return (installs ?? [])
    .filter((install) => install.enabled && runsForApp(install))
    .map((install) => ({ ...install, definition: SPECIALIST_AGENT_REGISTRY[install.id] }))
    .filter(({ definition }) => definition.status === 'available');
}

/** What a specialist's prompt begins with. */
export function formatSpecialistAgentWorkerBrief({
  definition,
  maxAutopilotLevel = definition.defaultAutopilotLevel,
}: Pick<EnabledSpecialistAgent, 'definition' | 'maxAutopilotLevel'>): string {
  const bullets = (items: readonly string[]) => items.map((item) => `\n- ${item}`).join('');
  const joined = (items: readonly string[], none: string) => items.join(', ') || none;
  return [
    `Agent: ${definition.title} (${definition.id})`,
    `Role: ${definition.summary}`,
    `Remit:${bullets(definition.remit)}`,
    `Required integrations: ${joined(definition.requiredIntegrations, 'none')}`,
    `Optional integrations: ${joined(definition.optionalIntegrations, 'none')}`,
    `Relevant data/tools: ${joined(definition.tools, 'none yet')}`,
    `Autopilot cap for this specialist: Level ${maxAutopilotLevel}.`,
    `Guardrails:${bullets(definition.guardrails)}`,
  ].join('\n');
}

/** What the owner wrote to a specialist, and the services that it is to prefer; empty for neither. */
export function formatOwnersWishes({ config }: Pick<SpecialistAgentInstall, 'config'>): string {
  const instructions = trimmedText(config?.instructions);
  const services = asArray(config?.connectors).map((id) => providerLabel(String(id)));
  return [
    ...(instructions ? [`## What the owner told you\n${instructions}`] : []),
    ...(services.length > 0
      ? [`Where one of these services fits, the owner wants you to use it: ${services.join(', ')}.`]
      : []),
  ].join('\n\n');
}

/** Goes with a question that the owner asks one specialist. */
export function formatSpecialistTurn(
  id: SpecialistAgentId,
  installs: readonly SpecialistAgentInstall[],
): string {
  const { title, summary } = SPECIALIST_AGENT_REGISTRY[id];
  const wishes = formatOwnersWishes(installs.find((install) => install.id === id) ?? {});
  return [`[The owner asks you as the ${title}: ${summary}]`, wishes].filter(Boolean).join('\n\n');
}
