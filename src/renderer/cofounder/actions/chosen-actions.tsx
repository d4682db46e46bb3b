/** Decides at a stroke on the proposals that the owner has chosen, and says what came of it. */

import { Check, X } from 'lucide-react';
import { useState } from 'react';
import type { ActionDecision, ListedAction } from '#common/api/actions.ts';
import { canBeApprovedWithOthers } from '#common/auto-approval.ts';
import { counted } from '#common/counted.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';

type ChosenActionsProps = {
  actions: readonly ListedAction[];
  /** Answers how many went wrong. */
  review: (ids: readonly string[], decision: ActionDecision) => Promise<number>;
  onClear: () => void;
};

export function ChosenActions({ actions, review, onClear }: ChosenActionsProps) {
  const [reviewed, setReviewed] = useState<Reviewed | null>(null);
  const approvable = actions.filter(({ payload }) => canBeApprovedWithOthers(payload));
  const alone = actions.length - approvable.length;
  const decide = async (decided: readonly ListedAction[], decision: ActionDecision) => {
    const ids = decided.map(({ id }) => id);
    const told = { decision, count: ids.length };
    setReviewed({ ...told, failed: null });
    onClear();
    const failed = await review(ids, decision);
    setReviewed({ ...told, failed });
  };
  if (actions.length === 0 && !reviewed) return null;
  return (
    <PageBar
      className="border-t border-b-0 px-4.5"
      actions={
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label="Close"
          onClick={() => {
            setReviewed(null);
            onClear();
          }}
        >
          <X aria-hidden />
        </Button>
      }
    >
      {actions.length > 0 && (
        <>
          <span className="mr-1 tabular-nums">{formatNumber(actions.length)} chosen</span>
          <Button
            size="sm"
            disabled={approvable.length === 0}
            onClick={() => void decide(approvable, 'approved')}
          >
            <Check aria-hidden />
            Approve {formatNumber(approvable.length)}
          </Button>
          <Button variant="outline" size="sm" onClick={() => void decide(actions, 'rejected')}>
            Decline {formatNumber(actions.length)}
          </Button>
        </>
      )}
      <p role="status" className="flex min-w-0 flex-1 items-center gap-2 text-label text-muted">
        {actions.length === 0
          ? reviewed && <Outcome {...reviewed} />
          : alone > 0 &&
            `${formatNumber(alone)} with a cost or a risk ${alone === 1 ? 'is' : 'are'} approved one by one.`}
      </p>
    </PageBar>
  );
}

type Reviewed = {
  decision: ActionDecision;
  count: number;
  /** Null while they are under way. */
  failed: number | null;
};

function Outcome({ decision, count, failed }: Reviewed) {
  const changes = counted(count, 'change');
  const isApproved = decision === 'approved';
  if (failed === null) {
    return (
      <>
        <Spinner />
        {isApproved ? 'Carrying out' : 'Declining'} {changes}…
      </>
    );
  }
  const done = isApproved ? 'carried out' : 'declined';
  if (failed === 0) return `${changes} ${done}.`;
  return `${formatNumber(count - failed)} of ${changes} ${done}. What went wrong stands on the others' cards.`;
}
