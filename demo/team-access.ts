/**
 * What members of a team read and write of its owner's rows. Reading requests run in transactions that
 * can't write, and by that the rules tell them apart: a viewer's apps are there for them alone. Rows that
 * belong to an app follow it.
 */

import { statementsOf } from '#local-service/row-access.ts';
import type { LocalDb } from '#server/database/connection.ts';
import { createLocalPostgrestFetch } from '#server/database/endpoint.ts';
import { SchemaCache } from '#server/database/schema-cache.ts';

const TEAM_ACCESS_SQL = `
create or replace function auth.seats()
returns table (workspace_id uuid, owner_user_id uuid, app_scope uuid[])
language sql stable security definer as $$
  select w.id, w.owner_user_id, m.app_scope
  from public.workspace_members m join public.workspaces w on w.id = m.workspace_id
  where m.user_id = auth.uid()
    and (m.role <> 'viewer' or current_setting('transaction_read_only') = 'on')
$$;
drop policy if exists team_rows on workspaces;
create policy team_rows on workspaces for select to account
  using (id in (select workspace_id from auth.seats()));
drop policy if exists team_rows on user_apps;
create policy team_rows on user_apps to account using (exists (
  select from auth.seats() as seat
  where seat.owner_user_id = user_id and (seat.app_scope is null or id = any(seat.app_scope))
));
`;

/** Answers what a page reads as the user with this id. */
export async function teamReader(db: LocalDb) {
  await db.exec(TEAM_ACCESS_SQL);
  const schema = new SchemaCache(db);
  const readOnly: LocalDb = {
    ...db,
    transaction: (run) =>
      db.transaction(async (transaction) => {
        await transaction.query('set transaction read only');
        return run(transaction);
      }),
  };
  return (userId: string, request: Request) =>
    createLocalPostgrestFetch({ db: statementsOf(readOnly, userId), schema })(request);
}
