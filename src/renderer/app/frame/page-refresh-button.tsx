import { RefreshCw } from 'lucide-react';
import { useRef, useState } from 'react';
import { Button } from '#renderer/ui/controls.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { wait } from '#renderer/ui/wait.ts';

/** A shorter turn would look like a flicker. */
const SHORTEST_SPIN_MS = 400;

type PageRefreshButtonProps = {
  onRefresh: () => unknown;
  refreshing?: boolean;
  title: string;
};

/** The refreshed page shows its own failures. */
export function PageRefreshButton({
  onRefresh,
  refreshing = false,
  title,
}: PageRefreshButtonProps) {
  const [isSpinning, setIsSpinning] = useState(false);
  const isLocked = useRef(false);

  async function refresh() {
    if (isLocked.current) return;
    isLocked.current = true;
    setIsSpinning(true);
    const shortest = wait(SHORTEST_SPIN_MS);
    await Promise.allSettled([(async () => onRefresh())(), shortest]);
    setIsSpinning(false);
    isLocked.current = false;
  }

  const isBusy = isSpinning || refreshing;
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={title}
          isBusy={isBusy}
          onClick={refresh}
          className="disabled:opacity-100"
        >
          <RefreshCw aria-hidden />
        </Button>
      </TooltipTrigger>
      <TooltipContent side="bottom">{title}</TooltipContent>
    </Tooltip>
  );
}
