import { Download } from 'lucide-react';
import { useState } from 'react';
import { desktop } from '#renderer/data/bridge.ts';
import {
  describeUpdate,
  isUpdateReady,
  type UpdateStatus,
  useUpdateStatus,
} from '#renderer/data/update-status.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';

const install = () => void desktop().installUpdate();

export function UpdateButton() {
  const status = useUpdateStatus();
  const update = describeUpdate(status);
  if (!update) return null;
  const isReady = isUpdateReady(status);
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="secondary"
          size="sm"
          aria-label={update.title}
          aria-disabled={!isReady}
          onClick={isReady ? install : undefined}
          className="aria-disabled:pointer-events-auto aria-disabled:cursor-default aria-disabled:opacity-100"
        >
          {isReady ? <Download aria-hidden /> : <Spinner />}
          {update.label}
        </Button>
      </TooltipTrigger>
      <TooltipContent>{update.title}</TooltipContent>
    </Tooltip>
  );
}

/** Comes back when another version is ready. */
export function UpdateBanner() {
  const status = useUpdateStatus();
  const [dismissed, setDismissed] = useState<UpdateStatus | null>(null);
  if (status.state !== 'downloaded' || status === dismissed) return null;
  return (
    <Panel
      role="status"
      tone="success"
      className="fixed right-4 bottom-4 z-40 flex w-[min(380px,calc(100vw-2rem))] gap-3 bg-raised"
    >
      <Download aria-hidden className="mt-0.5 size-4 shrink-0 text-success" />
      <div className="grid gap-1">
        <p className="text-section">Update v{status.version} ready</p>
        <p className="text-muted">Restart to install the latest version.</p>
        <div className="mt-2 flex gap-2">
          <Button size="sm" onClick={install}>
            Restart to update
          </Button>
          <Button variant="ghost" size="sm" onClick={() => setDismissed(status)}>
            Dismiss
          </Button>
        </div>
      </div>
    </Panel>
  );
}
