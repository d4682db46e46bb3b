/** The work behind AI visibility, where no hosted service does it: set-up, scans and fixes. */

import { AI_VISIBILITY_MODEL_SLUGS } from '#common/ai-visibility.ts';
import type { aiVisibilityScanRoutes } from '#common/api/ai-visibility.ts';
import { DatabaseError } from '#common/database.ts';
import { errorMessage } from '#common/error-message.ts';
import {
  type AppInCountry,
  getAppSettings,
  scopeOf,
} from '#integrations/growth/ai-visibility/data-model.ts';
import type { Handler } from '#server/api/area.ts';
import { ownerOf } from '#server/api/requests.ts';
import { supabase } from '#server/database/client.ts';
import { error, ok, type ServerContext } from '#server/http.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { generateFixes } from '../ai-visibility/fixes.ts';
import { startScan } from '../ai-visibility/scan-task.ts';
import { scanLogin } from '../ai-visibility/scanned-app.ts';
import { isKeyMissing } from '../models/llm-providers.ts';

const CADENCE_DAYS = 7;

export const setUpAiVisibility: Handler<typeof aiVisibilityScanRoutes.setUpAiVisibility> = async (
  c,
  { appId, country, language = 'en' },
) => {
  const app = await ownAppOf(c, appId, country);
  if (!app) return unknownApp(c);
  const settings = await getAppSettings(app);
  if (settings?.lastBootstrapAt) return ok(c, { taskRunId: null, alreadyBootstrapped: true });
  const refusal = await refusalFor(c, app);
  if (refusal) return refusal;
  await supabase.from('ai_visibility_app_settings').upsert(
    {
      ...scopeOf(app),
      language: String(language),
      enabled: true,
      models: [...AI_VISIBILITY_MODEL_SLUGS],
      scan_cadence_days: CADENCE_DAYS,
    },
    { onConflict: 'owner_email,app_id,country' },
  );
  const { runId } = await startScan(app, 'bootstrap');
  return ok(c, { taskRunId: runId, alreadyBootstrapped: false });
};

export const scanAiVisibility: Handler<typeof aiVisibilityScanRoutes.scanAiVisibility> = async (
  c,
  { appId, country },
) => {
  const app = await ownAppOf(c, appId, country);
  if (!app) return unknownApp(c);
  if (!(await getAppSettings(app))?.lastBootstrapAt) {
    return error(c, 'NOT_READY', 'Set up AI visibility for this app first.', 409);
  }
  const refusal = await refusalFor(c, app);
  if (refusal) return refusal;
  const { runId, isNew } = await startScan(app, 'manual');
  return isNew
    ? ok(c, { runId })
    : error(c, 'ALREADY_RUNNING', 'A scan of this app is running already.', 409);
};

export const generateAiVisibilityFixes: Handler<
  typeof aiVisibilityScanRoutes.generateAiVisibilityFixes
> = async (c, { appId, country, intentId }) => {
  const app = await ownAppOf(c, appId, country);
  if (!app) return unknownApp(c);
  try {
    const fixes = await generateFixes(app, String(intentId));
    return fixes
      ? ok(c, { fixes })
      : error(c, 'NOT_FOUND', 'This intent no longer exists or was archived.', 404);
  } catch (failure) {
    if (failure instanceof DatabaseError) throw failure;
    // The model says what is wrong with its key or its answer.
    return error(c, 'MODEL_FAILED', errorMessage(failure), 502);
  }
};

async function ownAppOf(
  c: ServerContext,
  appId: unknown,
  country: unknown,
): Promise<AppInCountry | null> {
  const ownerEmail = ownerOf(c);
  const own = findOwnerApp(await loadOwnerApps(ownerEmail), String(appId));
  const storefront = String(country || 'us').toLowerCase();
  return own && { ownerEmail, appId: own.app_id, country: storefront };
}

/** For what the owner has to add before anybody can be asked; the code tells where. */
async function refusalFor(c: ServerContext, { ownerEmail }: AppInCountry) {
  try {
    await scanLogin(ownerEmail);
    return null;
  } catch (missing) {
    const code = isKeyMissing(missing) ? 'NO_MODEL_KEY' : 'NO_PROVIDER_KEY';
    return error(c, code, errorMessage(missing), 409);
  }
}

const unknownApp = (c: ServerContext) => error(c, 'NOT_FOUND', 'App not found', 404);
