/** The personas on this machine, each kept whole beside what is filtered by. */

import { randomUUID } from 'node:crypto';
import { asText, type LooseRecord } from '#common/loose-values.ts';
import { parseRecord } from '#common/parse-record.ts';
import type { Persona } from '#common/persona.ts';
import { MediaJobError } from '#ugc/errors.ts';
import { personaFromRow } from '#ugc/persona.ts';
import { LOCAL_OWNER, ugcDb } from './ugc-database.ts';

const personaFrom = (row: LooseRecord): Persona =>
  personaFromRow({
    ...parseRecord(String(row.row_json)),
    id: row.id,
    owner_email: LOCAL_OWNER,
    status: row.status,
    created_at: row.created_at,
    updated_at: row.updated_at,
  });

const rowOf = (id: string) => ugcDb().prepare('SELECT * FROM ugc_personas WHERE id = ?').get(id);

export function getPersona(id: string): Persona | null {
  const row = rowOf(id);
  return row ? personaFrom(row) : null;
}

export function requirePersona(id: string): Persona {
  const persona = getPersona(id);
  if (!persona) throw new MediaJobError('Persona not found', 'PERSONA_NOT_FOUND', 404);
  return persona;
}

/** In the order in which they were made. */
export const listPersonas = (): Persona[] =>
  ugcDb().prepare('SELECT * FROM ugc_personas ORDER BY created_at, rowid').all().map(personaFrom);

export function insertPersona(columns: LooseRecord): Persona {
  const id = randomUUID();
  const status = asText(columns.status) ?? 'draft';
  ugcDb()
    .prepare('INSERT INTO ugc_personas VALUES (?, ?, ?, ?4, ?4)')
    .run(id, status, JSON.stringify({ ...columns, status }), new Date().toISOString());
  return requirePersona(id);
}

/** Columns left out stay as they are. */
export function patchPersona(id: string, columns: LooseRecord): Persona {
  const row = rowOf(id);
  if (!row) return requirePersona(id);
  const merged = { ...parseRecord(String(row.row_json)), ...columns } as LooseRecord;
  const status = asText(merged.status) ?? String(row.status);
  ugcDb()
    .prepare('UPDATE ugc_personas SET status = ?, row_json = ?, updated_at = ? WHERE id = ?')
    .run(status, JSON.stringify({ ...merged, status }), new Date().toISOString(), id);
  return requirePersona(id);
}
