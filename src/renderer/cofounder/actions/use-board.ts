/** The owner's actions as the board shows them: a decision shows at once, and goes back when it fails. */

import { useState } from 'react';
import type { ActionDecision } from '#common/api/actions.ts';
import { useActions, useDeleteAction, useRestoreAction, useReviewAction } from '../data/actions.ts';
import { type ActionCard, cardOf } from './board-cards.ts';

const SHOWN = 100;

/** Where a card lies while its request is under way; null takes it off the board. */
type Moves = Readonly<Record<string, string | null>>;

export function useBoard(appId: string | undefined) {
  const latest = useActions({ appId, limit: SHOWN });
  // Behind a hundred newer ones a proposal would wait for ever.
  const waiting = useActions({ appId, status: 'proposed', limit: SHOWN });
  const [moves, setMoves] = useState<Moves>({});
  const [errors, setErrors] = useState<Readonly<Record<string, string>>>({});
  const [order, setOrder] = useState<{ of: unknown; ids: readonly string[] }>();
  const review = useReviewAction();
  const remove = useDeleteAction();
  const restore = useRestoreAction();

  const actions = [...(latest.data?.actions ?? []), ...(waiting.data?.actions ?? [])];
  const cards = [...new Map(actions.map((action) => [action.id, cardOf(action)])).values()]
    .filter(({ id }) => moves[id] !== null)
    .map((card) => ({ ...card, column: moves[card.id] ?? card.column }));

  /** One request at a time for each card. */
  async function send(
    id: string,
    column: string | null,
    failure: string,
    request: () => Promise<string | undefined>,
  ) {
    if (id in moves) return;
    setMoves((now) => ({ ...now, [id]: column }));
    setErrors(({ [id]: _, ...others }) => others);
    const error = await request().catch((thrown: Error) => thrown.message || failure);
    if (error) setErrors((now) => ({ ...now, [id]: error }));
    setMoves(({ [id]: _, ...others }) => others);
  }

  const decide = (id: string, decision: ActionDecision) =>
    send(id, decision, 'Failed', async () => {
      const { executionResult } = await review.mutateAsync({ actionId: id, decision });
      return executionResult.error;
    });

  return {
    query: latest,
    cards: order && order.of === latest.data ? sorted(cards, order.ids) : cards,
    /** Proposals behind those that are shown; they move up as these are decided. */
    olderProposals: Math.max((waiting.data?.total ?? 0) - SHOWN, 0),
    errors,
    isPending: (id: string) => id in moves,
    /** Approving it once more tries once more. */
    review: decide,
    remove: (id: string) =>
      send(id, null, 'Failed to delete', async () => {
        await remove.mutateAsync({ actionId: id });
        return undefined;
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
