/** The week of a product as its briefing tells it: of all stores where that is known, else of those that are named. */

import type { DailyReport } from '#common/daily-report-schemas.ts';
import { addedUp, commonDays, figureOf } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { platformLabel } from '#common/store-platform.ts';
import type { RevenueCatSummary } from '#integrations/revenuecat/summary.ts';
import { weekOf } from '../../figures/store-metrics.ts';
import type { StoreFigures } from './loaders/store-figures.ts';

export type ProductWeek = Pick<
  DailyReport['health'],
  | `downloads${'Label' | 'Last7d' | 'Last7dDeltaPct' | 'Week'}`
  | `revenue${'Label' | 'Last7d' | 'Last7dDeltaPct' | 'Week'}`
  | 'newestDays'
>;

type Earned = Pick<RevenueCatSummary, 'revenue7d' | 'deltaRevenuePct' | 'revenueWeek'>;

/** The briefed store comes first. */
export const productWeek = (
  stores: readonly StoreFigures[],
  earned: Earned | null,
): ProductWeek => ({
  ...downloadsOf(stores),
  ...revenueOf(stores, earned),
  newestDays: Object.fromEntries(
    [
      ...stores.map(({ platform, metrics }) => [platformLabel(platform), metrics?.freshThrough]),
      ['RevenueCat', earned?.revenueWeek?.to],
    ].filter(([, day]) => day),
  ),
});

function downloadsOf(stores: readonly StoreFigures[]): ProductWeek {
  const months = stores.flatMap(({ platform, metrics }) =>
    metrics?.downloadsMonth ? [[platform, metrics.downloadsMonth] as const] : [],
  );
  const { known, leftOut } = commonDays(Object.fromEntries(months));
  const counted = months.filter(([platform]) => !leftOut.includes(platform));
  const week = figureOf(
    addedUp(
      known,
      counted.map(([, month]) => month),
    ),
    7,
  );
  const [first] = counted;
  if (!first || !week) return { downloadsLast7d: null, downloadsLast7dDeltaPct: null };
  return {
    downloadsLabel:
      counted.length === stores.length ? 'Downloads' : `${platformLabel(first[0])} downloads`,
    downloadsLast7d: week.value,
    downloadsLast7dDeltaPct: week.change === null ? null : rounded(week.change, 1),
    downloadsWeek: weekOf(week),
  };
}

/** What customers paid in one store and what the other leaves of it don't add up. */
function revenueOf(stores: readonly StoreFigures[], earned: Earned | null): ProductWeek {
  if (earned && earned.revenue7d !== null) {
    return {
      revenueLabel: 'Revenue',
      revenueLast7d: earned.revenue7d,
      revenueLast7dDeltaPct: earned.deltaRevenuePct,
      revenueWeek: earned.revenueWeek ?? undefined,
    };
  }
  const store = stores.find(({ metrics }) => metrics?.revenue7d != null);
  if (!store?.metrics) return { revenueLast7d: null, revenueLast7dDeltaPct: null };
  return {
    revenueLabel: `${platformLabel(store.platform)} ${store.platform === 'apple' ? 'proceeds' : 'revenue'}`,
    revenueLast7d: store.metrics.revenue7d,
    revenueLast7dDeltaPct: store.metrics.deltaRevenuePct,
    revenueWeek: store.metrics.revenueWeek ?? undefined,
  };
}
