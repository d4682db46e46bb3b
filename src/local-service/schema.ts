/** The hosted service's tables, with the accounts on this machine and what each of them may reach. */

import { type LocalMigration, loadHostedSchema } from '#server/database/migrations.ts';
import { ACCOUNTS_SQL } from './accounts.ts';
import { ROW_ACCESS_SQL } from './row-access.ts';

/** One script, so that a table that is new gets its rules too. */
export const loadServiceSchema = (): LocalMigration[] =>
  loadHostedSchema().map((migration) => ({
    ...migration,
    sql: `${migration.sql}\n${ACCOUNTS_SQL}\n${ROW_ACCESS_SQL}`,
  }));
