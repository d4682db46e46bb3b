/** Cuts tools' answers to what a model takes in at once: about dozens of apps there are thousands of rows. */

import { grouped } from './figures.ts';
import { asRecord, fieldsOf } from './loose-values.ts';

/** Coding agents refuse whatever has more than 25,000 tokens. */
const MOST_CHARS = 60_000;

const lengthOf = (value: unknown): number => JSON.stringify(value ?? null).length;

/** The longest lists keep their beginning; `leftOut` says in words what is missing. */
export function withinReach(answer: unknown): { answer: unknown; leftOut: string | null } {
  if (Array.isArray(answer)) {
    const { answer: whole, leftOut } = withinReach({ entries: answer });
    return { answer: fieldsOf(whole).entries, leftOut };
  }
  let excess = lengthOf(answer) - MOST_CHARS;
  const cut = { ...asRecord(answer) };
  const lists = Object.entries(cut).flatMap(([name, value]) =>
    Array.isArray(value) ? [{ name, value, length: lengthOf(value) }] : [],
  );
  const kept: string[] = [];
  for (const { name, value, length } of lists.sort((one, other) => other.length - one.length)) {
    if (excess <= 0) break;
    const beginning = beginningOf(value, length - excess);
    excess -= length - lengthOf(beginning);
    cut[name] = beginning;
    kept.push(`the first ${grouped(beginning.length)} of ${grouped(value.length)} ${name}`);
  }
  if (kept.length === 0) return { answer, leftOut: null };
  return {
    answer: cut,
    leftOut: `This is too long to be read at once: it has ${kept.join(' and ')}. Ask about one app or fewer days for the others.`,
  };
}

function beginningOf(list: readonly unknown[], room: number): unknown[] {
  let left = room - '[]'.length;
  const end = list.findIndex((item) => {
    left -= lengthOf(item) + 1;
    return left < 0;
  });
  return list.slice(0, end);
}
