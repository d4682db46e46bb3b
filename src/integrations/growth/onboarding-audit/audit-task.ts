/** Looks at the store page of an app that was just added, saves what it finds, and tells the owner. */

import { z } from 'zod';
import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { createLogger } from '#node/logger.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { isSent, sendEmail } from '#server/email/sending.ts';
import { cofounderJobs, type JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadNewApps, loadOwnerApps } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';
import { type AsoAudit, getAsoAudit } from './aso-audit.ts';
import { buildAsoAuditReadyEmail } from './audit-ready-email.ts';
import { findOpportunities } from './keyword-opportunities.ts';

const ONBOARDING_AUDIT = 'onboarding-audit';

export type OnboardingAuditResult = {
  appId: number;
  audited: boolean;
  reportSaved: boolean;
  emailSent: boolean;
  reason?: 'audit_unavailable';
};

const REPORT_TYPE = 'aso_audit';
const TOP = 3;

const log = createLogger(ONBOARDING_AUDIT);

const payloadOf = z.object({
  ownerEmail: z.email(),
  appId: z.coerce.number(),
  country: z.string().default('us'),
});

type NewApp = { ownerEmail: string; appId: string; country: string };

/** Once a day for each app. `delay` gives the search for its keywords time. */
export const queueOnboardingAudit = ({ ownerEmail, appId, country }: NewApp, delay: string) =>
  cofounderJobs().trigger(
    ONBOARDING_AUDIT,
    { ownerEmail, appId, country },
    {
      delay,
      idempotencyKey: `audit-onboard:${appId}:${country}:${isoDaysAgo(0)}`,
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

/** The body of the task. */
export async function runOnboardingAudit(payload: JobPayload): Promise<OnboardingAuditResult> {
  const { ownerEmail, appId, ...given } = payloadOf.parse(payload);
  const country = given.country.toLowerCase();
  const { platform, storeAppId } = await resolveAppListing(ownerEmail, String(appId));
  const audit = await getAsoAudit(storeAppId, country, true, platform);
  if (!audit) {
    log.warn(`no audit available for app ${appId} (${platform}/${country})`);
    const reason = 'audit_unavailable';
    return { appId, audited: false, reportSaved: false, emailSent: false, reason };
  }
  const finding = findOpportunities(storeAppId, country, platform);
  const found = await optional(`the keyword opportunities of ${appId}`, null, finding);
  const inputParams = { country, platform, source: 'onboarding' };
  const saving = saveReport(ownerEmail, String(appId), inputParams, audit);
  const reportSaved = await optional(`the saved audit of ${appId}`, false, saving);
  const emailSent = await tellOwner(ownerEmail, audit, found?.opportunities ?? []);
  return { appId, audited: true, reportSaved, emailSent };
}

/** Answers false for an app that the owner has removed since. */
async function saveReport(
  ownerEmail: string,
  appId: string,
  inputParams: Record<string, string>,
  audit: AsoAudit,
): Promise<boolean> {
  const app = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  if (!app) return false;
  await getWebSupabase()
    .from('reports')
    .insert({
      user_id: app.user_id,
      user_app_id: app.id,
      report_type: REPORT_TYPE,
      title: `ASO audit — ${audit.app.title}`,
      input_params: inputParams,
      result_json: audit,
    });
  return true;
}

async function tellOwner(
  ownerEmail: string,
  { app, asoScore, gradeLabel, recommendations }: AsoAudit,
  opportunities: readonly { keyword: string; opportunityScore: number }[],
): Promise<boolean> {
  try {
    const sent = await sendEmail(
      await buildAsoAuditReadyEmail({
        toEmail: ownerEmail,
        appName: app.title,
        asoScore,
        gradeLabel,
        // They come most urgent first.
        topRecommendations: recommendations.slice(0, TOP),
        topOpportunities: opportunities.slice(0, TOP),
      }),
    );
    if (isSent(sent)) return true;
    const reason = sent.error ?? 'no recipients accepted (check EMAIL_GUARD)';
    log.warn(`audit email not accepted for ${ownerEmail}: ${reason}`);
  } catch (error) {
    log.warn(`audit email failed for ${ownerEmail}: ${errorMessage(error)}`);
  }
  return false;
}
