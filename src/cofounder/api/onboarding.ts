/** Sets the co-founder up for a new app: everything slow goes on in the background. */

import type {
  NextStep,
  NextSteps,
  OnboardingResult,
  OnboardingStep,
  onboardingRoutes,
} from '#common/api/onboarding.ts';
import { unlessRefused } from '#common/database.ts';
import { isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { trimmedText } from '#common/loose-values.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import { queueOnboardingAudit } from '#integrations/growth/onboarding-audit/audit-queue.ts';
import { discoverAppKeywords } from '#integrations/keywords/keyword-discovery.ts';
import { createLogger } from '#node/logger.ts';
import type { Handler } from '#server/api/area.ts';
import { sendJobError } from '#server/api/errors.ts';
import { isAppOfSeat, ownerOf, refuseMissing } from '#server/api/requests.ts';
import { error, ok } from '#server/http.ts';
import { optional } from '#server/optional.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { getWebSupabase } from '#server/web-database.ts';
import { queueCompetitorTrack } from '../agents/competitor-tracking/due-tracks.ts';
import { discoverAndAddCompetitors } from '../agents/competitor-tracking/watch-list.ts';
import { scanLogin } from '../ai-visibility/scanned-app.ts';
import { queueCompanyContext } from '../knowledge/company-context-queue.ts';
import { isKeyMissing } from '../models/llm-providers.ts';
import { ensureCofounderPreferences } from '../preferences/preferences.ts';
import { computeCofounderRunEligibility } from './runs-and-reports.ts';

const log = createLogger('cofounder-onboard');

export const onboardApp: Handler<typeof onboardingRoutes.onboardApp> = async (c, given) => {
  const appId = Number(given.appId ?? Number.NaN);
  if (!Number.isFinite(appId)) {
    return refuseMissing(c, 'appId (number) is required');
  }
  const { country = 'us', platform = 'ios', storeAppId } = given;
  const steps = await onboardAppForCofounder(ownerOf(c), String(appId), {
    country: String(country).toLowerCase(),
    platform: String(platform).toLowerCase(),
    storeAppId: trimmedText(storeAppId),
  });
  return ok(c, { appId, steps });
};

type NewApp = { country: string; platform: string; storeAppId: string | null };

async function onboardAppForCofounder(
  ownerEmail: string,
  appId: string,
  { country, platform, storeAppId }: NewApp,
): Promise<OnboardingResult['steps']> {
  const isApple = parseStorePlatform(platform) === 'apple';
  await ensureCofounderPreferences(ownerEmail);
  if (storeAppId) {
    await optional(
      "the app's store id",
      undefined,
      persistStoreAppId(ownerEmail, appId, storeAppId),
    );
  }
  if (isApple) {
    const finding = discoverAndAddCompetitors(ownerEmail, appId, country);
    void optional('competitors of the new app', undefined, finding);
  }
  const [keywords, audit, companyContext] = await Promise.all([
    isApple
      ? stepOf(
          discoverAppKeywords.trigger(
            { appId, country, device: 'iphone', triggerReason: 'initial', mode: 'full' },
            {
              idempotencyKey: `kw-onboard:${appId}:${country}:${isoDaysAgo(0)}`,
              tags: [`app:${appId}`, 'reason:onboarding'],
            },
          ),
        )
      : ('skipped' as const),
    stepOf(queueOnboardingAudit({ ownerEmail, appId, country }, '5m')),
    stepOf(queueCompanyContext({ ownerEmail, appId, country }, '8m')),
  ]);
  return {
    preferences: 'ensured',
    keywords,
    competitors: isApple ? 'queued' : [],
    audit,
    companyContext,
    ...(await nextStepsOf(ownerEmail, appId)),
  };
}

export const getNextSteps: Handler<typeof onboardingRoutes.getNextSteps> = async (c, { appId }) =>
  ok(c, await nextStepsOf(ownerOf(c), String(appId)));

async function nextStepsOf(ownerEmail: string, appId: string): Promise<NextSteps> {
  const [aiVisibility, cofounderRun] = await Promise.all([
    aiVisibilityStep(ownerEmail),
    computeCofounderRunEligibility(ownerEmail, appId),
  ]);
  return { aiVisibility, cofounderRun };
}

async function aiVisibilityStep(ownerEmail: string): Promise<NextStep> {
  try {
    await scanLogin(ownerEmail);
    return { eligible: true, reason: 'Ready to enable AI Visibility.', needs: null };
  } catch (missing) {
    const needs = isKeyMissing(missing) ? 'model-key' : 'dataforseo';
    return { eligible: false, reason: errorMessage(missing), needs };
  }
}

async function persistStoreAppId(
  ownerEmail: string,
  appId: string,
  storeAppId: string,
): Promise<void> {
  const own = findOwnerApp(await loadOwnerApps(ownerEmail), appId);
  if (!own) return;
  await getWebSupabase().from('user_apps').update({ store_app_id: storeAppId }).eq('id', own.id);
}

async function stepOf(starting: Promise<unknown>): Promise<OnboardingStep> {
  try {
    await starting;
    return 'queued';
  } catch (failure) {
    log.warn(errorMessage(failure));
    return 'skipped';
  }
}

export const trackCompetitor: Handler<typeof onboardingRoutes.trackCompetitor> = async (
  c,
  { competitorId, country = 'us' },
) => {
  const id = String(competitorId);
  const apps = await loadOwnerApps(ownerOf(c));
  const watched = await unlessRefused(
    'no such value',
    getWebSupabase().from('user_app_competitors').select('user_app_id').eq('id', id).maybeSingle(),
  );
  const own = apps.find((app) => app.id === watched?.data?.user_app_id);
  if (!own || !isAppOfSeat(c, own.app_id)) {
    return error(c, 'NOT_FOUND', 'Competitor not found', 404);
  }
  try {
    await queueCompetitorTrack(id, String(country), 'manual');
    return ok(c, { queued: true });
  } catch (failure) {
    return sendJobError(c, failure, 'Failed to read the competitor');
  }
};
