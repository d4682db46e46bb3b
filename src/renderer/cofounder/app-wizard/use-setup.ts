/** Puts the chosen app into the user's list, where it isn't there yet, and the co-founder to work on it. */

import { useMutation, useQueryClient } from '@tanstack/react-query';
import type { OnboardingResult } from '#common/api/onboarding.ts';
import { parseStorePlatform, toPersistPlatform } from '#common/store-platform.ts';
import { useSession } from '#renderer/data/session.ts';
import type { StorePlace } from '#renderer/data/store-app-finder.tsx';
import { liveApp, type StoreHit } from '#renderer/data/store-hits.tsx';
import {
  appTitle,
  getUserApps,
  normalizePlatform,
  type UserApp,
  useAddUserApp,
} from '#renderer/data/user-apps.ts';
import { useCofounderOnboard } from '../data/onboarding.ts';
import { handOverApps } from '../local-sync.ts';
import { useCofounderRuntime } from '../settings/runtime.ts';

export type PickedApp = StorePlace & { hit: StoreHit };

/** One that the owner has in the list already. */
export const pickedApp = (app: UserApp): PickedApp => ({
  platform: parseStorePlatform(app.platform),
  country: 'us',
  hit: {
    id: app.app_id,
    appId: app.app_id,
    storeAppId: app.store_app_id,
    title: appTitle(app),
    developer: app.developer_name ?? '',
    iconUrl: app.app_icon_url,
  },
});

export type SetUpApp = { added: UserApp; result: OnboardingResult };

type Listed = Pick<UserApp, 'app_id' | 'store_app_id' | 'platform'>;

/** Google Play apps are numbered by the user's own list. */
function rowOfPicked<App extends Listed>(
  { hit, platform }: Pick<PickedApp, 'hit' | 'platform'>,
  apps: readonly App[],
): App | undefined {
  const storeId = hit.storeAppId ?? String(hit.id);
  return platform === 'google'
    ? apps.find(
        (app) => normalizePlatform(app.platform) === 'google' && app.store_app_id === storeId,
      )
    : apps.find(({ app_id }) => app_id === Number(hit.id));
}

export function useSetup() {
  const queryClient = useQueryClient();
  const { user, userId, sessionUserId, accessToken } = useSession();
  const { mutateAsync: addApp } = useAddUserApp(userId ?? '');
  const { mutateAsync: onboard } = useCofounderOnboard();
  const isLocal = useCofounderRuntime().data?.mode === 'local';
  return useMutation({
    mutationFn: async (picked: PickedApp): Promise<SetUpApp> => {
      if (!userId) throw new Error('Not signed in.');
      const { hit, platform, country } = picked;
      const app =
        rowOfPicked(picked, await getUserApps(userId)) ?? (await addApp(liveApp(hit, platform)));
      // Otherwise it wouldn't know the app whose competitors it is to find.
      if (isLocal && accessToken && userId === sessionUserId) {
        await handOverApps(accessToken, await getUserApps(userId), user);
      }
      const result = await onboard({
        appId: app.app_id,
        country,
        platform: toPersistPlatform(platform),
        ...(app.store_app_id && { storeAppId: app.store_app_id }),
      });
      return { added: app, result };
    },
    onSuccess: () => queryClient.invalidateQueries({ queryKey: ['aso'] }),
  });
}
