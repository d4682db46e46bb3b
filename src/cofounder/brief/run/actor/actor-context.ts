/** What the actor works on, and what it leaves behind. */

import type { ActionType } from '#common/action-schemas.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import type { DailyReport } from '#common/daily-report-schemas.ts';
import type { PageTexts } from '#integrations/app-store-connect/listing/pages.ts';
import type { RunLogger } from '../run-event-log.ts';
import type { OwnerIntegration } from './integrations.ts';

export type ActorContext = {
  runId: string;
  ownerEmail: string;
  appId: string;
  appName: string;
  country: string;
  reportId: string;
  report: DailyReport;
  prefs: CofounderPreferences;
  integrations: readonly OwnerIntegration[];
  /** What a change of the App Store page would replace. */
  listing: readonly PageTexts[];
  logger: RunLogger;
};

/** One an action that the run handled. */
export type RunActionOutcome = {
  type: ActionType;
  title: string;
  status: 'applied' | 'awaiting_approval' | 'failed' | 'blocked';
  externalId?: string | undefined;
  /** A sentence for the owner. */
  detail?: string | undefined;
};
