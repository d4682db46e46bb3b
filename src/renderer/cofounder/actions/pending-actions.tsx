import { useState } from 'react';
import { getActionTitle, proposedTextOf, reasonOf } from '#common/action-types.ts';
import type { ActionFilter, ListedAction } from '#common/api/actions.ts';
import type { ProposedAction } from '#common/api/ask.ts';
import { appTitle, type UserApp } from '#renderer/data/user-apps.ts';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { InlineError } from '#renderer/ui/states.tsx';
import { useActions } from '../data/actions.ts';
import type { Review } from '../overview/conversation.ts';
import { ProposalRow } from '../overview/proposal-row.tsx';

const proposalOf = (
  { id, app_id: appId, payload }: ListedAction,
  apps: ReadonlyMap<string, UserApp> | undefined,
): ProposedAction => {
  const app = apps?.get(appId ?? '');
  const title = getActionTitle(payload);
  const name = app && appTitle(app);
  return {
    id,
    type: payload.type,
    title: name && !title.startsWith(name) ? `${name}: ${title}` : title,
    text: proposedTextOf(payload),
    reason: reasonOf(payload),
  };
};

/**
 * The actions that wait for the owner, each with its buttons. What was decided here stays with what came
 * of it, though the list has it no longer.
 */
export function usePendingActions(
  filter: Pick<ActionFilter, 'appId' | 'reportId' | 'limit'>,
  /** To name each action's own, where they are those of several. */
  apps?: ReadonlyMap<string, UserApp>,
) {
  const query = useActions({ ...filter, status: 'proposed' });
  const { data, isFetching, refetch } = query;
  const loadError = useLoadError(query);
  const [seen, setSeen] = useState<readonly ListedAction[]>([]);
  const [reviews, setReviews] = useState<Readonly<Record<string, Review>>>({});
  const waiting = data?.actions ?? [];
  const added = waiting.filter(({ id }) => !seen.some((one) => one.id === id));
  if (added.length > 0) setSeen([...seen, ...added]);
  const isShown = ({ id }: ListedAction) =>
    id in reviews || waiting.some((action) => action.id === id);
  // What one would replace may have been read again.
  const latest = (action: ListedAction) => waiting.find(({ id }) => id === action.id) ?? action;
  const actions = seen.filter(isShown).map((action) => proposalOf(latest(action), apps));
  return {
    actions,
    /** With those behind the limit. */
    total: data?.total ?? 0,
    isPending: query.isPending,
    /** What can't be read isn't taken for nothing. */
    isEmpty: actions.length === 0 && loadError === null,
    loadError,
    retry: { onRetry: () => void refetch(), retrying: isFetching },
    reviews,
    onReview: (id: string, review: Review) => setReviews((now) => ({ ...now, [id]: review })),
  };
}

export const PendingActions = ({
  actions,
  loadError,
  retry,
  reviews,
  onReview,
}: ReturnType<typeof usePendingActions>) => (
  <>
    {loadError && (
      <InlineError {...retry} className="justify-start">
        Couldn't load what waits for you. {loadError.message}
      </InlineError>
    )}
    {actions.length > 0 && (
      <ul
        aria-label="Waiting for you"
        className="divide-y divide-border rounded-panel border border-border bg-card"
      >
        {actions.map((action) => (
          <ProposalRow
            key={action.id}
            action={action}
            review={reviews[action.id]}
            onReview={(review) => onReview(action.id, review)}
          />
        ))}
      </ul>
    )}
  </>
);
