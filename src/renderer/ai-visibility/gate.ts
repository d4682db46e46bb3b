/** What the area opens on, and which of its states it shows. */

import type { AiVisibilityCatalogEntry, AiVisibilitySettings } from '#common/ai-visibility.ts';
import { DAY_MS } from '#common/times.ts';
import { formatDate } from '#renderer/ui/formatters.ts';

export type AiVisibilityGate = {
  isBootstrapped: boolean;
  bootstrapResolved: boolean;
  isGateLoading: boolean;
  /** It was never set up. */
  showBootstrapEmpty: boolean;
  /** The set-up runs, or has brought nothing. */
  showScanEmpty: boolean;
  showContentLoading: boolean;
  showDashboard: boolean;
};

type GateInput = {
  bootstrapQueued: boolean;
  settings: AiVisibilitySettings | null;
  hasIntents: boolean;
  /** Of this very app: what another app had shown is no answer. */
  settingsLoaded: boolean;
  intentsLoaded: boolean;
};

export function resolveAiVisibilityGate({
  bootstrapQueued,
  settings,
  hasIntents,
  settingsLoaded,
  intentsLoaded,
}: GateInput): AiVisibilityGate {
  const isBootstrapped = Boolean(settings?.lastBootstrapAt) || hasIntents;
  const bootstrapResolved = settingsLoaded && (isBootstrapped || intentsLoaded || bootstrapQueued);
  return {
    isBootstrapped,
    bootstrapResolved,
    isGateLoading: !bootstrapResolved && !hasIntents,
    showBootstrapEmpty: bootstrapResolved && !isBootstrapped && !bootstrapQueued,
    showScanEmpty: bootstrapResolved && !hasIntents && (isBootstrapped || bootstrapQueued),
    showContentLoading: isBootstrapped && !bootstrapQueued && !intentsLoaded && !hasIntents,
    showDashboard: isBootstrapped && hasIntents,
  };
}

export type ManualScanGate = {
  canScan: boolean;
  cadenceDays: number;
  nextScanAt: string | null;
  daysRemaining: number;
  /** Why not. */
  tooltip: string | null;
};

const CADENCE_DAYS = 7;

export const resolveCadenceDays = (days: number | null): number =>
  days && days > 0 ? Math.trunc(days) : CADENCE_DAYS;

/** Scans cost money, and answers change slowly: one by hand waits as long as one by the clock. */
export function resolveManualScanGate({
  lastScanAt,
  scanCadenceDays,
  isCutShort = false,
  now = Date.now(),
}: {
  lastScanAt: string | null;
  scanCadenceDays: number | null;
  /** What is missing of the last scan can be had at once. */
  isCutShort?: boolean;
  now?: Date | number;
}): ManualScanGate {
  const cadenceDays = resolveCadenceDays(scanCadenceDays);
  const next = Date.parse(lastScanAt ?? '') + cadenceDays * DAY_MS;
  const open = { canScan: true, cadenceDays, daysRemaining: 0, tooltip: null };
  if (Number.isNaN(next)) return { ...open, nextScanAt: null };
  const nextScanAt = new Date(next).toISOString();
  const remaining = next - Number(now);
  if (remaining <= 0 || isCutShort) return { ...open, nextScanAt };
  const daysRemaining = Math.max(Math.ceil(remaining / DAY_MS), 1);
  const when = formatDate(next);
  const nextScan =
    daysRemaining === 1 ? `Next scan ${when}.` : `Next scan in ${daysRemaining} days (${when}).`;
  const tooltip = `This app scans automatically every ${cadenceDays} days. ${nextScan}`;
  return { canScan: false, cadenceDays, nextScanAt, daysRemaining, tooltip };
}

type Catalog = readonly AiVisibilityCatalogEntry[];

const recencyMs = ({ lastScanAt }: AiVisibilityCatalogEntry) => Date.parse(lastScanAt ?? '') || 0;

const readyByRecency = (catalog: Catalog): AiVisibilityCatalogEntry[] =>
  catalog.filter(({ isReady }) => isReady).sort((one, other) => recencyMs(other) - recencyMs(one));

export function pickPreferredAiVisibilityAppId({
  liveAppIds,
  catalog,
  rememberedAppId,
}: {
  liveAppIds: readonly string[];
  catalog: Catalog;
  rememberedAppId: string | null;
}): string | null {
  const ready = readyByRecency(catalog).filter(({ appId }) => liveAppIds.includes(appId));
  const remembered = ready.find(({ appId }) => appId === rememberedAppId);
  return (remembered ?? ready[0])?.appId ?? liveAppIds[0] ?? null;
}

export function pickAiVisibilityCountry({
  appId,
  catalog,
  fallback = 'us',
}: {
  appId: string | null;
  catalog: Catalog;
  fallback?: string;
}): string {
  return readyByRecency(catalog).find((entry) => entry.appId === appId)?.country ?? fallback;
}
