/** A search for new keywords that the owner asks for in the chat. */

import { counted } from '#common/counted.ts';
import { normalizeStoreCountry, parseStorePlatform, storeDevice } from '#common/store-platform.ts';
import { DAY_MS } from '#common/times.ts';
import {
  discoverAppKeywords,
  discoverGoogleKeywords,
  findRecentBrainstorm,
} from '#integrations/keywords/keyword-discovery.ts';
import type { OwnerApp } from '#server/owner-apps.ts';

const REPEATED_AFTER_DAYS = 30;

export async function findNewKeywords(app: OwnerApp, themeHint: string | null, where: string) {
  const platform = parseStorePlatform(app.platform);
  const country = normalizeStoreCountry(where, platform);
  const appId = app.store_app_id ?? app.app_id;
  const reason = 'manual';
  const withinDays = REPEATED_AFTER_DAYS;
  const recent = await findRecentBrainstorm({ appId, country, reason, themeHint, withinDays });
  if (recent) {
    const days = Math.round((Date.now() - Date.parse(recent.startedAt)) / DAY_MS);
    return {
      ok: false,
      skipped: 'duplicate',
      error: `This theme was tried ${counted(Math.max(days, 1), 'day')} ago. Try another one, or wait: its keywords are still being measured.`,
      previousStartedAt: recent.startedAt,
    };
  }
  const task = platform === 'google' ? discoverGoogleKeywords : discoverAppKeywords;
  const { id } = await task.trigger(
    {
      appId,
      country,
      device: storeDevice(platform),
      triggerReason: reason,
      ...(themeHint && { themeHint }),
      skipLlmBrainstorm: false,
    },
    { tags: [`app:${appId}`, `reason:${reason}`] },
  );
  return { ok: true, queued: true, taskRunId: id, themeHint };
}
