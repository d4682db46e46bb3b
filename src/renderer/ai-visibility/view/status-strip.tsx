import { TriangleAlert } from 'lucide-react';
import {
  type AiVisibilityModel,
  type AiVisibilityStatus,
  assistantLabel,
  isCutShort,
} from '#common/ai-visibility.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { formatList, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { Panel } from '#renderer/ui/layout/panel.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';

const listLabels = (models: readonly AiVisibilityModel[]): string =>
  formatList(models.map(assistantLabel));

export type StatusWarning = { key: 'failed' | 'cut short' | 'down' | 'degraded'; text: string };

/** `isWatched` where somebody else hears of it too. */
export function buildStatusWarnings(
  { modelHealth, latestRun }: Pick<AiVisibilityStatus, 'modelHealth' | 'latestRun'>,
  models: readonly AiVisibilityModel[],
  isWatched: boolean,
): StatusWarning[] {
  const inState = (status: string) =>
    models.filter((model) => modelHealth[model]?.status === status);
  const [down, degraded] = [inState('down'), inState('degraded')];
  const alerted = isWatched ? " We've been alerted." : '';
  const warnings: StatusWarning[] = [];
  if (latestRun?.status === 'failed') {
    const text = `The latest scan has failed. ${latestRun.degradedReason ?? ''}`;
    warnings.push({ key: 'failed', text });
  }
  if (latestRun && isCutShort(latestRun)) {
    const { answersOk, promptsTotal, degradedReason } = latestRun;
    const text = `The latest scan stopped after ${answersOk} of ${promptsTotal} answers. ${degradedReason ?? ''}`;
    warnings.push({ key: 'cut short', text });
  }
  if (down.length > 0) {
    const [are, their] = down.length === 1 ? ['is', 'its'] : ['are', 'their'];
    const text = `${listLabels(down)} ${are} currently unavailable — ${their} results are missing from this scan.${alerted}`;
    warnings.push({ key: 'down', text });
  }
  if (degraded.length > 0) {
    const [are, its] = degraded.length === 1 ? ['is', 'its'] : ['are', 'their'];
    const text = `${listLabels(degraded)} ${are} responding unreliably right now — some of ${its} results may be missing.${alerted}`;
    warnings.push({ key: 'degraded', text });
  }
  return warnings;
}

function nextScanText({ setup, latestRun }: AiVisibilityStatus): string | null {
  const { enabled, scanCadenceDays, nextScanAt } = setup;
  if (!enabled) return 'Scheduled scans paused';
  if (!scanCadenceDays || !nextScanAt) return null;
  if (Date.parse(nextScanAt) > Date.now()) return `Next scan ${formatRelativeTime(nextScanAt)}`;
  return latestRun?.status === 'running' ? null : 'The next scan begins soon';
}

/** When it was scanned and when it will be, or how far a scan has come. */
export function StatusStrip({ status }: { status: AiVisibilityStatus }) {
  const { latestRun, setup } = status;
  const lastScan = setup.lastScanAt && formatRelativeTime(setup.lastScanAt);
  const isRunning = latestRun?.status === 'running';
  const parts = [
    isRunning && 'Scan in progress',
    isRunning &&
      latestRun.promptsTotal > 0 &&
      `${latestRun.answersOk + latestRun.answersFailed}/${latestRun.promptsTotal} answers in`,
    lastScan ? `Last scan ${lastScan}` : 'No completed scan yet',
    nextScanText(status),
  ];
  const warnings = buildStatusWarnings(status, latestRun?.models ?? [], !hostedService().isLocal);
  return (
    <div className="grid gap-2">
      <p className="flex items-center gap-2 text-label text-muted">
        {isRunning && <Spinner className="text-info" />}
        {parts.filter(Boolean).join(' · ')}
      </p>
      {warnings.map(({ key, text }) => (
        <Panel
          key={key}
          role="status"
          tone="warning"
          padding="sm"
          className="flex items-center gap-2 text-label"
        >
          <TriangleAlert aria-hidden className="size-3.5 shrink-0 text-warning" />
          {text}
        </Panel>
      ))}
    </div>
  );
}
