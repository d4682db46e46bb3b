/**
 * Whose purchases a sync reads. RevenueCat gives them customer by customer, and only so many a minute: those
 * for whom something may have changed come first, and the others in turn.
 */

import type { LooseRecord } from '#common/loose-values.ts';
import { revenueCatDb } from './tables.ts';

/** A refund shows nowhere else. */
const UNCHANGED_AT_ONCE = 25;

/** When the purchases were read of whom nothing is stored, or something may have changed since. */
export const NEVER = '';

type InTurn = {
  due: string[];
  /** The others, with when their purchases were read. */
  unread: Map<string, string>;
};

export function customersInTurn(
  projectId: string,
  customers: readonly LooseRecord[],
  mostChanged: number,
): InTurn {
  const stored = revenueCatDb()
    .prepare(
      `SELECT customer_id AS id, last_seen_at AS seenAt, last_synced_at AS readAt,
         customer_id IN (
           SELECT customer_id FROM revenuecat_transactions
           WHERE project_id = :projectId AND kind = 'subscription' AND status <> 'expired'
             AND expires_at / CASE WHEN expires_at > 1e12 THEN 1000 ELSE 1 END <= unixepoch()
         ) AS hasEnded
       FROM revenuecat_customers WHERE project_id = :projectId`,
    )
    .all({ projectId });
  const known = new Map(stored.map((row) => [String(row.id), row]));
  const inTurn = customers
    .map((customer) => {
      const id = String(customer.id ?? '');
      const { readAt = NEVER, seenAt, hasEnded } = known.get(id) ?? {};
      const isSeen = Number(seenAt ?? 0) !== Math.trunc(Number(customer.last_seen_at ?? 0));
      return {
        id,
        readAt: String(readAt),
        isChanged: readAt === NEVER || hasEnded === 1 || isSeen,
      };
    })
    .sort((one, other) => one.readAt.localeCompare(other.readAt));
  const changed = inTurn.filter(({ isChanged }) => isChanged).slice(0, mostChanged);
  const unchanged = inTurn.filter(({ isChanged }) => !isChanged).slice(0, UNCHANGED_AT_ONCE);
  const due = new Set([...changed, ...unchanged].map(({ id }) => id));
  const others = inTurn.filter(({ id }) => !due.has(id));
  // The next sync couldn't tell any more that they have changed.
  const unread = others.map(
    ({ id, readAt, isChanged }) => [id, isChanged ? NEVER : readAt] as const,
  );
  return { due: [...due], unread: new Map(unread) };
}
