/** Which rows an account reaches over the database's interface: its own, and what no one owns. */

import type { LocalDb, Statements } from '#server/database/connection.ts';

/**
 * Runs whenever the schema has changed, and looks only at tables that are new to it. Whose a row is says
 * its own column, or the row to which it belongs; whoever writes one must be its owner by every such
 * column. The service's own statements go past all this.
 */
export const ROW_ACCESS_SQL = `
do $$
begin
  if not exists (select from pg_roles where rolname = 'account') then
    create role account nologin;
  end if;
end
$$;
grant usage on schema auth to account;
grant usage on all sequences in schema public to account;

create or replace function auth.email() returns text language sql stable security definer as
  $$ select email from auth.users where id = auth.uid() $$;

do $$
declare
  found record;
  is_done boolean;
begin
  create temporary table owner_columns as
    select a.attrelid as relation, owner.place, a.attname as name, owner.rule
    from (values
      (1, 'user_id',       '= (select auth.uid())'),
      (2, 'owner_user_id', '= (select auth.uid())'),
      (3, 'owner_email',   '= (select auth.email())'),
      (4, 'user_app_id',   'in (select id from user_apps)')
    ) as owner (place, name, rule)
    join pg_attribute a on a.attname = owner.name and not a.attisdropped;

  -- Earlier versions looked at one column of a written row.
  for found in
    select polrelid::regclass as name from pg_policy
    where polname = 'own_rows' and polwithcheck is null
  loop
    execute format('drop policy own_rows on %s', found.name);
  end loop;

  loop
    is_done := true;
    for found in
      select t.oid::regclass as name, coalesce(
        (select format('%I %s', name, rule) from owner_columns where relation = t.oid
         order by place limit 1),
        (select format('%I in (select %I from %s)', a.attname, b.attname, f.confrelid::regclass)
         from pg_constraint f
         join pg_policy p on p.polrelid = f.confrelid
         join pg_attribute a on a.attrelid = t.oid and a.attnum = f.conkey[1]
         join pg_attribute b on b.attrelid = f.confrelid and b.attnum = f.confkey[1]
         where f.contype = 'f' and f.conrelid = t.oid
         order by f.conname limit 1)
      ) as rule, coalesce(
        (select string_agg(format('(%1$I is null or %1$I %2$s)', name, rule), ' and ')
         from owner_columns where relation = t.oid),
        'true'
      ) as other_rules
      from pg_class t
      where t.relnamespace = 'public'::regnamespace and t.relkind = 'r'
        and not exists (
          select from pg_policy p where p.polrelid = t.oid and p.polname = 'own_rows'
        )
    loop
      continue when found.rule is null;
      is_done := false;
      execute format('alter table %s enable row level security', found.name);
      execute format(
        'create policy own_rows on %s to account using (%s) with check (%2$s and %3$s)',
        found.name, found.rule, found.other_rules
      );
      execute format('grant select, insert, update, delete on %s to account', found.name);
    end loop;
    exit when is_done;
  end loop;
  drop table owner_columns;
  -- They say whose data somebody sees.
  revoke insert, update, delete on workspaces, workspace_members from account;

  -- Facts about the stores, which whoever finds them out writes down for all.
  for found in
    select t.oid::regclass as name from pg_class t
    where t.relnamespace = 'public'::regnamespace and t.relkind = 'r' and not t.relrowsecurity
      and t.relname ~ '^(ai_visibility|app|apple|asa|chart|keyword)_'
  loop
    execute format('grant select, insert, update, delete on %s to account', found.name);
  end loop;
end
$$;
`;

/** Each statement in a transaction that knows who asks. */
export function statementsOf(db: LocalDb, userId: string): Pick<Statements, 'query'> {
  return {
    query: (sql, params) =>
      db.transaction(async (transaction) => {
        await transaction.query(
          "select set_config('orvanta.user_id', $1, true), set_config('role', 'account', true)",
          [userId],
        );
        return transaction.query(sql, params);
      }),
  };
}
