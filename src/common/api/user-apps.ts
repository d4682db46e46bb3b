/** What the web API does for one of the owner's apps. */

import type { TableRow } from '../database.ts';
import { webRoute } from './route.ts';

/** An app's page in its store, as it is kept when somebody has looked there. */
export type StoreListing = Record<
  'title' | 'subtitle' | 'description' | 'version' | 'lastUpdateDate',
  string | null
> & { fileSizeBytes: number | string | null; languageCodes: string[] };

export const userAppRoutes = {
  /** Reads the store's page anew with `refresh`. */
  getStoreListing: webRoute<
    { rowId: string; country: string; refresh: 0 | 1; device?: string },
    { listing: StoreListing }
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
