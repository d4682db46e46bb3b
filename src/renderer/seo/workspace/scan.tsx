import { RefreshCw } from 'lucide-react';
import type { SeoProject } from '#common/seo.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { FeedbackBanner } from '#renderer/ui/states.tsx';
import { useLatestScan, useSeoManualScan, useSeoStats } from '../data/projects.ts';
import { useSeoProviderStatus } from '../data/provider.ts';
import { useIsLocalSeo } from '../mode.ts';
import { describeScanOutcome, scanTone } from '../overview/figures.ts';
import { scanPrice } from '../prices.ts';
import { useSeoProjectContext } from './context.tsx';

export function ScanButton({ projectId }: { projectId: string }) {
  const { mutate } = useSeoManualScan();
  const isScanning = useLatestScan(projectId).scan?.status === 'pending';
  const isLocal = useIsLocalSeo();
  const { data: stats } = useSeoStats(projectId);
  const price = isLocal && stats ? scanPrice(stats) : 'Uses provider credits';
  return (
    <Button
      variant="outline"
      size="sm"
      title={isScanning ? 'Positions arrive one after the other' : price}
      isBusy={isScanning}
      onClick={() => mutate({ id: projectId })}
    >
      <RefreshCw aria-hidden />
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
    <FeedbackBanner tone={error ? 'error' : scanTone(data?.summary)} className={className}>
      {error && (error.message || "Couldn't start the scan.")}
      {data && describeScanOutcome(data.mode, data.summary)}{' '}
      <Button variant="link" size="xs" onClick={forget}>
        Dismiss
      </Button>
    </FeedbackBanner>
  );
}

type ScanNoticeProps = { project: SeoProject; className?: string };

/** Why positions aren't as new as their owner expects. */
export function ScanNotice({ project, className }: ScanNoticeProps) {
  const { scan } = useLatestScan(project.id);
  if (!project.scanFailure) return <FirstScanNotice project={project} className={className} />;
  // One that was started here tells its own outcome.
  if (scan) return null;
  return (
    <FeedbackBanner tone="warning" className={className}>
      The latest scan was cut short. {project.scanFailure}
    </FeedbackBanner>
  );
}

/** On this machine nobody pays unasked, so imported positions would stay as they are for ever. */
function FirstScanNotice({ project, className }: ScanNoticeProps) {
  const { screen } = useSeoProjectContext();
  const isLocal = useIsLocalSeo();
  const { data: provider } = useSeoProviderStatus();
  const { data: stats } = useSeoStats(project.id);
  const isScanning = useLatestScan(project.id).scan?.status === 'pending';
  const isShown = screen === 'overview' || screen === 'keywords';
  const isWaiting = isShown && project.enabled && !project.lastManualScanAt && !isScanning;
  if (!isLocal || !isWaiting || !provider?.configured || !stats?.keywords.active) return null;
  // Then that is the news.
  if (stats.usage.pausedDueToBudget) return null;
  return (
    <FeedbackBanner tone="warning" className={className}>
      Positions aren't followed yet: regular scans begin with the first that you start yourself.{' '}
      {scanPrice(stats)}.
    </FeedbackBanner>
  );
}
