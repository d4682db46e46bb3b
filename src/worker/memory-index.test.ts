import { beforeAll, expect, test } from 'vitest';
import type { LocalDb } from '#server/database/connection.ts';
import { testDatabase } from '#server/database/test-database.ts';
import { startMemoryIndex } from './memory-index.ts';

let db: LocalDb;

beforeAll(async () => {
  ({ db } = await testDatabase());
});

test('memories are found while they wait for their index, and keep their time when they come into it', async () => {
  await db.exec(`
    insert into cofounder_memory_facts (owner_email, key, value, embedding, is_indexed, updated_at)
    select 'ida@example.com', 'fact ' || place, 'Surf ' || place,
      (array_fill(1, array[place]) || array_fill(0, array[1536 - place]))::vector, place % 3 = 0, '2026-01-01'
    from generate_series(1, 50) as place`);
  const nearest = async () => {
    const { rows } = await db.query(
      `select value from match_memory_facts(
         (array_fill(1, array[20]) || array_fill(0, array[1516]))::vector, 'ida@example.com', null, 4)`,
    );
    return rows.map(({ value }) => value);
  };
  const waiting = async () => {
    const { rows } = await db.query(
      `select count(*) filter (where not is_indexed)::int as waiting,
         count(*) filter (where updated_at > '2026-01-01')::int as changed from cofounder_memory_facts`,
    );
    return rows[0];
  };
  const found = ['Surf 20', 'Surf 21', 'Surf 19', 'Surf 22'];
  expect(await nearest()).toEqual(found);
  const stop = startMemoryIndex(db);
  await expect.poll(waiting).toEqual({ waiting: 0, changed: 0 });
  await stop();
  expect(await nearest()).toEqual(found);
});
