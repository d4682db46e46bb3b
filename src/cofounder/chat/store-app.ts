/** Which app of a store a tool call means, and whose figures those are. */

import { z } from 'zod';
import { loadAppsOfUser } from '#server/owner-apps.ts';
import { storeBuildsIn } from '#server/store-builds.ts';
import { resolveWebUserIdByEmail } from '#server/web-user.ts';

/** Without one the current app is meant: the chat's instructions say so once for all tools. */
export const anyAppInput = z.string().optional();

/** Store figures are kept under the id of the owner's account. */
export async function resolveUser(
  ownerEmail: string,
): Promise<{ userId: string } | { error: string }> {
  const userId = await resolveWebUserIdByEmail(ownerEmail);
  return userId
    ? { userId }
    : {
        error:
          "The owner's account isn't known here yet, so there are no store figures. Say so, and answer from other data.",
      };
}

type AppStoreApp = {
  userId: string;
  appId: string;
  /** For whoever answers from one store alone. */
  elsewhere: { alsoOnGooglePlay?: string };
};

/** The product's build in the App Store, whichever build was named. */
export async function resolveAppStoreApp(
  ownerEmail: string,
  appId: string,
): Promise<AppStoreApp | { error: string }> {
  const user = await resolveUser(ownerEmail);
  if ('error' in user) return user;
  const { appleId, packageName, name } = storeBuildsIn(await loadAppsOfUser(user.userId), appId);
  if (!appleId) {
    return {
      error: `${name ?? appId} isn't in the App Store, only on Google Play. google_play_app_analytics has its figures there.`,
    };
  }
  const alsoOnGooglePlay = `These are the App Store's figures alone. The product is on Google Play too: google_play_app_analytics with package_name ${packageName} has its figures there. Name both stores.`;
  return { ...user, appId: appleId, elsewhere: packageName ? { alsoOnGooglePlay } : {} };
}
