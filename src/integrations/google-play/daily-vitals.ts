/** How often one app crashed or hung, day by day, as far as Google has published it. */

import type { GooglePlayServiceAccount } from './access-token.ts';
import { queryVitalsMetricSet, resolveVitalsDailyEndDate } from './client.ts';
import {
  type GooglePlayVitalsDailyRow,
  parseVitalsRows,
  vitalsDateParts,
} from './report-parsers.ts';

/** Google answers at most so many rows, far more than a year has days. */
export const VITALS_PAGE = 1000;

const DAILY_SETS = {
  crashRate: ['crashRate', 'userPerceivedCrashRate', 'distinctUsers'],
  anrRate: ['anrRate', 'userPerceivedAnrRate', 'distinctUsers'],
} as const;

type DailyVitals = { to: string; rows: GooglePlayVitalsDailyRow[] };

/** Each metric set is published at its own pace, and a query that reaches further is refused. */
export async function readDailyVitals(
  credentials: GooglePlayServiceAccount,
  owner: string,
  packageName: string,
  { from, to }: { from: string; to: string },
): Promise<DailyVitals> {
  const read = async (metricSet: keyof typeof DAILY_SETS): Promise<DailyVitals> => {
    const end = await resolveVitalsDailyEndDate(credentials, packageName, metricSet, to);
    // The end is the first day that no longer counts.
    if (end <= from) return { to: end, rows: [] };
    const answer = await queryVitalsMetricSet(credentials, packageName, metricSet, {
      timelineSpec: {
        aggregationPeriod: 'DAILY',
        startTime: vitalsDateParts(from),
        endTime: vitalsDateParts(end),
      },
      metrics: DAILY_SETS[metricSet],
      pageSize: VITALS_PAGE,
    });
    return { to: end, rows: parseVitalsRows(owner, packageName, answer) };
  };
  const [crashes, hangs] = await Promise.all([read('crashRate'), read('anrRate')]);
  const days = new Map(crashes.rows.map((row) => [row.metric_date, row]));
  for (const row of hangs.rows) {
    const day = days.get(row.metric_date);
    const raw_json = { ...day?.raw_json, ...row.raw_json };
    days.set(row.metric_date, { ...day, ...row, raw_json });
  }
  return { to: crashes.to > hangs.to ? crashes.to : hangs.to, rows: [...days.values()] };
}
