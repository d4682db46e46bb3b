import type { UseQueryResult } from '@tanstack/react-query';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { useLoadError } from '#renderer/ui/query-view.tsx';
import { InlineError } from '#renderer/ui/states.tsx';

type FailedPartProps = {
  /** What did not load, as it stands within a sentence. */
  what: string;
  query: Pick<UseQueryResult, 'data' | 'error' | 'errorUpdateCount' | 'isFetching' | 'refetch'>;
};

/** For a part of a page that is only there when it has something to tell: left out, it would say "none". */
export function FailedPart({ what, query }: FailedPartProps) {
  const error = useLoadError(query);
  if (!error) return null;
  return (
    <Panel padding="sm">
      <InlineError
        className="justify-start"
        onRetry={() => void query.refetch()}
        retrying={query.isFetching}
      >
        Couldn't load {what}: {error.message}
      </InlineError>
    </Panel>
  );
}
