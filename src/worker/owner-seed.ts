/** Makes the signed-in user and their apps known to the agent's own database. */

import type { CofounderSeed } from '#common/cofounder-messages.ts';
import type { LocalDb, Statements } from '#server/database/connection.ts';
import { describeTable } from './table-description.ts';

type Owner = { id: string; email: string };

export async function seedLocalOwner(
  db: LocalDb,
  owner: Owner,
  { fullName, apps }: CofounderSeed,
): Promise<{ apps: number }> {
  const columns = await describeTable(db, 'user_apps');
  const records = apps.map((app) => {
    const known = Object.entries(app).filter(([name]) => columns?.columns.has(name));
    return { ...Object.fromEntries(known), user_id: owner.id };
  });
  await db.transaction(async (transaction) => {
    await writeUser(transaction, owner, fullName);
    // First, because an owner has each app once.
    await retireOtherApps(transaction, owner, records);
    if (records.length > 0) await writeApps(transaction, records);
  });
  return { apps: records.length };
}

/** An account made anew has another id: services look for the owner by the address, which names one. */
async function writeUser(db: Statements, { id, email }: Owner, fullName: string | null) {
  await db.query(
    'update auth.users set email = null where lower(trim(email)) = lower(trim($1)) and id <> $2',
    [email, id],
  );
  await db.query(
    `insert into auth.users (id, email, raw_user_meta_data) values ($1, $2, $3)
     on conflict (id) do update set
       email = excluded.email, raw_user_meta_data = excluded.raw_user_meta_data`,
    [id, email, { full_name: fullName }],
  );
}

async function writeApps(db: Statements, records: readonly object[]) {
  const names = [...new Set(records.flatMap((record) => Object.keys(record)))];
  const list = names.map((name) => `"${name}"`).join(', ');
  const assignments = names
    .filter((name) => name !== 'id')
    .map((name) => `"${name}" = excluded."${name}"`);
  await db.query(
    `insert into public.user_apps (${list})
     select ${list} from json_populate_recordset(null::public.user_apps, $1::json)
     on conflict (id) do update set ${assignments.join(', ')}`,
    [JSON.stringify(records)],
  );
}

/**
 * Apps that the owner has removed stay for their history, without the ids by which services find an app:
 * one that is added again has a new row. Nobody is to approve a change of one that is gone.
 */
async function retireOtherApps(db: Statements, owner: Owner, records: readonly object[]) {
  await db.query(
    `with seeded as (select * from json_populate_recordset(null::public.user_apps, $2::json)),
     retired as (
       select id, app_id::text from public.user_apps
       where user_id = $1 and id not in (select id from seeded)
     ),
     dropped as (
       delete from public.cofounder_actions
       where owner_email = lower(trim($3)) and status = 'proposed'
         and app_id in (select app_id from retired)
         and app_id not in (select app_id::text from seeded where app_id is not null)
         -- A list without any app may be one that couldn't be read.
         and exists (select from seeded)
     )
     update public.user_apps set cofounder_enabled = false, app_id = null, store_app_id = null
     where id in (select id from retired)`,
    [owner.id, JSON.stringify(records), owner.email],
  );
}
