/** What each of the user's RevenueCat projects earned through Apple Ads, and whose app it is. */

import type { SyncFailure } from '#bridge/sync.ts';
import { counted } from '#common/counted.ts';
import type { DayWindow } from '#common/days.ts';
import { getCredentials } from '#main/databases/connector-store.ts';
import { namesOrCount, SyncErrors } from '#main/datasets/failures.ts';
import {
  type ProjectAttribution,
  readAttribution,
  recentAttribution,
} from '#main/datasets/revenuecat/attribution.ts';
import {
  listRevenueCatKeys,
  mergeProjectsByKey,
  reachProjects,
  revenueCatKeyId,
} from '#main/datasets/revenuecat/keys.ts';

type AttributedRevenue = {
  /** By id. What is stored of the others stays: it is unknown now. */
  projects: Map<string, ProjectAttribution>;
  failures: SyncFailure[];
};

/** `currency` is that of the ad spend, so that the two can be set off against each other. */
export async function readAttributedRevenue(
  window: DayWindow,
  currency: string,
): Promise<AttributedRevenue> {
  const primary = (await getCredentials())?.revenueCat?.apiKey;
  const keys = new Map(
    [primary, ...(await listRevenueCatKeys())].flatMap((key) =>
      key ? [[revenueCatKeyId(key), key]] : [],
    ),
  );
  const [keyErrors, errors] = [new SyncErrors(), new SyncErrors()];
  const outcomes = await reachProjects(keys, keyErrors);
  const projects = new Map<string, ProjectAttribution>();
  for (const { keyId, project } of mergeProjectsByKey(outcomes)) {
    try {
      const attributed =
        recentAttribution(project.id, window, currency) ??
        (await readAttribution(keys.get(keyId) ?? '', project.id, window, currency));
      projects.set(project.id, attributed);
    } catch (error) {
      errors.add(project.name, error);
    }
  }
  const failures = [
    ...keyErrors.failures(
      (ids) => `The revenue behind ${counted(ids.length, 'RevenueCat key')} stays as it was`,
    ),
    ...errors.failures(
      (names) => `The revenue of ${namesOrCount(names, 'project')} stays as it was`,
    ),
  ];
  return { projects, failures };
}
