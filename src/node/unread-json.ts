/** Large JSON that passes through in pieces: it is parsed only if somebody here reads it, which holds up all others. */

import { setImmediate as othersTurn } from 'node:timers/promises';

type Unread = { rest: object; pieces: readonly Buffer[] };

const unread = new WeakMap<object, Unread>();

/** The record with one more member, whose JSON this is. */
export function withUnread<Rest extends object, Name extends string>(
  rest: Rest,
  name: Name,
  pieces: readonly Buffer[],
): Rest & Record<Name, unknown> {
  const record = { ...rest };
  const define = (member: PropertyDescriptor) =>
    Object.defineProperty(record, name, { ...member, enumerable: true, configurable: true });
  define({
    get: () => {
      const value = JSON.parse(Buffer.concat(pieces).toString('utf8'));
      // Its reader may change it.
      unread.delete(record);
      define({ value, writable: true });
      return value;
    },
  });
  unread.set(record, { rest, pieces });
  return record as Rest & Record<Name, unknown>;
}

/** The pieces of what nobody has read yet, and the record without it. */
export const unreadIn = (record: unknown): Unread | undefined => unread.get(record as object);

export async function handOn(
  pieces: readonly Buffer[],
  send: (piece: Buffer) => void,
): Promise<void> {
  for (const piece of pieces) {
    send(piece);
    await othersTurn();
  }
}
