import { coreRoute } from './route.ts';

/** What the co-founder interrupted its owner with, over one or several signals. */
export type CofounderAlert = {
  id: string;
  ownerEmail: string;
  appId: string | null;
  signalIds: string[];
  kinds: string[];
  severity: string | null;
  status: string | null;
  title: string | null;
  body: string | null;
  channels: string[];
  threadId: string | null;
  proposedActionIds: string[];
  error: string | null;
  costUsd: number | null;
  createdAt: string;
  completedAt: string | null;
};

export const alertRoutes = {
  /** Newest first. */
  listAlerts: coreRoute<{ appId?: string; limit?: number }, { alerts: CofounderAlert[] }>()(
    'GET',
    '/cofounder/alerts',
  ),
};
