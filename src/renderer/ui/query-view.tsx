/** What a query has brought, or why there is nothing to show of it: the same on every screen. */

import type { UseQueryResult } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { cx } from './cx.ts';
import { ErrorState, InlineError, LoadingState } from './states.tsx';

/** One read, or several that are shown together. */
export type Query<Data> = Pick<
  UseQueryResult<Data>,
  'data' | 'error' | 'errorUpdateCount' | 'isFetching'
> & { refetch: () => Promise<unknown> };

/**
 * Why there are no data. While they are asked for again the reason stands, so that a page doesn't change
 * to and fro between its failure and its loading.
 */
export function useLoadError({
  data,
  error,
  errorUpdateCount,
}: Pick<UseQueryResult, 'data' | 'error' | 'errorUpdateCount'>): Error | null {
  const [latest, setLatest] = useState(error);
  if (error && error !== latest) setLatest(error);
  return data === undefined && errorUpdateCount > 0 ? (error ?? latest) : null;
}

type QueryViewProps<Data> = {
  query: Query<Data>;
  /** In the shape of what comes. */
  loading?: ReactNode;
  /** What did not load. */
  failure?: string;
  /** Beside "Try again". */
  failureAction?: (error: Error) => ReactNode;
  /** Only a part of the page waits for it. */
  dense?: boolean;
  isEmpty?: (data: Data) => boolean;
  /** Says what will be here, and leads there. */
  empty?: ReactNode;
  className?: string;
  children: (data: Data) => ReactNode;
};

export function QueryView<Data>({
  query,
  loading,
  failure,
  failureAction,
  dense = false,
  isEmpty,
  empty,
  className,
  children,
}: QueryViewProps<Data>) {
  const { data, error, isFetching, refetch } = query;
  const loadError = useLoadError(query);
  const retry = { onRetry: () => void refetch(), retrying: isFetching };
  if (loadError) {
    return (
      <ErrorState
        {...retry}
        title={failure}
        description={null}
        error={loadError}
        action={failureAction?.(loadError)}
        dense={dense}
        className={className}
      />
    );
  }
  if (data === undefined) {
    return loading ?? <LoadingState size={dense ? 'sm' : 'default'} className={className} />;
  }
  return (
    <>
      {error && (
        <InlineError {...retry} className={cx('justify-start', className)}>
          These are no longer the newest: {error.message}
        </InlineError>
      )}
      {isEmpty?.(data) ? empty : children(data)}
    </>
  );
}

type LoadFailureProps = {
  query: Pick<UseQueryResult, 'data' | 'error' | 'errorUpdateCount' | 'isFetching' | 'refetch'>;
  /** What did not load, as it stands within a sentence. */
  what: string;
  className?: string;
};

/** For a part of a page that is only there when it has something to tell: left out, it would say "none". */
export function LoadFailure({ query, what, className }: LoadFailureProps) {
  const error = useLoadError(query);
  if (!error) return null;
  return (
    <InlineError
      className={cx('justify-start', className)}
      onRetry={() => void query.refetch()}
      retrying={query.isFetching}
    >
      Couldn't load {what}: {error.message}
    </InlineError>
  );
}
