/** Keyword searches take minutes: the service that keeps the keywords does them, beside its other work. */

import { storeAppRoutes } from '#common/api/store-apps.ts';
import { trimmedText } from '#common/loose-values.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import type { JobPayload } from '#server/jobs.ts';
import { orvantaApiFetch } from '#server/web-api.ts';

export const askForDiscovery =
  (platform: StorePlatform) =>
  async (payload: JobPayload): Promise<void> => {
    const { appId, ownerEmail, country, themeHint, triggerReason, mode } = payload;
    const asked = {
      appId: String(appId),
      country: trimmedText(country) ?? 'us',
      platform,
      discover: 1,
      theme: trimmedText(themeHint) ?? '',
      reason: trimmedText(triggerReason) ?? '',
      mode: mode === 'lite' ? 'lite' : 'full',
    } as const;
    const reply = await orvantaApiFetch(
      storeAppRoutes.getKeywords,
      asked,
      String(ownerEmail ?? ''),
    );
    if (!reply) throw new Error("The search for keywords couldn't be started.");
  };
