/** Which apps' briefings go out one by one, and which together in one message a channel. */

import type { CofounderAppDeliveryPrefs } from '#server/app-eligibility.ts';

/** The apps of each channel's digest; their own briefings aren't sent there. Empty for no digest. */
type DeliveryPlan = { email: string[]; telegram: string[] };

export function computeDailyDeliveryPlan(
  appIds: readonly string[],
  { individualEmail, individualTelegram }: CofounderAppDeliveryPrefs,
): DeliveryPlan {
  const digestOf = (individual: ReadonlySet<string>) => {
    const together = appIds.filter((appId) => !individual.has(appId));
    return together.length > 1 ? together : [];
  };
  return { email: digestOf(individualEmail), telegram: digestOf(individualTelegram) };
}
