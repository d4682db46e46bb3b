/** What making something costs, where the user pays the provider themselves. */

import type { VideoModelChoice } from '#common/media-models/media-model.ts';
import { formatUsd } from '#renderer/ui/formatters.ts';
import { useIsLocalUgc } from './mode.tsx';

type Cost = { costUsd?: number };

type CostLabel = (cost: Cost | null | undefined, options?: { suffix?: boolean }) => string | null;

/** Nothing to say in the cloud. */
export function useCostLabel(): CostLabel {
  const isLocal = useIsLocalUgc();
  return (cost, { suffix = true } = {}) =>
    isLocal && cost?.costUsd !== undefined
      ? `~${formatUsd(cost.costUsd)}${suffix ? ' on fal' : ''}`
      : null;
}

/** "$0.15/s"; null while the catalogue tells no prices. */
export function videoPriceLabel(
  { byResolution, defaultResolution }: VideoModelChoice,
  { resolution, audio = true }: { resolution?: string; audio?: boolean } = {},
): string | null {
  const entry = byResolution[resolution ?? ''] ?? byResolution[defaultResolution];
  const price = entry?.usdPerSecond?.[audio ? 'audio' : 'silent'];
  return price === undefined ? null : `${formatUsd(price)}/s`;
}
