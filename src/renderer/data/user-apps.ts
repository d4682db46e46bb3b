/** The owner's apps as the screens read and change them. */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { parseRecord } from '#common/parse-record.ts';
import { dedupeUserAppsByProduct } from '#common/products.ts';
import { parseStorePlatform, platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { afterFailure } from './api/hooks.ts';
import { supabase } from './session.ts';
import {
  addUserApp as addRow,
  type IndividualDelivery,
  listUserApps,
  type NewUserApp,
  removeUserApp,
  setCofounderEnabled,
  setCofounderIndividualDelivery,
  type UserApp,
  type UserAppChange,
  updateUserApp as updateRow,
} from './user-apps-table.ts';

export type {
  NewUserApp,
  UserApp,
  UserAppChange,
} from './user-apps-table.ts';

/** One family: a change of any app makes the lists and the searches of all load again. */
export const userAppsKeys = {
  all: ['user-apps'],
  search: (query: string, country: string, platform: StorePlatform) => [
    'user-apps',
    'search',
    query,
    country,
    platform,
  ],
} as const;

export const getUserApps = (userId: string): Promise<UserApp[]> => listUserApps(supabase, userId);

export const addUserApp = (userId: string, app: NewUserApp): Promise<UserApp> =>
  addRow(supabase, userId, app);

export const updateUserApp = (
  userId: string,
  appId: number,
  change: UserAppChange,
): Promise<UserApp> => updateRow(supabase, userId, appId, change);

export const removeUserAppByRowId = (userId: string, rowId: string): Promise<void> =>
  removeUserApp(supabase, userId, rowId);

/** The last list, so that the window's first picture has the apps already. */
const REMEMBERED_KEY = 'orvanta-desktop:apps';

function rememberedApps(userId: string | null | undefined): UserApp[] | undefined {
  const remembered = parseRecord(localStorage.getItem(REMEMBERED_KEY) ?? '');
  const isTheirs = userId && remembered?.userId === userId && Array.isArray(remembered.apps);
  return isTheirs ? (remembered.apps as UserApp[]) : undefined;
}

async function readApps(userId: string): Promise<UserApp[]> {
  const apps = await getUserApps(userId);
  try {
    localStorage.setItem(REMEMBERED_KEY, JSON.stringify({ userId, apps }));
  } catch {
    // There is no room for a list with large pictures; the next start waits for it.
  }
  return apps;
}

const appsQueryOf = (userId: string | null | undefined) => ({
  queryKey: userAppsKeys.all,
  queryFn: () => readApps(userId as string),
  enabled: Boolean(userId),
  initialData: () => rememberedApps(userId),
  initialDataUpdatedAt: 0,
  refetchInterval: afterFailure,
});

/** Every store build. */
export const useUserApps = (userId: string | null | undefined) => useQuery(appsQueryOf(userId));

export type AppsQuery = ReturnType<typeof useUserApps>;

/** One row a product. */
export const useProductApps = (userId: string | null | undefined) =>
  useQuery({ ...appsQueryOf(userId), select: dedupeUserAppsByProduct<UserApp> });

const liveProducts = (builds: UserApp[]) =>
  dedupeUserAppsByProduct(builds.filter(({ is_live }) => is_live));

/** One row a product that is in a store, oldest first. */
export const useLiveApps = (userId: string | null | undefined) =>
  useQuery({ ...appsQueryOf(userId), select: liveProducts });

function useAppsMutation<Input, Result>(run: (input: Input) => Promise<Result>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: run,
    onSuccess: () => queryClient.invalidateQueries({ queryKey: userAppsKeys.all }),
  });
}

export const useAddUserApp = (userId: string) =>
  useAppsMutation((app: NewUserApp) => addUserApp(userId, app));

export const useSetCofounderEnabled = (userId: string) =>
  useAppsMutation((change: { rowIds: readonly string[]; enabled: boolean }) =>
    setCofounderEnabled(supabase, userId, change),
  );

export const useSetCofounderIndividualDelivery = (userId: string) =>
  useAppsMutation(({ rowId, ...change }: IndividualDelivery & { rowId: string }) =>
    setCofounderIndividualDelivery(supabase, userId, rowId, change),
  );

export const normalizePlatform = (platform: string | null | undefined): StorePlatform =>
  parseStorePlatform(platform);

type Named = Pick<UserApp, 'app_name' | 'bundle_id' | 'store_app_id'>;

export const getUserAppLabel = (app: Named): string =>
  app.app_name || app.bundle_id || app.store_app_id;

/** "App Store, Google Play": where the builds of the app's product are. */
export function storesOfProduct(app: UserApp, allApps: readonly UserApp[]): string {
  const { id, product_group_id: product } = app;
  const builds = allApps.filter(
    (other) => other.id === id || (product !== null && other.product_group_id === product),
  );
  const stores = new Set(builds.map((build) => platformLabel(normalizePlatform(build.platform))));
  return [...stores].join(', ');
}

/** Names a product by the app that stands for it and the stores that its builds are in. */
export const productGroupLabel = (app: UserApp, allApps: readonly UserApp[]): string =>
  `${getUserAppLabel(app)} · ${storesOfProduct(app, allApps)}`;

/** How the window itself calls an app. */
export const appTitle = (app: Pick<UserApp, 'app_name' | 'app_id'>): string =>
  app.app_name || `App ${app.app_id}`;
