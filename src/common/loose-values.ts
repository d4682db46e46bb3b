/**
 * Reading replies whose shape isn't certain: a key may be written in any letter case, a number may
 * come as text or as a money record, and a value may sit in one of several records.
 */

export type LooseRecord = Record<string, unknown>;

/** A record from outside: its members are known by name, and may be missing or hold anything. */
export type Unchecked<Known> = { readonly [Name in keyof Known]?: unknown };

/** Records to search, in order of preference; missing ones are skipped. */
type Sources = readonly (LooseRecord | null | undefined)[];

export function asRecord(value: unknown): LooseRecord | null {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as LooseRecord)
    : null;
}

/** For reading members of what may be no record at all. */
export function fieldsOf(value: unknown): LooseRecord {
  return asRecord(value) ?? {};
}

export function asArray(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** Null for what is no text. */
export const asText = (value: unknown): string | null => (typeof value === 'string' ? value : null);

/** Null for blank text, and for what is none. */
export function trimmedText(value: unknown): string | null {
  return typeof value === 'string' ? value.trim() || null : null;
}

export function directRecord(record: LooseRecord | null | undefined, key: string) {
  return asRecord(record?.[key]);
}

/** A number, however it is written: `1234.5`, `"$1,234.50"`, `{ amount: "1234.50" }`. */
export function parseNumber(value: unknown): number | null {
  if (typeof value === 'number') return Number.isFinite(value) ? value : null;
  if (typeof value === 'string') {
    const number = Number(value.replace(/[%,$€£\s]/g, ''));
    return Number.isFinite(number) ? number : null;
  }
  const record = asRecord(value);
  if (!record) return null;
  for (const key of ['amount', 'value', 'total']) {
    const number = parseNumber(record[key]);
    if (number !== null) return number;
  }
  return null;
}

/** The first value that `read` accepts: all keys of the first record, then those of the next. */
function pick<Value>(
  sources: Sources,
  keys: readonly string[],
  read: (value: unknown) => Value | null | undefined,
): Value | undefined {
  for (const source of sources) {
    if (!source) continue;
    for (const key of keys) {
      const value = read(memberOf(source, key));
      if (value !== null && value !== undefined) return value;
    }
  }
  return undefined;
}

/** Runs some twenty times for each of 200,000 report rows, so it builds nothing. */
function memberOf(source: LooseRecord, key: string): unknown {
  if (Object.hasOwn(source, key)) return source[key];
  for (const name in source) {
    if (name.length === key.length && name.toLowerCase() === key.toLowerCase()) return source[name];
  }
  return undefined;
}

function textOf(value: unknown): string | undefined {
  if (typeof value === 'string') return trimmedText(value) ?? undefined;
  if (typeof value === 'number') return Number.isFinite(value) ? String(value) : undefined;
  const record = asRecord(value);
  return record ? pickString([record], ['name', 'text', 'displayName', 'id']) : undefined;
}

export function pickString(sources: Sources, keys: readonly string[]): string | undefined {
  return pick(sources, keys, textOf);
}

export function pickNullableNumber(sources: Sources, keys: readonly string[]): number | null {
  return pick(sources, keys, parseNumber) ?? null;
}

export function pickNumber(sources: Sources, keys: readonly string[]): number {
  return pickNullableNumber(sources, keys) ?? 0;
}

/** The currency of the first money record. */
export function pickCurrency(sources: Sources, keys: readonly string[]): string | undefined {
  return pick(sources, keys, (value) => textOf(asRecord(value)?.currency));
}

/** The day of the first date or time. */
export function pickDateString(sources: Sources, keys: readonly string[]): string | null {
  const text = pickString(sources, keys);
  return text ? (/^\d{4}-\d{2}-\d{2}/.exec(text)?.[0] ?? text) : null;
}
