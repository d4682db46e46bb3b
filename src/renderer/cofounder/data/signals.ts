import { signalRoutes } from '#common/api/signals.ts';
import { callCofounder } from './calls.ts';
import { cofounderKeys } from './keys.ts';
import { useCofounderQuery, useShownChange } from './requests.ts';

/** The open ones of every app. */
export const useOpenSignals = () =>
  useCofounderQuery(cofounderKeys.signals, signalRoutes.listSignals, { limit: 200 });

export const useDismissSignal = () =>
  useShownChange(callCofounder(signalRoutes.dismissSignal), cofounderKeys.signals);
