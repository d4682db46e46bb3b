/**
 * What members of a team read and write of its owner's rows: apps, and what pages keep beside them, such
 * as saved reports. Reading requests run in transactions that can't write, and by that the rules tell them
 * apart: a viewer's rows are there for them alone. Who has a seat for some apps sees what belongs to these.
 * No account writes what is known of the market.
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
create or replace function auth.keep_owner() returns trigger language plpgsql as $$
begin
  raise exception 'This stays with the owner of the workspace.' using errcode = '42501';
end
$$;
do $$
declare
  found record;
begin
  for found in
    select t.relname as name, case
      when t.relname = 'user_apps' then 'id = any(seat.app_scope)'
      when bool_or(a.attname = 'user_app_id') then 'user_app_id = any(seat.app_scope)'
      else 'false'
    end as is_in_scope
    from pg_class t join pg_attribute a on a.attrelid = t.oid and not a.attisdropped
    where t.relnamespace = 'public'::regnamespace and t.relkind = 'r'
    group by t.relname
    having bool_or(a.attname = 'user_id')
      and (bool_or(a.attname = 'user_app_id') or t.relname in ('user_apps', 'app_explorer_history'))
  loop
    execute format('drop policy if exists team_rows on %I', found.name);
    execute format(
      'create policy team_rows on %I to account using (exists (
         select from auth.seats() as seat
         where seat.owner_user_id = user_id and (seat.app_scope is null or %s)))',
      found.name, found.is_in_scope
    );
    -- Whoever may change a row of the team would otherwise make it their own.
    execute format(
      'create or replace trigger keep_owner before update on %I for each row
       when (old.user_id is distinct from new.user_id and auth.uid() is not null)
       execute function auth.keep_owner()',
      found.name
    );
  end loop;
  -- On one machine its owner's programs write these; here they tell everybody of the market.
  for found in
    select oid::regclass as name from pg_class
    where relnamespace = 'public'::regnamespace and relkind = 'r' and not relrowsecurity
  loop
    execute format('revoke insert, update, delete on %s from account', found.name);
  end loop;
end
$$;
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
