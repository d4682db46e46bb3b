/** An App Store app's newest reviews, beside its figures. */

import { useQuery } from '@tanstack/react-query';
import type { OwnedReview } from '#bridge/reviews.ts';
import { desktop } from '#renderer/data/bridge.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { EmptyNote } from '#renderer/ui/card-primitives.tsx';
import { formatDay, formatTime } from '#renderer/ui/formatters.ts';
import {
  Table,
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { territoryFlagCode } from './review-rules.ts';

const SHOWN = 12;

export function RecentReviews({ appId }: { appId: string }) {
  const query = useQuery({
    queryKey: ['recent-reviews', appId],
    queryFn: () =>
      desktop().getOwnedReviews({ platform: 'apple', appId, mode: 'local', limit: SHOWN }),
    retry: false,
  });
  return (
    <QueryView
      query={query}
      failure="The reviews did not load"
      dense
      isEmpty={({ reviews }) => reviews.length === 0}
      empty={<EmptyNote>No recent reviews in this window.</EmptyNote>}
    >
      {({ reviews }) => (
        <Table>
          <TableHeader>
            <TableRow>
              <TableHead>Reviewer</TableHead>
              <TableHead>Country</TableHead>
              <TableHead numeric>Rating</TableHead>
              <TableHead>Version</TableHead>
              <TableHead>Last seen</TableHead>
            </TableRow>
          </TableHeader>
          <TableBody>
            {reviews.slice(0, SHOWN).map((review) => (
              <ReviewLine key={review.id} review={review} />
            ))}
          </TableBody>
        </Table>
      )}
    </QueryView>
  );
}

function ReviewLine({ review }: { review: OwnedReview }) {
  const { author, title, territory, rating, appVersion, createdAt } = review;
  const flag = territory && territoryFlagCode('apple', territory);
  return (
    <TableRow>
      <TableCell className="max-w-0 w-full">
        <span className="block truncate">{author}</span>
        {title && (
          <span title={title} className="block truncate text-caption text-muted">
            {title}
          </span>
        )}
      </TableCell>
      <TableCell>
        <span className="flex items-center gap-1.5">
          {flag && <CountryFlag code={flag} />}
          {territory ?? '—'}
        </span>
      </TableCell>
      <TableCell numeric>{rating}★</TableCell>
      <TableCell>{appVersion ?? '—'}</TableCell>
      <TableCell className="whitespace-nowrap">{formatSeenAt(createdAt)}</TableCell>
    </TableRow>
  );
}

export function formatSeenAt(value: string | null): string {
  if (!value) return '—';
  const time = new Date(value);
  if (Number.isNaN(time.getTime())) return value;
  const isToday = time.toDateString() === new Date().toDateString();
  return isToday ? `Today at ${formatTime(time)}` : formatDay(time);
}
