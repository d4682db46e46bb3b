/** One product is often listed twice, once in each store. Every page and the agent go by the same build. */

import { parseStorePlatform } from './store-platform.ts';

/** The columns of `user_apps` that decide. */
type StoreBuild = {
  id: string;
  product_group_id: string | null;
  platform: string | null;
  app_icon_url: string | null;
};

/** The same for all builds of a product. */
export const productKeyOf = ({ product_group_id, id }: StoreBuild): string =>
  product_group_id ?? id;

const scoreOf = ({ platform, app_icon_url }: StoreBuild) =>
  (parseStorePlatform(platform) === 'apple' ? 2 : 0) + (app_icon_url ? 1 : 0);

/** The build that stands for its product: the App Store's, preferably with an icon, else the first. */
export function leadingBuildOf<Build extends StoreBuild>(builds: readonly Build[]): Build | null {
  const [first = null, ...others] = builds;
  return others.reduce(
    (best, build) => (best && scoreOf(build) <= scoreOf(best) ? best : build),
    first,
  );
}

/** One build a product, in the order in which the products first appear. */
export function dedupeUserAppsByProduct<Build extends StoreBuild>(
  builds: readonly Build[],
): Build[] {
  return [...Map.groupBy(builds, productKeyOf).values()].flatMap(
    (all) => leadingBuildOf(all) ?? [],
  );
}
