/** Google Play's reporting interface: the apps of an account, and how often they crash. */

import { Hono } from 'hono';
import { addDays, daysBetween } from '#common/days.ts';
import type { Company } from './company.ts';
import { type GoogleEnv, googleError, page } from './google-answers.ts';
import { type AndroidApp, androidApps, playTotals } from './google-play-reports.ts';

type VitalsDay = {
  distinctUsers: number;
  crashRate: number;
  userPerceivedCrashRate: number;
  anrRate: number;
  userPerceivedAnrRate: number;
};

/** One app on one day; null when too few people used it for Google to say anything. */
export function vitalsDay(company: Company, app: AndroidApp, day: string): VitalsDay | null {
  const { activeUsers, crashes, anrs } = playTotals(company, app, day);
  if (activeUsers < 50) return null;
  const rate = (events: number) => Number((events / activeUsers).toFixed(6));
  return {
    distinctUsers: activeUsers,
    crashRate: rate(crashes),
    userPerceivedCrashRate: rate(crashes * 0.8),
    anrRate: rate(anrs),
    userPerceivedAnrRate: rate(anrs * 0.7),
  };
}

/** Metrics of each set, and the day before which its daily figures are complete. */
const METRIC_SETS = {
  crashRateMetricSet: {
    metrics: ['crashRate', 'userPerceivedCrashRate', 'distinctUsers'],
    endOf: (company: Company) => company.lastDay,
  },
  anrRateMetricSet: {
    metrics: ['anrRate', 'userPerceivedAnrRate', 'distinctUsers'],
    endOf: (company: Company) => addDays(company.lastDay, -1),
  },
} as const;

type GoogleDay = { year: number; month: number; day: number };

type VitalsQuery = {
  timelineSpec?: { startTime?: GoogleDay; endTime?: GoogleDay };
  metrics?: string[];
  pageSize?: number;
  pageToken?: string;
};

function googleDay(day: string): GoogleDay & { timeZone: { id: string } } {
  const [year = 0, month = 0, dayOfMonth = 0] = day.split('-').map(Number);
  return { year, month, day: dayOfMonth, timeZone: { id: 'America/Los_Angeles' } };
}

const dayOf = (time: GoogleDay) =>
  [time.year, time.month, time.day].map((part) => String(part).padStart(2, '0')).join('-');

export function reporting(company: Company): Hono<GoogleEnv> {
  const routes = new Hono<GoogleEnv>();
  const apps = androidApps(company);

  routes.get('/apps:search', (c) => {
    const found = page(apps, c.req.query('pageSize'), c.req.query('pageToken'));
    return c.json({
      apps: found.items.map(({ packageName, name }) => ({
        name: `apps/${packageName}`,
        packageName,
        displayName: name,
      })),
      nextPageToken: found.nextPageToken,
    });
  });

  routes.get('/apps/:package/:set', (c) => {
    const name = c.req.param('set');
    const set = METRIC_SETS[name as keyof typeof METRIC_SETS];
    if (!set) return googleError(c, 404, 'Requested entity was not found.');
    const latestEndTime = googleDay(set.endOf(company));
    return c.json({
      name: `apps/${c.req.param('package')}/${name}`,
      freshnessInfo: { freshnesses: [{ aggregationPeriod: 'DAILY', latestEndTime }] },
    });
  });

  routes.post('/apps/:package/:call', async (c) => {
    const app = apps.find((one) => one.packageName === c.req.param('package'));
    if (!app) return googleError(c, 403, 'The caller does not have permission');
    const set = METRIC_SETS[c.req.param('call').replace(/:query$/, '') as keyof typeof METRIC_SETS];
    if (!set) return googleError(c, 404, 'Requested entity was not found.');
    const query = await c.req.json<VitalsQuery>();
    const metrics = query.metrics ?? [];
    const unknown = metrics.find((metric) => !set.metrics.some((known) => known === metric));
    if (unknown)
      return googleError(c, 400, `Metric ${unknown} is not supported by the metric set.`);
    const { startTime, endTime } = query.timelineSpec ?? {};
    if (!startTime || !endTime) return googleError(c, 400, 'timeline_spec must be set.');
    const end = dayOf(endTime);
    if (end > set.endOf(company)) {
      return googleError(c, 400, `timeline_spec.end_time is after the freshness: ${end}.`);
    }
    // The end is the first moment that no longer counts.
    const rows = daysBetween(dayOf(startTime), addDays(end, -1)).flatMap((day) => {
      const figures = day < company.firstDay ? null : vitalsDay(company, app, day);
      if (!figures) return [];
      return {
        aggregationPeriod: 'DAILY',
        startTime: googleDay(day),
        metrics: metrics.map((metric) => ({
          metric,
          decimalValue: { value: String(figures[metric as keyof VitalsDay]) },
        })),
      };
    });
    const found = page(rows, query.pageSize ?? 1000, query.pageToken);
    return c.json({ rows: found.items, nextPageToken: found.nextPageToken });
  });
  return routes;
}
