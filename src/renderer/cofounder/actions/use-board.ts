/** The owner's actions as the board shows them: a decision shows at once, and goes back when it fails. */

import { useState } from 'react';
import { create } from 'zustand';
import type { ActionDecision } from '#common/api/actions.ts';
import { inChunks } from '#common/chunks.ts';
import {
  useActions,
  useBulkReviewActions,
  useConfirmAction,
  useDeleteAction,
  useRestoreAction,
  useReviewAction,
} from '../data/actions.ts';
import { type ActionCard, cardOf } from './board-cards.ts';

const SHOWN = 100;
/** Of what was decided: a morning's proposals for dozens of apps are newer than all of it. */
const DECIDED_SHOWN = 25;

/** They are carried out one after another: the first show what came of them while the last still wait. */
const REVIEWED_AT_ONCE = 5;

/** Where a card lies while its request is under way; null takes it off the board. */
type Moves = Readonly<Record<string, string | null>>;

/** Many take minutes to be carried out: whoever looks elsewhere meanwhile finds them still under way. */
const useMoves = create<Moves>(() => ({}));

export function useBoard(appId: string | undefined) {
  const latest = useActions({ appId, limit: SHOWN });
  // Behind a hundred newer ones a proposal would wait for ever.
  const waiting = useActions({ appId, status: 'proposed', limit: SHOWN });
  const decided = {
    approved: useActions({ appId, status: 'approved', limit: SHOWN }).data,
    applied: useActions({ appId, status: 'applied', limit: DECIDED_SHOWN }).data,
    rejected: useActions({ appId, status: 'rejected', limit: DECIDED_SHOWN }).data,
  };
  const moves = useMoves();
  const [errors, setErrors] = useState<Readonly<Record<string, string>>>({});
  const [order, setOrder] = useState<{ of: unknown; ids: readonly string[] }>();
  const review = useReviewAction();
  const reviewAll = useBulkReviewActions();
  const remove = useDeleteAction();
  const restore = useRestoreAction();
  const confirm = useConfirmAction();

  const actions = [latest.data, waiting.data, ...Object.values(decided)].flatMap(
    (reply) => reply?.actions ?? [],
  );
  const cards = [...new Map(actions.map((action) => [action.id, cardOf(action)])).values()]
    .filter(({ id }) => moves[id] !== null)
    .map((card) => ({ ...card, column: moves[card.id] ?? card.column }));

  /** One request at a time for each card. Answers what went wrong. */
  async function send(
    id: string,
    column: string | null,
    failure: string,
    request: () => Promise<string | undefined>,
  ) {
    if (id in useMoves.getState()) return undefined;
    useMoves.setState({ [id]: column });
    setErrors(({ [id]: _, ...others }) => others);
    const error = await request().catch((thrown: Error) => thrown.message || failure);
    if (error) setErrors((now) => ({ ...now, [id]: error }));
    useMoves.setState(({ [id]: _, ...others }) => others, true);
    return error;
  }

  const decide = (id: string, decision: ActionDecision) =>
    send(id, decision, 'Failed', async () => {
      const { executionResult } = await review.mutateAsync({ actionId: id, decision });
      return executionResult.error;
    });

  return {
    query: latest,
    cards: order && order.of === latest.data ? sorted(cards, order.ids) : cards,
    /** How many more than its cards a column has. Proposals move up as those before them are decided. */
    olderIn(column: string): number {
      if (column === 'proposed') return Math.max((waiting.data?.total ?? 0) - SHOWN, 0);
      const total = new Map(Object.entries(decided)).get(column)?.total ?? 0;
      const known = new Set(actions.flatMap(({ id, status }) => (status === column ? id : [])));
      return Math.max(total - known.size, 0);
    },
    errors,
    isPending: (id: string) => id in moves,
    /** Approving it once more tries once more. */
    review: decide,
    /** Answers how many went wrong. */
    async reviewAll(ids: readonly string[], decision: ActionDecision): Promise<number> {
      let earlier: Promise<unknown> = Promise.resolve();
      const errors = inChunks(ids, REVIEWED_AT_ONCE).flatMap((actionIds) => {
        const reply = earlier.then(() => reviewAll.mutateAsync({ actionIds, decision }));
        earlier = reply.catch(() => undefined);
        return actionIds.map((id) =>
          send(id, decision, 'Failed', async () => {
            const { results } = await reply;
            return results.find(({ actionId }) => actionId === id)?.error;
          }),
        );
      });
      return (await Promise.all(errors)).filter(Boolean).length;
    },
    remove: (id: string) =>
      send(id, null, 'Failed to delete', async () => {
        await remove.mutateAsync({ actionId: id });
        return undefined;
      }),
    /** It was done, though nobody knew. */
    confirm: (id: string) =>
      send(id, 'applied', 'Failed', async () => {
        const { executionResult } = await confirm.mutateAsync({ actionId: id });
        return executionResult.error;
      }),
    restore: (id: string) =>
      send(id, 'proposed', 'Failed to restore', async () => {
        await restore.mutateAsync({ actionId: id });
        return undefined;
      }),
    /** Only a proposal that changes its column means something; the order lasts until the next answer. */
    arrange(next: readonly ActionCard[]) {
      const moved = next.find(
        (card) => card.column !== cards.find(({ id }) => id === card.id)?.column,
      );
      if (!moved) setOrder({ of: latest.data, ids: next.map(({ id }) => id) });
      else if (moved.column === 'approved' || moved.column === 'rejected') {
        void decide(moved.id, moved.column);
      }
    },
  };
}

const sorted = (cards: readonly ActionCard[], ids: readonly string[]) =>
  cards.toSorted((one, other) => ids.indexOf(one.id) - ids.indexOf(other.id));
