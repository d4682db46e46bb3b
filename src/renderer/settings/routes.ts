/** Which providers and capabilities the settings offer to route and to sync. */

import type { RoutingPreference, SyncRun } from '#bridge/sync.ts';
import { LOCAL_SYNCS, ROUTED_CAPABILITIES } from '#common/datasets.ts';
import type { DataMode, SyncTarget } from '#common/providers.ts';
import { hostedService } from '#renderer/data/bridge.ts';

/** Without a hosted service everything comes from this machine. */
export const hasRoutes = () => !hostedService().isLocal;

/** Screens ask for the choice of these alone: what a sync has brought they read here in any case. */
const CHOSEN_CAPABILITIES = ['reviews', 'seo', 'ugc'];

/** Reviews are read from the stores at every look, whatever was chosen. */
export const isLiveApiOnlyRoute = ({ capability }: SyncTarget) => capability === 'reviews';

/** Of several scopes the last stands for all. */
const storedFor = (target: SyncTarget, preferences: readonly RoutingPreference[]) =>
  preferences.findLast(
    (one) => one.provider === target.provider && one.capability === target.capability,
  );

/** One preference a capability, of those that the screens ask for. */
export function sortRoutingPreferences(
  preferences: readonly RoutingPreference[],
): RoutingPreference[] {
  return ROUTED_CAPABILITIES.flatMap((target) => {
    if (!CHOSEN_CAPABILITIES.includes(target.capability)) return [];
    return storedFor(target, preferences) ?? [];
  });
}

export function countRoutes(preferences: readonly RoutingPreference[]): Record<DataMode, number> {
  const routes = sortRoutingPreferences(preferences);
  const local = routes.filter(({ mode }) => mode === 'local').length;
  return { local, cloud: routes.length - local };
}

export type SyncRoute = SyncTarget & {
  hint: string;
  /** Where the screens read the data. A sync fills the local store whatever stands here. */
  mode: DataMode;
};

export function getSyncableRoutesForProvider(
  provider: string,
  preferences: readonly RoutingPreference[],
): SyncRoute[] {
  return LOCAL_SYNCS.filter((sync) => sync.provider === provider).map((sync) => ({
    provider,
    capability: sync.capability,
    hint: sync.price ? `${sync.hint}. ${sync.price}` : sync.hint,
    mode: storedFor(sync, preferences)?.mode ?? 'cloud',
  }));
}

/** Also those that can't be synced any more but have a history. */
export function syncProvidersInOverview(runs: readonly SyncRun[]): string[] {
  const known = new Set([...LOCAL_SYNCS, ...runs].map(({ provider }) => provider));
  const ordered = new Set(ROUTED_CAPABILITIES.map(({ provider }) => provider));
  return [...ordered].filter((provider) => known.has(provider));
}
