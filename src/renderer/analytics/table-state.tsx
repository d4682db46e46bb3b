import type { UseQueryResult } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { InlineError, Skeleton } from '#renderer/ui/states.tsx';

type Query = Pick<UseQueryResult, 'data' | 'error' | 'errorUpdateCount' | 'isFetching' | 'refetch'>;

/** What stands in a table in place of its rows: a placeholder, a failure, or `empty`; null for none. */
export function useTableState(
  query: Query,
  empty: ReactNode,
  loading: ReactNode = <Skeleton className="h-8 w-full" />,
): ReactNode {
  const error = useLoadError(query);
  if (error) {
    return (
      <InlineError onRetry={() => void query.refetch()} retrying={query.isFetching}>
        {error.message}
      </InlineError>
    );
  }
  return query.data === undefined ? loading : empty || null;
}
