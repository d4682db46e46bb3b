/** An earlier version's files lack what makes reading them fast until somebody opens them to write. */

import { stateOfStoreFile } from '#main/databases/connector-store.ts';
import { googlePlayDb } from './google-play/tables.ts';
import { paidSocialDb } from './paid-social/snapshots.ts';

export function renewTables(): void {
  if (stateOfStoreFile('google_play')) googlePlayDb();
  if (stateOfStoreFile('paid_social')) paidSocialDb();
}
