/** The owner's login at DataForSEO. */

import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { notFound, unsupported } from '../errors.ts';
import {
  getLocalProviderStatus,
  removeLocalProviderKey,
  setLocalProviderKey,
} from '../provider-login.ts';
import type { SeoRequest } from './read-input.ts';

export async function handleSettings(
  { method, first, body }: SeoRequest,
  database: DesktopDatabase,
) {
  if (first === 'mailboxes') throw unsupported('Outreach mailboxes');
  if (first !== 'provider') throw notFound();
  switch (method) {
    case 'GET':
      return { provider: await getLocalProviderStatus() };
    case 'PUT': {
      const { login, password } = body;
      const typed = { login: String(login ?? ''), password: String(password ?? '') };
      return { provider: await setLocalProviderKey(database, typed) };
    }
    case 'DELETE':
      await removeLocalProviderKey(database);
      return { deleted: true };
    default:
      throw notFound();
  }
}
