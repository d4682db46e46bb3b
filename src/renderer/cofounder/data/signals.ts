import { signalRoutes } from '#common/api/signals.ts';
import { useApiChange, useApiQuery } from '#renderer/data/api/hooks.ts';

/** The open ones of every app. */
export const useOpenSignals = () => useApiQuery(signalRoutes.listSignals, { limit: 200 });

export const useDismissSignal = () => useApiChange(signalRoutes.dismissSignal, signalRoutes);
