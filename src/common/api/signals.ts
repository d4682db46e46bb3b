/** What the co-founder noticed in an app's figures, and wants to look into. */

import { coreRoute } from './route.ts';

/** From the least to the most severe. */
export const SIGNAL_SEVERITIES = ['info', 'low', 'medium', 'high', 'critical'] as const;

export type SignalSeverity = (typeof SIGNAL_SEVERITIES)[number];

export type Signal = {
  id: string;
  app_id: string;
  /** Such as "churn_spike" or "goal_offtrack". */
  kind: string;
  severity: SignalSeverity;
  metric_path: string | null;
  magnitude: number | null;
  summary: string | null;
  payload: unknown;
  status: string;
  resolved_at: string | null;
  resolution_note: string | null;
  created_at: string;
  expires_at: string;
};

export const signalRoutes = {
  /** The open ones unless another status is named; newest first. */
  listSignals: coreRoute<
    { appId?: string; status?: string; limit?: number },
    { signals: Signal[] }
  >()('GET', '/cofounder/signals'),
  dismissSignal: coreRoute<{ signalId: string; note?: string }, { dismissed: true }>()(
    'POST',
    '/cofounder/signals/:signalId/dismiss',
  ),
};
