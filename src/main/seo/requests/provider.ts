/** The owner's login at DataForSEO. */

import type { seoProviderRoutes } from '#common/api/seo.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import type { Handlers } from '#server/api/area.ts';
import { ok } from '#server/http.ts';
import {
  getLocalProviderStatus,
  removeLocalProviderKey,
  setLocalProviderKey,
} from '../provider-login.ts';

export const providerOf = (database: DesktopDatabase): Handlers<typeof seoProviderRoutes> => ({
  getProvider: async (c) => ok(c, { provider: await getLocalProviderStatus() }),
  setProvider: async (c, { login, password }) => {
    const typed = { login: String(login ?? ''), password: String(password ?? '') };
    return ok(c, { provider: await setLocalProviderKey(database, typed) });
  },
  removeProvider: async (c) => {
    await removeLocalProviderKey(database);
    return ok(c, { deleted: true });
  },
});
