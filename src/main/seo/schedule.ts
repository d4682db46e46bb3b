/** Keeps ranks up to date while the application runs. */

import { errorMessage } from '#common/error-message.ts';
import { HOUR_MS } from '#common/times.ts';
import { createLogger } from '#node/logger.ts';

const log = createLogger('seo-local');

/** Many open the application for less than an hour. */
const FIRST_LOOK_MS = 5 * 60_000;

/** The owner is null while nobody is signed in, and where the hosted service does the scans. */
export function startSeoSchedule(
  owner: () => Promise<string | null>,
  scanDueProjects: (ownerEmail: string) => Promise<unknown>,
): { stop: () => void } {
  const look = async () => {
    try {
      const ownerEmail = await owner();
      if (ownerEmail) await scanDueProjects(ownerEmail);
    } catch (error) {
      log.warn(`due scans failed: ${errorMessage(error)}`);
    }
  };
  const first = setTimeout(look, FIRST_LOOK_MS);
  const hourly = setInterval(look, HOUR_MS);
  return {
    stop: () => {
      clearTimeout(first);
      clearInterval(hourly);
    },
  };
}
