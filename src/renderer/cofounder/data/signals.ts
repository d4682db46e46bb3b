import { signalRoutes } from '#common/api/signals.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

/** The server gives no more at once. */
export const MOST_SIGNALS = 200;

/** Those of every app, the newest first. */
export const useOpenSignals = () => useApiQuery(signalRoutes.listSignals, { limit: MOST_SIGNALS });

export const useDismissSignal = () => useApiChange(signalRoutes.dismissSignal, signalRoutes);
