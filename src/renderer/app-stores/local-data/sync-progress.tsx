import { cancelSync, useSyncRuns } from '#renderer/data/sync-activity.ts';
import { Button } from '#renderer/ui/controls.tsx';

/** How far a provider's sync is, with the way to end it. Nothing while none runs. */
export function SyncProgress({ provider }: { provider: string }) {
  const running = useSyncRuns().find(
    (run) => run.provider === provider && run.status === 'running',
  );
  return (
    running && (
      <span className="tabular-nums">
        {running.message}
        {' · '}
        <Button
          variant="link"
          className="inline h-auto p-0 align-baseline text-caption leading-none"
          onClick={() => cancelSync(running.id)}
        >
          Stop
        </Button>
      </span>
    )
  );
}
