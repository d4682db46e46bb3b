/** The specialists that the owner has installed, and what they were told. */

import type { SpecialistAgentId, SpecialistAgentInstall } from '#common/cofounder-preferences.ts';
import { asArray, type LooseRecord } from '#common/loose-values.ts';
import { usePreferences, useUpdatePreferences } from '../../data/preferences.ts';

/** Every save sends the whole list, so the next one waits until the last has come back. */
export function useAgentInstalls() {
  const query = usePreferences();
  const { mutateAsync, isPending, error } = useUpdatePreferences();
  const installs = query.data?.specialistAgents ?? [];
  return {
    query,
    installs,
    isSaving: isPending,
    error,
    /** In place of the agent's earlier install. */
    save: (install: SpecialistAgentInstall) =>
      mutateAsync({ specialistAgents: withInstall(installs, install) }),
  };
}

export const withInstall = (
  installs: readonly SpecialistAgentInstall[],
  install: SpecialistAgentInstall,
): SpecialistAgentInstall[] => [...installs.filter(({ id }) => id !== install.id), install];

/** One that was only switched off comes back as it was. */
export const installAgain = (
  installs: readonly SpecialistAgentInstall[],
  agentId: SpecialistAgentId,
): SpecialistAgentInstall => ({
  ...(installs.find(({ id }) => id === agentId) ?? newInstall(agentId)),
  enabled: true,
});

export const newInstall = (id: SpecialistAgentId): SpecialistAgentInstall => ({
  id,
  enabled: true,
  installedAt: new Date().toISOString(),
  profileImageUrl: null,
  config: { instructions: '', triggers: { scheduleCrons: [], signalKinds: [] } },
});

export const readAgentInstructions = (config: LooseRecord | undefined): string =>
  typeof config?.instructions === 'string' ? config.instructions : '';

export const readAgentConnectors = (config: LooseRecord | undefined): string[] =>
  asArray(config?.connectors).map(String);
