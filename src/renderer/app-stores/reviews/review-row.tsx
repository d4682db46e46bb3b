/** One review in the feed, with its answer and what can be done about it. */

import { Star } from 'lucide-react';
import { AppMark } from '#renderer/data/app-mark.tsx';
import { desktop } from '#renderer/data/bridge.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { appTitle } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { Status } from '#renderer/ui/states.tsx';
import type { AppReview } from './owned-reviews.ts';
import {
  canReplyViaApi,
  fullStars,
  googlePlayConsoleReviewsUrl,
  shouldOpenPlayConsole,
  territoryFlagCode,
  territoryName,
} from './review-rules.ts';

export function StarRow({ rating, size = 12 }: { rating: number; size?: number }) {
  const full = fullStars(rating);
  return (
    <span role="img" aria-label={`${full} stars`} className="flex shrink-0 gap-px">
      {[1, 2, 3, 4, 5].map((place) => (
        <Star
          key={place}
          aria-hidden
          size={size}
          className={place <= full ? 'fill-warning text-warning' : 'text-strong'}
        />
      ))}
    </span>
  );
}

type ReviewRowProps = {
  review: AppReview;
  /** Says whose review it is. */
  showApp: boolean;
  onReply: (review: AppReview) => void;
};

export function ReviewRow({ review, showApp, onReply }: ReviewRowProps) {
  const { app, territory } = review;
  const isAnswered = review.hasReply && Boolean(review.replyText);
  return (
    <div
      className={cx('grid gap-x-3 border-b border-border py-5', showApp && 'grid-cols-[2rem_1fr]')}
    >
      {showApp && <AppMark app={app} className="size-8 rounded-control" />}
      <article className="grid min-w-0 grid-cols-[1fr_auto] gap-x-6 gap-y-1">
        <div className="grid min-w-0 content-start gap-1">
          <header className="flex min-w-0 items-center gap-2">
            <StarRow rating={review.rating} />
            {review.title && <h2 className="truncate font-semibold">{review.title}</h2>}
          </header>
          {review.body && (
            <p className="max-w-prose wrap-anywhere whitespace-pre-line text-foreground/85">
              {review.body}
            </p>
          )}
          <footer className="mt-1 flex flex-wrap items-center gap-x-2 text-label text-faint">
            {showApp && (
              <span title={appTitle(app)} className="max-w-48 truncate text-muted">
                {appTitle(app)}
              </span>
            )}
            <span title={review.author} className="max-w-48 truncate text-muted">
              {review.author}
            </span>
            {territory && <Territory platform={review.platform} territory={territory} />}
            {review.appVersion && <span>v{review.appVersion}</span>}
            <time>{formatDateLong(review.createdAt)}</time>
          </footer>
        </div>
        <div className="text-label">
          {isAnswered ? (
            <Status tone="success">Replied</Status>
          ) : (
            <ReplyAction review={review} onReply={onReply} />
          )}
        </div>
        {isAnswered && <Reply review={review} onReply={onReply} />}
      </article>
    </div>
  );
}

export function Territory({
  platform,
  territory,
}: {
  platform: AppReview['platform'];
  territory: string;
}) {
  const flag = territoryFlagCode(platform, territory);
  return (
    <span className="inline-flex items-center gap-1.5">
      {flag && <CountryFlag code={flag} />}
      {territoryName(platform, territory)}
    </span>
  );
}

type ReplyProps = Pick<ReviewRowProps, 'review' | 'onReply'>;

function ReplyAction({ review, onReply }: ReplyProps) {
  if (canReplyViaApi(review)) {
    return (
      <Button variant="outline" size="sm" onClick={() => onReply(review)}>
        Reply
      </Button>
    );
  }
  if (shouldOpenPlayConsole(review)) {
    const reason = 'Older than 7 days — Google API cannot reply.';
    const address = googlePlayConsoleReviewsUrl(review.app.store_app_id);
    return (
      <Button
        variant="ghost"
        size="sm"
        title={reason}
        aria-description={reason}
        onClick={() => desktop().openExternal(address)}
      >
        Open Play Console
      </Button>
    );
  }
  return (
    <p className="max-w-56 text-right text-balance text-muted">
      Reply unavailable — connect Google Play with reply permissions in Settings.
    </p>
  );
}

function Reply({ review, onReply }: ReplyProps) {
  return (
    <blockquote className="col-span-2 mt-2 max-w-prose border-l-2 border-strong pl-3">
      <header className="flex h-6 items-center gap-2 text-label text-muted">
        <span className="font-medium">Your reply</span>
        {review.replyAt && <time className="text-faint">{formatDateLong(review.replyAt)}</time>}
        {canReplyViaApi(review) && (
          <Button variant="link" size="xs" onClick={() => onReply(review)}>
            Edit reply
          </Button>
        )}
      </header>
      <p className="wrap-anywhere whitespace-pre-line text-muted">{review.replyText}</p>
    </blockquote>
  );
}
