/** The drafts to come of profiles for apps that were just added. */

import { isoDaysAgo } from '#common/days.ts';
import { cofounderJobs } from '#server/jobs.ts';
import { loadNewApps } from '#server/owner-apps.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { listAppProfiles } from './profiles.ts';

export const COMPANY_CONTEXT_TASK = 'bootstrap-company-context';

type NewApp = { ownerEmail: string; appId: string; country: string };

/** Once a day for each app. */
export const queueCompanyContext = ({ ownerEmail, appId, country }: NewApp, delay: string) =>
  cofounderJobs().trigger(
    COMPANY_CONTEXT_TASK,
    { ownerEmail, appId, country, force: false },
    {
      delay,
      idempotencyKey: `company-context:${ownerEmail}:${appId}:${isoDaysAgo(0)}`,
      tags: [`app:${appId}`, 'reason:onboarding'],
    },
  );

/** Drafts whose time came while the application was closed, or before a model had a key. */
export async function queueMissedDrafts(ownerEmail: string): Promise<void> {
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  if (!userId) return;
  const profiles = await listAppProfiles(ownerEmail);
  const drafted = new Set(profiles.map(({ appId }) => appId));
  for (const { appId } of await loadNewApps(userId)) {
    if (drafted.has(appId)) continue;
    await queueCompanyContext({ ownerEmail, appId, country: 'us' }, '1m');
  }
}
