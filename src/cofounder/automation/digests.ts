/** Which apps' briefings are told together, and when. */

import { APPS_FOR_DIGEST } from '#common/cofounder-preferences.ts';
import { HOUR_MS } from '#common/times.ts';
import type { CofounderAppDeliveryPrefs } from '#server/app-eligibility.ts';
import { cofounderJobs } from '#server/jobs.ts';
import type { RunOfToday } from './runs-of-today.ts';

/** The tasks that send them, by channel. */
export const DIGESTS = {
  email: 'cofounder-email-digest',
  telegram: 'cofounder-telegram-digest',
  slack: 'cofounder-slack-digest',
  phone: 'cofounder-phone-digest',
} as const;

type Channel = keyof typeof DIGESTS;
const CHANNELS = Object.keys(DIGESTS) as Channel[];

/** The apps of each channel's digest; their own briefings aren't sent there. Empty for no digest. */
type DeliveryPlan = Record<Channel, string[]>;

export function computeDailyDeliveryPlan(
  appIds: readonly string[],
  { individualEmail, individualTelegram }: CofounderAppDeliveryPrefs,
): DeliveryPlan {
  const digestOf = (individual?: ReadonlySet<string>) => {
    const together = appIds.filter((appId) => !individual?.has(appId));
    return together.length >= APPS_FOR_DIGEST ? together : [];
  };
  return {
    email: digestOf(individualEmail),
    telegram: digestOf(individualTelegram),
    slack: digestOf(),
    phone: digestOf(),
  };
}

/** Writing about many apps takes hours: what is there by then goes out before the rest. */
const MAX_WAIT_MS = 2 * HOUR_MS;

type Digest = { task: string; channel: Channel; runIds: string[] };

/** Those of today's briefings that nobody has told yet, once no other is being written. */
export function dueDigests(runs: readonly RunOfToday[], isWriting: boolean, now: Date): Digest[] {
  return CHANNELS.flatMap((channel) => {
    const untold = runs.filter(
      ({ status, marks }) =>
        status === 'completed' &&
        marks.digests?.includes(channel) &&
        !marks.told?.includes(channel),
    );
    const writtenAt = untold.map(({ completedAt }) => Date.parse(completedAt ?? ''));
    const hasWaited = now.getTime() - Math.min(...writtenAt) >= MAX_WAIT_MS;
    const task = DIGESTS[channel];
    const isDue = untold.length > 0 && (!isWriting || hasWaited) && cofounderJobs().supports(task);
    return isDue ? [{ task, channel, runIds: untold.map(({ id }) => id) }] : [];
  });
}
