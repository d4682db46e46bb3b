/** What the analytics service makes of an app's installs. */

import type {
  AnalyticsDashboard,
  AnalyticsDimension,
  AnalyticsFigure,
  AnalyticsRange,
  AnalyticsSettings,
  AnomalyAlert,
  BreakdownRow,
  FilterDimension,
  FunnelReport,
  LtvReport,
  LtvRow,
  RetentionReport,
} from '#common/analytics.ts';
import { addDays, daysBetween } from '#common/days.ts';
import { medianOf, sumOf } from '#common/figures.ts';
import { localDay } from '#common/time-zones.ts';
import { DAY_MS, HOUR_MS } from '#common/times.ts';
import { type Install, PEOPLE_EACH } from './installs.ts';
import { isWithin, type Period, periodsOf, startOfDay, startText } from './periods.ts';

type Query = {
  installs: readonly Install[];
  settings: AnalyticsSettings;
  range: AnalyticsRange;
};

const cents = (usd: number) => Math.round(usd * 100) / 100;
const people = (count: number) => count * PEOPLE_EACH;

export const ONLINE_MS = 5 * 60_000;

export const revenueOf = (install: Install): number =>
  cents(sumOf(install.sales.map(({ usd }) => usd)));

/** Of new and old customers, as the dashboard counts it. */
export const revenueIn = (period: Period, install: Install): number =>
  revenueOf({ ...install, sales: install.sales.filter(({ at }) => isWithin(period, at)) });

const paid = (install: Install) => install.sales.some(({ usd }) => usd > 0);

const VALUES: Readonly<Record<FilterDimension | 'adgroup' | 'region' | 'city', keyof Install>> = {
  source: 'source',
  campaign: 'campaign',
  keyword: 'keyword',
  adgroup: 'adgroup',
  country: 'country',
  region: 'region',
  city: 'city',
  device: 'device',
  version: 'version',
};

export const keyOf = (install: Install, dimension: keyof typeof VALUES): string | null =>
  install[VALUES[dimension]] as string | null;

function figuresOf(installs: readonly Install[], period: Period) {
  const isIn = ({ at }: { at: number }) => isWithin(period, at);
  const fresh = installs.filter(({ firstSeenAt }) => isWithin(period, firstSeenAt));
  const visits = installs.flatMap((install) => install.visits.filter(isIn));
  const sales = installs.flatMap((install) => install.sales.filter(isIn));
  const trials = installs.filter(({ trialAt }) => trialAt && isWithin(period, trialAt));
  const gross = sumOf(sales.map(({ usd }) => Math.max(usd, 0)));
  const refunds = sumOf(sales.map(({ usd }) => Math.max(-usd, 0)));
  return {
    installs: people(fresh.length),
    conversion: fresh.length > 0 ? fresh.filter(paid).length / fresh.length : 0,
    revenueUsd: cents(people(gross - refunds)),
    activeUsers: people(installs.filter((install) => install.visits.some(isIn)).length),
    avgSessionSec: Math.round(sumOf(visits.map(({ seconds }) => seconds)) / (visits.length || 1)),
    subscriptions: people(sales.filter(({ kind }) => kind === 'trial_conversion').length),
    trials: people(trials.length),
    grossUsd: cents(people(gross)),
    refundsUsd: cents(people(refunds)),
  };
}

export function dashboard({ installs, settings, range }: Query): AnalyticsDashboard {
  const { timeZone } = settings;
  const { days, period, previous } = periodsOf(range, timeZone);
  const [now, before] = [figuresOf(installs, period), figuresOf(installs, previous)];
  const figures = Object.entries(now).map(([key, value]): [string, AnalyticsFigure] => {
    const old = before[key as keyof typeof before];
    return [key, { value, change: old > 0 ? value / old - 1 : null }];
  });
  const starts =
    range === 'today'
      ? Array.from(
          { length: Math.ceil((period.until - period.since) / HOUR_MS) },
          (_, hour) => period.since + hour * HOUR_MS,
        )
      : days.map((day) => startOfDay(day, timeZone));
  return {
    range,
    since: new Date(period.since).toISOString(),
    until: new Date(period.until).toISOString(),
    onlineUsers: installs.filter((one) => one.visits.some(({ at }) => at > Date.now() - ONLINE_MS))
      .length,
    kpis: Object.fromEntries(figures) as AnalyticsDashboard['kpis'],
    series: starts.map((since, place) => {
      const until = (starts[place + 1] ?? period.until + 1) - 1;
      const point = figuresOf(installs, { since, until });
      return {
        t: new Date(since).toISOString(),
        installs: point.installs,
        activeUsers: point.activeUsers,
        revenueUsd: point.revenueUsd,
        subscriptions: point.subscriptions,
      };
    }),
    bucket: range === 'today' ? 'hour' : 'day',
    timeZone,
  };
}

export function breakdown(query: Query, dimension: AnalyticsDimension): BreakdownRow[] {
  const { period } = periodsOf(query.range, query.settings.timeZone);
  const rows = new Map<string | null, BreakdownRow>();
  const rowOf = (key: string | null): BreakdownRow =>
    rows.getOrInsertComputed(key, () => ({ key, count: 0, payers: 0, revenueUsd: 0 }));
  if (dimension === 'screen' || dimension === 'entry' || dimension === 'exit') {
    for (const install of query.installs) {
      const visits = install.visits.filter(({ at }) => isWithin(period, at));
      if (dimension !== 'screen') {
        const place = dimension === 'entry' ? 0 : -1;
        for (const { screens } of visits) rowOf(screens.at(place) ?? null).count += 1;
        continue;
      }
      for (const screen of new Set(visits.flatMap(({ screens }) => screens))) {
        const row = rowOf(screen);
        const since = install.visits.find(({ screens }) => screens.includes(screen))?.at ?? 0;
        const after = { ...period, since: Math.max(since, period.since) };
        row.count += 1;
        row.revenueUsd = cents(row.revenueUsd + revenueIn(after, install));
      }
    }
  } else {
    for (const install of query.installs) {
      const isCounted =
        dimension === 'version'
          ? install.visits.some(({ at }) => isWithin(period, at))
          : isWithin(period, install.firstSeenAt);
      const key = keyOf(install, dimension);
      const revenue = revenueIn(period, install);
      const isAppleAds = install.source === 'apple_search_ads';
      if (!isCounted && !revenue) continue;
      if ((dimension === 'keyword' || dimension === 'adgroup') && !isAppleAds) continue;
      const row = rowOf(key);
      row.count += Number(isCounted);
      row.payers = (row.payers ?? 0) + Number(isCounted && paid(install));
      row.revenueUsd = cents(row.revenueUsd + revenue);
      if (dimension === 'region' || dimension === 'city') row.country = install.country;
    }
  }
  return [...rows.values()]
    .map((row) => ({
      ...row,
      count: people(row.count),
      payers: people(row.payers ?? 0),
      revenueUsd: cents(people(row.revenueUsd)),
    }))
    .sort((one, other) => other.count - one.count);
}

/** When an install reached a step, at that time or later. */
function reachedAt(install: Install, step: string, after: number): number | null {
  const times: Readonly<Record<string, (number | null)[]>> = {
    first_open: [install.firstSeenAt],
    trial_started: [install.trialAt],
    trial_converted: install.sales
      .filter(({ kind }) => kind === 'trial_conversion')
      .map(({ at }) => at),
    purchase: install.sales.map(({ at }) => at),
  };
  const screen = /^screen:(.+)/.exec(step)?.[1];
  const found = screen
    ? install.visits.filter(({ screens }) => screens.includes(screen)).map(({ at }) => at)
    : (times[step] ?? []);
  return found.find((time) => time !== null && time >= after) ?? null;
}

export function funnel({ installs, settings, range }: Query): FunnelReport {
  const { period } = periodsOf(range, settings.timeZone);
  const fresh = installs.filter(({ firstSeenAt }) => isWithin(period, firstSeenAt));
  let left = fresh.map((install) => ({ install, at: 0 }));
  const users = settings.funnel.map((step) => {
    left = left.flatMap(({ install, at: before }) => {
      const at = reachedAt(install, step, before);
      return at === null ? [] : [{ install, at }];
    });
    return left.length;
  });
  const share = (part: number, whole = 0) => (whole > 0 ? part / whole : 0);
  return {
    steps: settings.funnel.map((step, place) => ({
      step,
      users: people(users[place] ?? 0),
      ofFirst: share(users[place] ?? 0, users[0]),
      ofPrevious: place === 0 ? 1 : share(users[place] ?? 0, users[place - 1]),
    })),
    conversionPct: users[0] ? 100 * share(users.at(-1) ?? 0, users[0]) : null,
    arpuUsd: fresh.length > 0 ? cents(sumOf(fresh.map(revenueOf)) / fresh.length) : null,
  };
}

export function retention({ installs, settings, range }: Query): RetentionReport {
  const { timeZone } = settings;
  const unit = range === '30d' ? 'week' : 'day';
  const unitDays = unit === 'week' ? 7 : 1;
  const { days } = periodsOf(range, timeZone);
  const now = Date.now();
  const begin = (day: string, units: number) =>
    startOfDay(addDays(day, units * unitDays), timeZone);
  const cohorts = days
    .filter((_, place) => place % unitDays === 0)
    .map((day, place, all) => {
      const cohort = installs.filter(({ firstSeenAt }) =>
        isWithin({ since: begin(day, 0), until: begin(day, 1) - 1 }, firstSeenAt),
      );
      const values = Array.from({ length: all.length - place }, (_, units) => {
        const since = begin(day, units);
        if (since > now || cohort.length === 0) return null;
        const until = begin(day, units + 1) - 1;
        const isBack = ({ visits }: Install) =>
          visits.some(({ at }) => isWithin({ since, until }, at));
        return cohort.filter(isBack).length / cohort.length;
      });
      return { start: startText(day, timeZone), size: people(cohort.length), values };
    });
  return { unit, cohorts };
}

const LTV_DAYS = [1, 7, 30];

export function ltv(query: Query, dimension: keyof typeof VALUES): LtvReport {
  const { period } = periodsOf(query.range, query.settings.timeZone);
  const groups = Map.groupBy(
    query.installs.filter(({ firstSeenAt }) => isWithin(period, firstSeenAt)),
    (install) => keyOf(install, dimension),
  );
  const rows = [...groups].map(([key, installs]): LtvRow => {
    const windows = LTV_DAYS.map((days) => {
      const mature = installs.filter((one) => one.firstSeenAt + days * DAY_MS <= Date.now());
      const early = mature.flatMap(({ firstSeenAt, sales }) =>
        sales.filter(({ at }) => at < firstSeenAt + days * DAY_MS),
      );
      const revenueUsd = cents(people(sumOf(early.map(({ usd }) => usd))));
      return {
        days,
        matureInstalls: people(mature.length),
        revenueUsd,
        perInstall: mature.length > 0 ? revenueUsd / people(mature.length) : null,
      };
    });
    return {
      key,
      installs: people(installs.length),
      payers: people(installs.filter(paid).length),
      windows,
      revenueUsd: cents(people(sumOf(installs.map(revenueOf)))),
    };
  });
  return {
    since: new Date(period.since).toISOString(),
    until: new Date(period.until).toISOString(),
    rows: rows.sort((one, other) => other.installs - one.installs),
  };
}

const METRICS = ['installs', 'revenue', 'trials', 'conversion'] as const;
const UNUSUAL_PCT = 60;

/** Whole days alone: today isn't over. */
export function anomalies({ installs, settings, range }: Query): AnomalyAlert[] {
  const { days } = periodsOf(range, settings.timeZone);
  const first = addDays(days[0] ?? '', -14);
  const all = daysBetween(first, addDays(localDay(new Date(), settings.timeZone), -1));
  const figures = all.map((day) => {
    const since = startOfDay(day, settings.timeZone);
    const { revenueUsd: revenue, ...rest } = figuresOf(installs, {
      since,
      until: since + DAY_MS - 1,
    });
    return { ...rest, revenue };
  });
  return all.slice(14).flatMap((day, place) =>
    METRICS.flatMap((metric): AnomalyAlert[] => {
      const median = medianOf(figures.slice(place, place + 14).map((one) => one[metric]));
      const value = figures[place + 14]?.[metric] ?? 0;
      const changePct = median > 0 ? Math.round((value / median - 1) * 100) : 0;
      // Of a few trials a day any number is usual.
      if (Math.abs(changePct) < UNUSUAL_PCT || metric === 'conversion' || median < people(8))
        return [];
      const direction = changePct < 0 ? 'drop' : 'spike';
      const shown =
        metric === 'revenue'
          ? `$${Math.round(value).toLocaleString('en-US')}`
          : value.toLocaleString('en-US');
      const usual =
        metric === 'revenue'
          ? `$${Math.round(median).toLocaleString('en-US')}`
          : median.toLocaleString('en-US');
      const message = `${shown} ${metric} on this day, where ${usual} are usual.`;
      return [{ metric, day, direction, changePct, message }];
    }),
  );
}
