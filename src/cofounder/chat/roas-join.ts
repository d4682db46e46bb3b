/** Sets what ad networks say of their campaigns beside what the SDK saw of them. */

import type {
  AnalyticsDashboard,
  AnalyticsRange,
  ChannelRoasSection,
  LtvRow,
  RoasRow,
  RoasSeriesPoint,
  RoasTotals,
  SmartLinkStats,
} from '#common/analytics.ts';
import { type DayWindow, daysBetween } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { per } from '#common/per.ts';
import { overlapOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { lastDaysIn, localDay } from '#common/time-zones.ts';

export type SpendRow = {
  id: string;
  name: string;
  spend: number;
  currency: string;
  installs: number;
  /** Of the App Store app that it promotes, where the network tells it. */
  appAdamId?: string | null;
};

type JoinedRow = Omit<RoasRow, 'channel'>;

type RoasJoin = {
  rows: JoinedRow[];
  /** "MIXED" for several, null without any spend. */
  currency: string | null;
  /** Spend that can't be set against US dollars. */
  currencyMismatch: boolean;
  totals: RoasTotals;
};

const money = (amount: number) => rounded(amount, 2);

const ratio = (revenue: number, spend: number, isComparable: boolean) => {
  const value = isComparable && spend > 0 ? per(revenue, spend) : null;
  return value === null ? null : rounded(value, 3);
};

function currencyOf(spend: readonly SpendRow[]): string | null {
  const currencies = new Set(spend.map(({ currency }) => currency.toUpperCase()));
  return currencies.size > 1 ? 'MIXED' : ([...currencies][0] ?? null);
}

/** `appAdamId` leaves out what promotes other apps. */
export function joinRoas(
  spend: readonly SpendRow[],
  ltv: readonly LtvRow[],
  { appAdamId }: { appAdamId?: string | null } = {},
): RoasJoin {
  const own = spend.filter((row) => !appAdamId || !row.appAdamId || row.appAdamId === appAdamId);
  const unmatched = new Map(ltv.flatMap((row) => (row.key === null ? [] : [[row.key, row]])));
  const currency = currencyOf(own);
  const isComparable = currency === null || currency === 'USD';
  const paid = own.map((row): JoinedRow => {
    const seen = unmatched.get(row.id);
    unmatched.delete(row.id);
    const cpi = seen?.installs ? per(row.spend, seen.installs) : null;
    return {
      id: row.id,
      name: row.name,
      spend: money(row.spend),
      currency: row.currency.toUpperCase(),
      adInstalls: Math.round(row.installs),
      sdkInstalls: seen?.installs ?? 0,
      payers: seen?.payers ?? 0,
      revenueUsd: money(seen?.revenueUsd ?? 0),
      windows: seen?.windows ?? [],
      cpi: cpi === null ? null : money(cpi),
      roas: ratio(seen?.revenueUsd ?? 0, row.spend, isComparable),
    };
  });
  const unpaid = [...unmatched].map(
    ([key, seen]): JoinedRow => ({
      id: key,
      name: key,
      spend: 0,
      currency: currency ?? 'USD',
      adInstalls: 0,
      sdkInstalls: seen.installs,
      payers: seen.payers,
      revenueUsd: money(seen.revenueUsd),
      windows: seen.windows,
      cpi: null,
      roas: null,
    }),
  );
  const rows = [...paid, ...unpaid].sort(
    (one, other) => other.spend - one.spend || other.revenueUsd - one.revenueUsd,
  );
  const totalSpend = money(sumOf(rows.map((row) => row.spend)));
  const totalRevenue = money(sumOf(rows.map((row) => row.revenueUsd)));
  return {
    rows,
    currency,
    currencyMismatch: !isComparable,
    totals: {
      spend: totalSpend,
      revenueUsd: totalRevenue,
      adInstalls: sumOf(rows.map((row) => row.adInstalls)),
      sdkInstalls: sumOf(rows.map((row) => row.sdkInstalls)),
      roas: ratio(totalRevenue, totalSpend, isComparable),
    },
  };
}

type ChannelJoin = RoasJoin & Pick<ChannelRoasSection, 'unlinked' | 'linksWithoutCampaignId'>;

/** Campaigns are known by the smart links that carry their ids. */
export function joinChannelRoas(
  channel: string,
  spend: readonly SpendRow[],
  links: readonly SmartLinkStats[],
): ChannelJoin {
  const own = links.filter(({ link }) => link.channel === channel);
  const campaignOf = ({ link }: SmartLinkStats) => link.externalId?.trim() ?? '';
  const groups = Map.groupBy(
    own.filter((entry) => campaignOf(entry) !== ''),
    campaignOf,
  );
  const ltv = [...groups].map(
    ([key, entries]): LtvRow => ({
      key,
      installs: sumOf(entries.map(({ installs }) => installs)),
      payers: 0,
      windows: [],
      revenueUsd: sumOf(entries.map(({ revenueUsd }) => revenueUsd)),
    }),
  );
  const unlinked = spend.filter((row) => row.spend > 0 && !groups.has(row.id));
  const joined = joinRoas(
    spend.filter(({ id }) => groups.has(id)),
    ltv,
  );
  return {
    ...joined,
    rows: joined.rows.map((row) => {
      const names = groups.get(row.id)?.map(({ link }) => link.name);
      return row.spend === 0 && row.name === row.id
        ? { ...row, name: names?.join(', ') || row.id }
        : row;
    }),
    unlinked: {
      campaigns: unlinked.length,
      spend: money(sumOf(unlinked.map((row) => row.spend))),
    },
    linksWithoutCampaignId: own.filter((entry) => campaignOf(entry) === '').length,
  };
}

const COMPLETE_DAYS = { '7d': 7, '30d': 30 } as const;

/** The days of a range as an ad network counts them: complete ones, unless today alone is asked for. */
export function spendDays(range: AnalyticsRange, timeZone: string | null): DayWindow {
  const today = localDay(new Date(), timeZone);
  return range === 'today'
    ? { from: today, to: today }
    : lastDaysIn(timeZone, COMPLETE_DAYS[range]);
}

export type DailySpend = Record<string, { spend: number; installs: number }>;

const MAX_DAYS = 400;

/** The days that both know. The SDK's are those of the app's time zone, Apple's those of UTC. */
export function buildRoasSeries(
  paid: DayWindow,
  spend: DailySpend,
  {
    series,
    ...seenDays
  }: Pick<AnalyticsDashboard, 'since' | 'until' | 'timeZone'> & {
    series: readonly SeriesPoint[];
  },
): RoasSeriesPoint[] {
  const dayOf = (time: string) => localDay(new Date(time), seenDays.timeZone);
  const seen = Map.groupBy(series, ({ t }) => dayOf(t));
  const shared = overlapOf(paid, { from: dayOf(seenDays.since), to: dayOf(seenDays.until) });
  return (shared ? daysBetween(shared.from, shared.to) : []).slice(0, MAX_DAYS).map((day) => {
    const points = seen.get(day) ?? [];
    return {
      day,
      spend: money(spend[day]?.spend ?? 0),
      revenueUsd: money(sumOf(points.map(({ revenueUsd }) => revenueUsd))),
      installs: sumOf(points.map(({ installs }) => installs)),
      adInstalls: Math.round(spend[day]?.installs ?? 0),
    };
  });
}

type SeriesPoint = { t: string; installs: number; revenueUsd: number };
