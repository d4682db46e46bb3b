import { actionTypeName } from '#common/action-types.ts';
import type { Scorecard } from '#common/api/decisions.ts';
import { capitalized } from '#common/capitalized.ts';
import { formatPercent } from '#renderer/ui/formatters.ts';
import { DashboardPanel } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip, type StatTone } from '#renderer/ui/layout/tiles.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { useScorecard } from '../data/decisions.ts';

const MAX_TYPES = 6;

type AutopilotScorecardProps = { appId: string | null; days?: number };

/** What became of the proposals of these days; nothing where there were none. */
export function AutopilotScorecard({ appId, days = 30 }: AutopilotScorecardProps) {
  const { data, isLoading } = useScorecard(appId, days);
  if (isLoading) return <Skeleton className="h-28" />;
  if (!data) return null;
  const { totals, byType, windowDays } = data;
  const { applied, proposed, rejected, measured, approvedPending } = totals;
  if (proposed + applied + approvedPending + rejected === 0) return null;
  const moved = movedPositive(totals);
  return (
    <DashboardPanel title={`Autopilot scorecard · last ${windowDays}d`} className="bg-card">
      <MetricStrip className="rounded-none border-0 bg-transparent">
        <KpiTile label="Applied" value={applied} tone="success" />
        <KpiTile label="Waiting review" value={proposed} />
        <KpiTile label="Rejected" value={rejected} />
        <KpiTile
          label="Measured"
          value={measured}
          title="Applied actions with a before/after metric snapshot"
        />
        <KpiTile
          label="Moved positive"
          value={moved.value}
          tone={moved.tone}
          title="Correlation, not causation — metrics moved up after the action"
        />
      </MetricStrip>
      {byType.length > 0 && <ByType types={byType.slice(0, MAX_TYPES)} />}
    </DashboardPanel>
  );
}

function movedPositive({ positive, measured }: Scorecard['totals']): {
  value: string;
  tone?: StatTone;
} {
  if (measured === 0) return { value: '—' };
  const rate = Math.round((positive / measured) * 100);
  return {
    value: `${positive}/${measured} (${formatPercent(rate / 100, 0)})`,
    tone: rate >= 50 ? 'success' : 'warning',
  };
}

const ByType = ({ types }: { types: Scorecard['byType'] }) => (
  <ul className="flex flex-wrap gap-x-4 gap-y-1 border-t border-border px-4 py-2 text-label text-muted">
    {types.map(({ actionType, applied, positive, negative }) => (
      <li key={actionType}>
        {capitalized(actionTypeName(actionType))} ×{applied}
        {positive + negative > 0 && (
          <>
            {' '}
            <span className="text-success">↑{positive}</span>{' '}
            <span className="text-destructive">↓{negative}</span>
          </>
        )}
      </li>
    ))}
  </ul>
);
