/** The audits to come of apps that were just added. */

import { isoDaysAgo } from '#common/days.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { loadNewApps } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';

export const ONBOARDING_AUDIT = 'onboarding-audit';

/** Of the saved audits. */
export const REPORT_TYPE = 'aso_audit';

type NewApp = { ownerEmail: string; appId: string; country: string; waits?: number };

/** Once a day for each app. `delay` gives the search for its keywords time. */
export const queueOnboardingAudit = (
  { ownerEmail, appId, country, waits = 0 }: NewApp,
  delay: string,
) =>
  cofounderJobs().trigger(
    ONBOARDING_AUDIT,
    { ownerEmail, appId, country, waits },
    {
      delay,
      idempotencyKey: `audit-onboard:${appId}:${country}:${isoDaysAgo(0)}${waits > 0 ? `:${waits}` : ''}`,
      tags: [`app:${appId}`, 'reason:onboarding'],
    },
  );

/** Audits whose time came while the application was closed. */
export async function queueMissedAudits(ownerEmail: string): Promise<void> {
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) return;
  const { data: reports } = await getWebSupabase()
    .from('reports')
    .select('user_app_id')
    .match({ user_id: userId, report_type: REPORT_TYPE });
  const audited = new Set(reports.map((report) => report.user_app_id));
  for (const { id, appId } of await loadNewApps(userId)) {
    if (!audited.has(id)) await queueOnboardingAudit({ ownerEmail, appId, country: 'us' }, '1m');
  }
}
