/** What every page shows alike of an action's decision. */

import { Check, X } from 'lucide-react';
import type { ReactNode, SyntheticEvent } from 'react';
import { type ActionStatus, isDraftReference } from '#common/action-types.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Badge, type BadgeVariant } from '#renderer/ui/states.tsx';

type StopWrapProps = { stopPropagation?: boolean; className?: string; children: ReactNode };

const stop = (event: SyntheticEvent) => event.stopPropagation();

const STOPPED = { onPointerDown: stop, onMouseDown: stop, onTouchStart: stop, onClick: stop };

/** Keeps presses from a card around it, which could be dragged or opened by them. */
export function StopWrap({ stopPropagation = false, className, children }: StopWrapProps) {
  return (
    <div className={className} {...(stopPropagation && STOPPED)}>
      {children}
    </div>
  );
}

/**
 * The buttons go with the decision, so the next card takes the focus, or the page after the last one.
 * Neither does anything while a key is held.
 */
export function focusNextCard({ currentTarget }: SyntheticEvent): void {
  const card = currentTarget.closest('li');
  const next =
    card?.nextElementSibling ??
    card?.previousElementSibling ??
    card?.closest('[data-inner-page], main');
  if (next instanceof HTMLElement) next.focus();
}

type ActionReviewButtonsProps = {
  pending?: boolean;
  onApprove: () => void;
  onDecline: () => void;
  variant?: 'card' | 'sheet';
  className?: string;
  stopPropagation?: boolean;
};

export function ActionReviewButtons({
  pending = false,
  onApprove,
  onDecline,
  variant = 'card',
  className,
  stopPropagation,
}: ActionReviewButtonsProps) {
  const isSheet = variant === 'sheet';
  const width = isSheet ? 'sm:flex-1' : '';
  const deciding = (decide: () => void) => (event: SyntheticEvent) => {
    focusNextCard(event);
    decide();
  };
  return (
    <StopWrap
      stopPropagation={stopPropagation}
      className={cx('flex', isSheet ? 'flex-col gap-2 sm:flex-row' : 'gap-1', className)}
    >
      <Button
        variant={isSheet ? 'default' : 'soft'}
        size={isSheet ? 'md' : 'xs'}
        isBusy={pending}
        onClick={deciding(onApprove)}
        className={width}
      >
        <Check aria-hidden />
        Approve
      </Button>
      <Button
        variant={isSheet ? 'outline' : 'ghost'}
        size={isSheet ? 'md' : 'xs'}
        disabled={pending}
        onClick={deciding(onDecline)}
        className={width}
      >
        {isSheet && <X aria-hidden />}
        Decline
      </Button>
    </StopWrap>
  );
}

const STATUS: Readonly<Record<ActionStatus, { label: string; variant: BadgeVariant }>> = {
  proposed: { label: 'Pending', variant: 'warning' },
  approved: { label: 'Approved', variant: 'info' },
  applied: { label: 'Applied', variant: 'success' },
  rejected: { label: 'Declined', variant: 'muted' },
  superseded: { label: 'Replaced', variant: 'muted' },
};

const DRAFT = { label: 'Draft', variant: 'warning' } as const;

type ActionStatusBadgeProps = { status: string; externalId: string | null };

/** Shows a status that this version doesn't know as it is. */
export function ActionStatusBadge({ status, externalId }: ActionStatusBadgeProps) {
  const ofStatus = Object.hasOwn(STATUS, status) ? STATUS[status as ActionStatus] : undefined;
  const known = isDraftReference(externalId) ? DRAFT : ofStatus;
  return (
    <Badge
      size="sm"
      variant={known?.variant ?? 'muted'}
      title={
        status === 'approved'
          ? 'You approved this — provider has not succeeded yet (retry from Actions)'
          : undefined
      }
    >
      {known?.label ?? status}
    </Badge>
  );
}
