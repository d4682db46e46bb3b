/** What the web API does for one of the owner's apps. */

import type { TableRow } from '../database.ts';
import { webRoute } from './route.ts';

export const userAppRoutes = {
  /** Reads the store's page anew with `refresh`. */
  getStoreListing: webRoute<
    { rowId: string; country: string; refresh: 0 | 1; device?: string },
    { listing: object }
  >()('GET', '/user-apps/:rowId/store-listing'),
  /** Has the store listing read now, and what changed in it recorded. */
  trackApp: webRoute<{ rowId: string; country: string }, { eventsCreated: number }>()(
    'POST',
    '/user-apps/:rowId/track?country',
  ),
  proposeRelease: webRoute<
    { rowId: string; country?: string; targetDate: string | null; source: 'user' },
    TableRow<'app_versions'>
  >()('POST', '/user-apps/:rowId/releases/propose'),
};
