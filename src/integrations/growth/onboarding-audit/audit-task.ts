/** Looks at the store page of an app that was just added, saves what it finds, and tells the owner. */

import { z } from 'zod';
import type { AsoAudit } from '#common/aso-audit.ts';
import { APPS_FOR_DIGEST } from '#common/cofounder-preferences.ts';
import { errorMessage } from '#common/error-message.ts';
import { dedupeUserAppsByProduct } from '#common/products.ts';
import { createLogger } from '#node/logger.ts';
import { resolveAppListing } from '#server/app-eligibility.ts';
import { isSent } from '#server/email/message.ts';
import { sendEmail } from '#server/email/sending.ts';
import type { JobPayload } from '#server/jobs.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { getAsoAudit } from './aso-audit.ts';
import { ONBOARDING_AUDIT, queueOnboardingAudit, REPORT_TYPE } from './audit-queue.ts';
import { findOpportunities } from './keyword-opportunities.ts';

export type OnboardingAuditResult = {
  appId: number;
  audited: boolean;
  reportSaved: boolean;
  emailSent: boolean;
  reason?: 'audit_unavailable' | 'keywords_pending';
};

const TOP = 3;

/** A search that has died isn't waited for the whole day. */
const MAX_WAITS = 6;

const log = createLogger(ONBOARDING_AUDIT);

const payloadOf = z.object({
  ownerEmail: z.string().includes('@'),
  appId: z.coerce.number(),
  country: z.string().default('us'),
  /** How often it has waited for the app's keywords. */
  waits: z.int().default(0),
});

/** The body of the task. */
export async function runOnboardingAudit(payload: JobPayload): Promise<OnboardingAuditResult> {
  const { ownerEmail, appId, waits, ...given } = payloadOf.parse(payload);
  const country = given.country.toLowerCase();
  const { platform, storeAppId } = await resolveAppListing(ownerEmail, String(appId));
  const audit = await getAsoAudit(storeAppId, country, true, platform);
  const nothing = { appId, audited: false, reportSaved: false, emailSent: false };
  if (!audit) {
    log.warn(`no audit available for app ${appId} (${platform}/${country})`);
    return { ...nothing, reason: 'audit_unavailable' };
  }
  // Without its keywords an app gets a grade that is wrong, and the owner gets this audit alone.
  if (audit.keywordDiscoveryPending && waits < MAX_WAITS) {
    const app = { ownerEmail, appId: String(appId), country };
    await queueOnboardingAudit({ ...app, waits: waits + 1 }, '5m');
    return { ...nothing, reason: 'keywords_pending' };
  }
  const finding = findOpportunities(storeAppId, country, platform);
  const found = await optional(`the keyword opportunities of ${appId}`, null, finding);
  const inputParams = { country, platform, source: 'onboarding' };
  const saving = saveReport(ownerEmail, String(appId), inputParams, audit);
  const reportSaved = await optional(`the saved audit of ${appId}`, false, saving);
  // A product in both stores has two audits.
  const appName = `${audit.app.title}${platform === 'google' ? ' on Google Play' : ''}`;
  // Whoever adds many apps finds the audits with them, in place of as many mails.
  const isOneOfMany =
    dedupeUserAppsByProduct(await loadOwnerApps(ownerEmail)).length >= APPS_FOR_DIGEST;
  const emailSent =
    !isOneOfMany && (await tellOwner(ownerEmail, appName, audit, found?.opportunities ?? []));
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
  appName: string,
  { asoScore, gradeLabel, recommendations }: AsoAudit,
  opportunities: readonly { keyword: string; opportunityScore: number }[],
): Promise<boolean> {
  try {
    // What draws letters takes 20 MB, and an audit may wait for its app's keywords at several starts.
    const { buildAsoAuditReadyEmail } = await import('./audit-ready-email.ts');
    const sent = await sendEmail(
      await buildAsoAuditReadyEmail({
        toEmail: ownerEmail,
        appName,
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
