import { Radar } from 'lucide-react';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { resolveManualScanGate } from './gate.ts';

type RunScanButtonProps = {
  lastScanAt: string | null;
  scanCadenceDays: number | null;
  isCutShort: boolean;
  isPending?: boolean;
  disabled?: boolean;
  onClick: () => void;
  /** In narrow windows the icon stands alone. */
  compactLabel?: boolean;
};

export function RunScanButton({
  lastScanAt,
  scanCadenceDays,
  isCutShort,
  isPending = false,
  disabled = false,
  onClick,
  compactLabel = false,
}: RunScanButtonProps) {
  const { canScan, tooltip } = resolveManualScanGate({ lastScanAt, scanCadenceDays, isCutShort });
  const button = (
    <Button
      size="sm"
      aria-label="Run scan"
      disabled={disabled || !canScan}
      isBusy={isPending}
      onClick={() => onClick()}
    >
      <Radar aria-hidden />
      <span className={cx(compactLabel && 'max-lg:hidden')}>Run scan</span>
    </Button>
  );
  if (!tooltip) return button;
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the reason must be reached by keyboard too */}
        <span className="inline-flex" tabIndex={0}>
          {button}
        </span>
      </TooltipTrigger>
      <TooltipContent side="bottom">{tooltip}</TooltipContent>
    </Tooltip>
  );
}
