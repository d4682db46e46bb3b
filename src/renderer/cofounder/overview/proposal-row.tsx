import { Check } from 'lucide-react';
import type { SyntheticEvent } from 'react';
import type { ActionDecision } from '#common/api/actions.ts';
import type { ProposedAction } from '#common/api/ask.ts';
import { OUTCOME_UNKNOWN } from '#common/service-error.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { LinkedText } from '#renderer/ui/linked-text.tsx';
import { MissingConnection } from '../actions/missing-connection.tsx';
import { ProposalReason, ProposedTextView } from '../actions/payload-views.tsx';
import { focusNextCard } from '../actions/review-controls.tsx';
import { useReviewAction } from '../data/actions.ts';
import { describeReviewOutcome } from '../error-and-action-text.ts';
import { CofounderLink, cofounderPath } from '../navigation.tsx';
import type { Review } from './conversation.ts';

type ProposalRowProps = {
  action: ProposedAction;
  review: Review | undefined;
  onReview: (review: Review) => void;
};

/** Takes one decision: what came of it stands in place of the buttons. */
export function ProposalRow({ action, review, onReview }: ProposalRowProps) {
  const { mutateAsync } = useReviewAction();
  const isDeciding = review?.outcome === null;
  const isOpen = !review?.outcome || review.isOpen;

  async function decide(decision: ActionDecision, event: SyntheticEvent) {
    focusNextCard(event);
    onReview({ decision, outcome: null });
    const result = await mutateAsync({ actionId: action.id, decision }).then(
      (reply) => ({
        outcome: describeReviewOutcome(decision, reply),
        isOpen: reply.status === 'proposed',
      }),
      (failure) => ({ outcome: describeReviewOutcome(decision, null, failure) }),
    );
    onReview({ decision, ...result });
  }

  return (
    <li tabIndex={-1} className="flex flex-wrap items-center gap-x-4 gap-y-2 px-3 py-2">
      <div className="grid min-w-40 flex-1 gap-1">
        <span className="font-medium wrap-anywhere">{action.title}</span>
        <ProposedTextView text={action.text} className="max-h-60" />
        <ProposalReason reason={action.reason} />
        <MissingConnection type={action.type} />
      </div>
      {review?.outcome && <Outcome text={review.outcome} />}
      {isOpen && (
        <span className="flex gap-2">
          <Button
            variant="soft"
            size="sm"
            disabled={isDeciding}
            isBusy={isDeciding && review.decision === 'approved'}
            onClick={(event) => decide('approved', event)}
          >
            <Check aria-hidden />
            Approve
          </Button>
          <Button
            variant="ghost"
            size="sm"
            disabled={isDeciding}
            isBusy={isDeciding && review.decision === 'rejected'}
            onClick={(event) => decide('rejected', event)}
          >
            Skip
          </Button>
        </span>
      )}
    </li>
  );
}

function Outcome({ text }: { text: string }) {
  // It waits there to be tried again.
  const isBlocked = text.startsWith('Blocked');
  return (
    <span
      role="status"
      className={cx('text-label wrap-anywhere', isBlocked ? 'text-destructive' : 'text-muted')}
    >
      <LinkedText text={text} />
      {(isBlocked || text.startsWith(OUTCOME_UNKNOWN)) && (
        <>
          {' '}
          <CofounderLink
            href={cofounderPath({ section: 'actions' })}
            className="text-info hover:underline"
          >
            Open Actions
          </CofounderLink>
        </>
      )}
    </span>
  );
}
