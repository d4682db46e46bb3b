/** How often posts were seen. */

import type { AnalyticsDashboard, OrganicPost, OrganicReport } from '#common/analytics.ts';
import { sumOf } from '#common/figures.ts';

const viewsOf = ({ metrics }: OrganicPost): number => metrics?.views ?? 0;

/** What was published from here since then; other posts don't tell when they appeared. */
export const postsSince = ({ posts }: OrganicReport, sinceMs: number): OrganicPost[] =>
  posts
    .filter(({ id, publishedAt }) => id && publishedAt && Date.parse(publishedAt) >= sinceMs)
    .sort((one, other) => viewsOf(other) - viewsOf(one));

export function organicTotals(
  report: OrganicReport | undefined,
  sinceMs: number,
): { posts: number; views: number } | null {
  if (!report) return null;
  const posts = postsSince(report, sinceMs);
  return report.totals ?? { posts: posts.length, views: sumOf(posts.map(viewsOf)) };
}

/** Every post counts for the bucket in which it appeared. */
export function viewsByBucket(
  { series }: Pick<AnalyticsDashboard, 'series'>,
  report: OrganicReport | undefined,
): number[] {
  const starts = series.map(({ t }) => Date.parse(t));
  const views = starts.map(() => 0);
  for (const post of report?.posts ?? []) {
    const time = post.id && post.publishedAt ? Date.parse(post.publishedAt) : Number.NaN;
    const place = starts.findLastIndex((start) => start <= time);
    if (place >= 0) views[place] = (views[place] ?? 0) + viewsOf(post);
  }
  return views;
}
