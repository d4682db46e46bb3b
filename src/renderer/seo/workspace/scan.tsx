import { RefreshCw } from 'lucide-react';
import { Button } from '#renderer/ui/controls.tsx';
import { FeedbackBanner, Spinner } from '#renderer/ui/states.tsx';
import { useLatestScan, useSeoManualScan } from '../data/projects.ts';
import { describeScanOutcome } from '../overview/figures.ts';

export function ScanButton({ projectId }: { projectId: string }) {
  const { mutate } = useSeoManualScan();
  const isScanning = useLatestScan(projectId).scan?.status === 'pending';
  return (
    <Button
      type="button"
      variant="outline"
      size="sm"
      title={isScanning ? 'Positions arrive one after the other' : 'Uses provider credits'}
      disabled={isScanning}
      onClick={() => mutate(projectId)}
    >
      {isScanning ? <Spinner /> : <RefreshCw aria-hidden />}
      {isScanning ? 'Scanning…' : 'Scan now'}
    </Button>
  );
}

/** Of the latest scan, until the next one begins. */
export function ScanOutcome({ projectId, className }: { projectId: string; className?: string }) {
  const { scan, forget } = useLatestScan(projectId);
  if (!scan || scan.status === 'pending') return null;
  const { data, error } = scan;
  return (
    <FeedbackBanner tone={error ? 'error' : 'success'} className={className}>
      {error && (error.message || "Couldn't start the scan.")}
      {data && describeScanOutcome(data.mode, data.summary)}{' '}
      <Button type="button" variant="link" size="xs" onClick={forget}>
        Dismiss
      </Button>
    </FeedbackBanner>
  );
}
