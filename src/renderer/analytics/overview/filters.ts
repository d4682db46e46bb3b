import type { AnalyticsFilter } from '#common/analytics.ts';

export const isSameFilter = (one: AnalyticsFilter, other: AnalyticsFilter): boolean =>
  one.dimension === other.dimension && one.value === other.value;

/** One filter a dimension: the same one again takes it away, another takes its place. */
export function toggleFilter(
  filters: readonly AnalyticsFilter[],
  filter: AnalyticsFilter,
): AnalyticsFilter[] {
  const others = filters.filter(({ dimension }) => dimension !== filter.dimension);
  return filters.some((one) => isSameFilter(one, filter)) ? others : [...others, filter];
}
