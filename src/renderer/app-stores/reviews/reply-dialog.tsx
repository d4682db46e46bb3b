/** Writes the owner's public answer to a review, or changes it. */

import { type FormEvent, useId, useState } from 'react';
import { REPLY_LIMITS } from '#common/review-replies.ts';
import { Textarea } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { DialogAnswers } from '#renderer/ui/overlays/dialog-answers.tsx';
import { type AppReview, type ReviewsScope, useReplyToOwnedReview } from './owned-reviews.ts';
import { StarRow } from './review-row.tsx';
import { territoryName } from './review-rules.ts';

type ReviewReplyDialogProps = {
  /** Open while there is one. */
  review: AppReview | null;
  scope: ReviewsScope;
  onClose: () => void;
};

export function ReviewReplyDialog({ review, scope, onClose }: ReviewReplyDialogProps) {
  return (
    <Dialog open={review !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-xl">
        {review && <ReplyForm key={review.id} {...{ review, scope, onClose }} />}
      </DialogContent>
    </Dialog>
  );
}

type ReplyFormProps = Omit<ReviewReplyDialogProps, 'review'> & { review: AppReview };

function ReplyForm({ review, scope, onClose }: ReplyFormProps) {
  const { platform, hasReply, territory } = review;
  const [text, setText] = useState(review.replyText ?? '');
  const sending = useReplyToOwnedReview(scope);
  const noteId = useId();
  const limit = REPLY_LIMITS[platform];
  const isTooLong = text.length > limit;
  const send = (event: FormEvent) => {
    event.preventDefault();
    sending.mutate({ review, text }, { onSuccess: onClose });
  };
  return (
    <form onSubmit={send} className="contents">
      <DialogHeader>
        <DialogTitle>{hasReply ? 'Edit your reply' : 'Reply to review'}</DialogTitle>
        <DialogDescription>
          {platform === 'google'
            ? 'Your reply is published publicly on Google Play. Keep it professional.'
            : 'Apple shows developer responses publicly under the review. Keep it professional.'}
        </DialogDescription>
      </DialogHeader>
      <Panel tone="muted" padding="sm" className="grid max-h-48 gap-1 overflow-y-auto">
        <p className="flex items-center gap-2 text-label text-muted">
          <StarRow rating={review.rating} />
          {territory ? territoryName(platform, territory) : '—'} · {review.author}
        </p>
        {review.title && <p className="font-semibold">{review.title}</p>}
        {review.body && <p className="wrap-anywhere whitespace-pre-line">{review.body}</p>}
      </Panel>
      <div className="grid gap-1.5">
        <Textarea
          rows={6}
          autoFocus
          aria-label="Your reply"
          aria-describedby={noteId}
          aria-invalid={isTooLong}
          placeholder="Thanks for the review…"
          value={text}
          onChange={(event) => {
            setText(event.target.value);
            sending.reset();
          }}
          className="resize-none"
        />
        <div id={noteId} className="flex justify-between gap-4 text-label text-muted">
          <span className={cx(isTooLong && 'font-semibold text-destructive')}>
            {formatNumber(text.length)} / {formatNumber(limit)}
          </span>
          <Failure error={sending.error} otherwise="Failed to send reply" />
        </div>
      </div>
      <DialogAnswers isPending={sending.isPending} disabled={isTooLong || !text.trim()}>
        {sending.isPending ? 'Sending…' : hasReply ? 'Update reply' : 'Send reply'}
      </DialogAnswers>
    </form>
  );
}
