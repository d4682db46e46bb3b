/** The week of a product as its briefing tells it: of all stores where that is known, else of those that are named. */

import type { DailyReport } from '#common/daily-report-schemas.ts';
import type { DayWindow } from '#common/days.ts';
import { sumOf } from '#common/figures.ts';
import { changeOf, commonDays, spanOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { platformLabel } from '#common/store-platform.ts';
import type { RevenueCatSummary } from '#integrations/revenuecat/summary.ts';
import type { StoreFigures } from './loaders/store-figures.ts';

export type ProductWeek = Pick<
  DailyReport['health'],
  | `downloads${'Label' | 'Last7d' | 'Last7dDeltaPct' | 'Week'}`
  | `revenue${'Label' | 'Last7d' | 'Last7dDeltaPct' | 'Week'}`
>;

type Earned = Pick<RevenueCatSummary, 'revenue7d' | 'deltaRevenuePct' | 'revenueWeek'>;

/** The briefed store comes first. */
export const productWeek = (
  stores: readonly StoreFigures[],
  earned: Earned | null,
): ProductWeek => ({
  ...downloadsOf(stores),
  ...revenueOf(stores, earned),
});

const daysOf = (week: DayWindow | null): DayWindow | undefined =>
  week ? { from: week.from, to: week.to } : undefined;

function downloadsOf(stores: readonly StoreFigures[]): ProductWeek {
  const { leftOut } = commonDays(
    Object.fromEntries(
      stores.map(({ platform, metrics }) => [platform, metrics?.downloadsWeek ?? null]),
    ),
  );
  const counted = stores.flatMap(({ platform, metrics }) =>
    metrics?.downloads7d == null || leftOut.includes(platform)
      ? []
      : [{ ...metrics, platform, now: metrics.downloads7d }],
  );
  const [first] = counted;
  if (!first) return { downloadsLast7d: null, downloadsLast7dDeltaPct: null };
  const now = sumOf(counted.map((store) => store.now));
  const before = counted.map((store) => weekBefore(store.now, store.deltaDownloadsPct));
  const change = before.includes(null) ? null : changeOf(sumOf(before.map(Number)), now);
  return {
    downloadsLabel:
      counted.length === stores.length ? 'Downloads' : `${platformLabel(first.platform)} downloads`,
    downloadsLast7d: now,
    downloadsLast7dDeltaPct: change === null ? null : rounded(change, 1),
    downloadsWeek: daysOf(spanOf(counted.map(({ downloadsWeek }) => downloadsWeek))),
  };
}

const weekBefore = (now: number, changePct: number | null): number | null =>
  changePct === null || changePct <= -100 ? null : now / (1 + changePct / 100);

/** What customers paid in one store and what the other leaves of it don't add up. */
function revenueOf(stores: readonly StoreFigures[], earned: Earned | null): ProductWeek {
  if (earned && earned.revenue7d !== null) {
    return {
      revenueLabel: 'Revenue',
      revenueLast7d: earned.revenue7d,
      revenueLast7dDeltaPct: earned.deltaRevenuePct,
      revenueWeek: daysOf(earned.revenueWeek),
    };
  }
  const store = stores.find(({ metrics }) => metrics?.revenue7d != null);
  if (!store?.metrics) return { revenueLast7d: null, revenueLast7dDeltaPct: null };
  return {
    revenueLabel: `${platformLabel(store.platform)} ${store.platform === 'apple' ? 'proceeds' : 'revenue'}`,
    revenueLast7d: store.metrics.revenue7d,
    revenueLast7dDeltaPct: store.metrics.deltaRevenuePct,
    revenueWeek: daysOf(store.metrics.revenueWeek),
  };
}
