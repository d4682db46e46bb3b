/** What customers wrote of an app in one storefront. */

import { useInfiniteQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { getAppReviews } from '#renderer/data/hosted-api/store-data.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatDateLong } from '#renderer/ui/formatters.ts';
import { DashboardSection, Panel } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { StarRow } from '../reviews/review-row.tsx';

const ORDERS = [
  { value: 'mostRecent', label: 'Newest' },
  { value: 'mostHelpful', label: 'Most helpful' },
] as const;

type ReviewsProps = { storeAppId: string; country: string };

export function Reviews({ storeAppId, country }: ReviewsProps) {
  const [order, setOrder] = useState<(typeof ORDERS)[number]['value']>('mostRecent');
  const query = useInfiniteQuery({
    queryKey: ['app-reviews', storeAppId, country, order],
    queryFn: ({ pageParam }) => getAppReviews(storeAppId, country, pageParam, order),
    initialPageParam: 1,
    getNextPageParam: (last) => (last.hasMore ? last.page + 1 : undefined),
    select: ({ pages }) => pages.flatMap((page) => page.reviews),
  });
  const { isFetching, hasNextPage, fetchNextPage } = query;
  return (
    <DashboardSection
      title="App Store reviews"
      description={countryDisplayName(country)}
      action={
        <SegmentedControl
          aria-label="Order"
          value={order}
          options={ORDERS}
          onValueChange={setOrder}
        />
      }
    >
      <QueryView
        query={query}
        failure="The reviews could not be read"
        isEmpty={({ length }) => length === 0}
        empty={<EmptyState title={`No reviews in ${countryDisplayName(country)} yet`} />}
      >
        {(reviews) => (
          <Panel tone="default" padding="none" className="divide-y divide-border">
            {reviews.map((review) => (
              <article key={`${review.author} ${review.date}`} className="grid gap-1 px-4 py-3">
                <header className="flex flex-wrap items-baseline gap-x-3">
                  <StarRow rating={review.rating} />
                  <h3 className="font-medium">{review.title}</h3>
                  <span className="ml-auto text-label text-muted">
                    {review.author} · {formatDateLong(review.date)}
                  </span>
                </header>
                <p className="max-w-prose wrap-anywhere whitespace-pre-line text-muted">
                  {review.content}
                </p>
              </article>
            ))}
          </Panel>
        )}
      </QueryView>
      {hasNextPage && (
        <Button
          variant="outline"
          size="sm"
          disabled={isFetching}
          onClick={() => fetchNextPage()}
          className="mx-auto"
        >
          {isFetching ? 'Loading…' : 'More reviews'}
        </Button>
      )}
    </DashboardSection>
  );
}
