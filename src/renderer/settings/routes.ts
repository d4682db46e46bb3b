/** Which providers and capabilities the settings offer to route and to sync. */

import type { RoutingPreference, SyncRun } from '#bridge/sync.ts';
import {
  canSync,
  type DataMode,
  ROUTED_CAPABILITIES,
  SYNC_TARGETS,
  type SyncTarget,
} from '#common/providers.ts';

/** Reviews are read from the stores at every look, whatever was chosen. */
export const isLiveApiOnlyRoute = ({ capability }: SyncTarget) => capability === 'reviews';

/** Of several scopes the last stands for all. */
const storedFor = (target: SyncTarget, preferences: readonly RoutingPreference[]) =>
  preferences.findLast(
    (one) => one.provider === target.provider && one.capability === target.capability,
  );

/** One preference a capability, without those whose data this version can't bring here. */
export function sortRoutingPreferences(
  preferences: readonly RoutingPreference[],
): RoutingPreference[] {
  return ROUTED_CAPABILITIES.flatMap((target) => {
    const isOffered = canSync(target.provider, target.capability) || isLiveApiOnlyRoute(target);
    const stored = isOffered && storedFor(target, preferences);
    return stored ? [stored] : [];
  });
}

export type SyncRoute = SyncTarget & {
  /** Where the screens read the data. A sync fills the local store whatever stands here. */
  mode: DataMode;
};

export function getSyncableRoutesForProvider(
  provider: string,
  preferences: readonly RoutingPreference[],
): SyncRoute[] {
  return SYNC_TARGETS.filter((target) => target.provider === provider).map((target) => ({
    ...target,
    mode: storedFor(target, preferences)?.mode ?? 'cloud',
  }));
}

/** Also those that can't be synced any more but have a history. */
export function syncProvidersInOverview(runs: readonly SyncRun[]): string[] {
  const known = new Set([...SYNC_TARGETS, ...runs].map(({ provider }) => provider));
  const ordered = new Set(ROUTED_CAPABILITIES.map(({ provider }) => provider));
  return [...ordered.intersection(known)];
}
