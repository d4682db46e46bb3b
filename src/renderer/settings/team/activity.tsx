import { useInfiniteQuery } from '@tanstack/react-query';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { SettingsGroup } from '#renderer/ui/settings-page.tsx';
import { ErrorState, getErrorMessage, LoadingState } from '#renderer/ui/states.tsx';
import { describeAudit } from './sentences.ts';
import { fetchAudit, rosterKey } from './team-api.ts';

export function Activity({ workspaceId }: { workspaceId: string }) {
  const query = useInfiniteQuery({
    queryKey: [...rosterKey(workspaceId), 'audit'],
    queryFn: ({ pageParam }) => fetchAudit(workspaceId, pageParam),
    initialPageParam: null as string | null,
    getNextPageParam: ({ nextBefore }) => nextBefore,
    // Each look begins with the newest page.
    gcTime: 0,
    retry: false,
  });
  const { data, error, isFetching, hasNextPage, fetchNextPage, refetch } = query;
  const entries = data?.pages.flatMap((page) => page.entries) ?? [];
  const failure = error && (getErrorMessage(error) ?? 'Could not load activity.');
  return (
    <SettingsGroup
      title="Activity"
      description="Membership and workspace changes, newest first."
      plain
    >
      {entries.length > 0 && (
        <ol className="grid gap-2">
          {entries.map((entry) => (
            <li key={entry.id} className="flex items-baseline justify-between gap-4">
              <span className="min-w-0 wrap-anywhere text-muted">
                <strong className="font-medium text-foreground">
                  {entry.actorEmail ?? 'System'}
                </strong>{' '}
                {describeAudit(entry)}
              </span>
              <time
                dateTime={entry.createdAt}
                title={formatDate(entry.createdAt)}
                className="shrink-0 text-label text-muted"
              >
                {formatRelativeTime(entry.createdAt)}
              </time>
            </li>
          ))}
        </ol>
      )}
      {failure && entries.length === 0 && (
        <ErrorState
          title="Couldn't load activity"
          description={null}
          error={failure}
          onRetry={() => void refetch()}
          retrying={isFetching}
          dense
        />
      )}
      {failure && entries.length > 0 && <Failure error={failure} />}
      {!failure && !isFetching && entries.length === 0 && (
        <p className="text-muted">No activity yet.</p>
      )}
      {isFetching && !failure && <LoadingState size="sm" />}
      {!isFetching && hasNextPage && (
        <Button
          variant="outline"
          size="sm"
          className="justify-self-start"
          onClick={() => void fetchNextPage()}
        >
          Load older
        </Button>
      )}
    </SettingsGroup>
  );
}
