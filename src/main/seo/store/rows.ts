/** Rows as the database has them, and the records that are made of them. */

import { randomUUID } from 'node:crypto';
import type { SQLInputValue, SQLOutputValue } from 'node:sqlite';
import { camelCase } from '#common/camel-cased.ts';

export type Row = Record<string, SQLOutputValue>;

type Kinds = {
  flags?: readonly string[];
  /** Columns of JSON, with what stands for a text that can't be read. */
  json?: Readonly<Record<string, unknown>>;
};

export const newId = (prefix: string): string => `${prefix}_${randomUUID()}`;

/** Members are named like the columns, in camel case. */
export function recordOf<Record>(row: Row, { flags = [], json = {} }: Kinds = {}): Record {
  return Object.fromEntries(
    Object.entries(row).map(([column, value]) => {
      const member = camelCase(column);
      if (flags.includes(member)) return [member, value === 1];
      if (Object.hasOwn(json, member)) return [member, parsed(value, json[member])];
      return [member, value];
    }),
  ) as Record;
}

function parsed(text: SQLOutputValue | undefined, otherwise: unknown): unknown {
  try {
    return JSON.parse(String(text));
  } catch {
    return otherwise;
  }
}

/** Without a value it is the usual one. */
export function heldBetween(value: number | undefined, least: number, most: number, usual: number) {
  return Math.min(Math.max(Math.trunc(value ?? usual), least), most);
}

/** Conditions with their values, of which those that aren't asked for are left out. */
export function where(conditions: readonly (readonly [sql: string, ...SQLInputValue[]] | null)[]) {
  const asked = conditions.filter((condition) => condition !== null);
  return {
    sql: `WHERE ${asked.map(([sql]) => sql).join(' AND ')}`,
    values: asked.flatMap(([, ...values]) => values),
  };
}
