/** Reports come at different times: what two of them tell can only be compared on days that both know. */

type Pair = readonly [downloads: number | null, views: number | null];

/**
 * Downloads for each view of an app's product page, at most 1; null without any views. Downloads come from
 * everywhere, so the views have to be those of every source.
 */
export function storeConversion(days: Iterable<Pair>): number | null {
  let [downloads, views] = [0, 0];
  for (const [downloaded, viewed] of days) {
    if (downloaded === null || viewed === null) continue;
    downloads += downloaded;
    views += viewed;
  }
  return views > 0 ? Math.min(downloads / views, 1) : null;
}
