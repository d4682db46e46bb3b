/** The app that is scanned, as the assistants may know it, and what a scan can't do without. */

import { trimmedText } from '#common/loose-values.ts';
import { cutText } from '#common/short-text.ts';
import { parseStorePlatform } from '#common/store-platform.ts';
import type { DataForSeoAuth } from '#integrations/dataforseo.ts';
import type { AppInCountry } from '#integrations/growth/ai-visibility/data-model.ts';
import * as appStore from '#integrations/store-data/app-store.ts';
import * as googlePlay from '#integrations/store-data/google-play.ts';
import { config } from '#server/config/config.ts';
import { findOwnerApp, loadOwnerApps } from '#server/owner-apps.ts';
import { storeAccounts } from '#server/store-accounts.ts';
import { modelsFor } from '../prompts/structured-call.ts';

export type ScannedApp = {
  /** The store's id, by which other apps are told from it. */
  trackId: string;
  title: string;
  /** All names under which it is known. */
  names: string[];
  category: string | null;
  description: string;
};

const DESCRIPTION_CHARS = 1500;

/** Raises what the owner has to add before anything can be scanned. */
export async function scanLogin(ownerEmail: string): Promise<DataForSeoAuth> {
  const accounts = await storeAccounts('dataforseo', ownerEmail);
  const account = accounts ? accounts[0] : config.aiVisibility.dataForSeo;
  if (!account?.login) {
    throw new Error(
      accounts
        ? 'AI visibility asks ChatGPT, Claude, Gemini and Perplexity through your DataForSEO account. Add its login in the settings, under Connections.'
        : "The service can't ask the AI assistants at the moment.",
    );
  }
  // It writes the prompts and reads the answers.
  await modelsFor(ownerEmail);
  return account;
}

/** Null for an app that the owner doesn't have any more. */
export async function loadScannedApp(app: AppInCountry): Promise<ScannedApp | null> {
  const apps = await loadOwnerApps(app.ownerEmail);
  const own = findOwnerApp(apps, app.appId);
  if (!own) return null;
  const trackId = own.store_app_id ?? own.app_id;
  const store = parseStorePlatform(own.platform) === 'google' ? googlePlay : appStore;
  const listed = await store.getOrFetchApp(trackId, app.country);
  const title = listed?.title ?? own.app_name ?? trackId;
  return {
    trackId,
    title,
    names: [title, ...(own.app_name ? [own.app_name] : [])],
    category:
      trimmedText(listed?.metadata.primaryGenreName ?? listed?.metadata.genre) ?? own.category,
    description: cutText(trimmedText(listed?.metadata.description) ?? '', DESCRIPTION_CHARS),
  };
}
