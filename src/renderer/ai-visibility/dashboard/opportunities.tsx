/** For which intents the assistants recommend others, whom, and how to get in. */

import { ChevronDown, ChevronUp } from 'lucide-react';
import { useState } from 'react';
import {
  AI_VISIBILITY_MODEL_SLUGS,
  type AiVisibilityOpportunities,
  type AiVisibilityOpportunity,
  assistantLabel,
} from '#common/ai-visibility.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { DashboardSection, Panel } from '#renderer/ui/layout/panel.tsx';
import { EmptyState, Status, type StatusTone } from '#renderer/ui/states.tsx';
import { IntentFixesSection } from '../intent-detail/fixes-section.tsx';
import { IntentSourcesSection } from '../intent-detail/sources-section.tsx';
import { ModelMark } from '../reference/marks.tsx';
import { AppTile, StoreLink, wholePct } from '../reference/pieces.tsx';

const STATUSES: Readonly<
  Record<AiVisibilityOpportunity['status'], { label: string; tone: StatusTone }>
> = {
  missing: { label: 'Missing', tone: 'destructive' },
  weak: { label: 'Weak', tone: 'warning' },
  winning: { label: 'Winning', tone: 'success' },
  no_data: { label: 'No data', tone: 'muted' },
};

const VISIBLE_ROWS = 6;

type OpportunitiesPanelProps = {
  appId: string;
  country: string;
  appName: string;
  /** Null where it isn't known. */
  overallScore: number | null;
  data: AiVisibilityOpportunities;
};

export function OpportunitiesPanel(props: OpportunitiesPanelProps) {
  const { appId, country, appName, overallScore, data } = props;
  const { missing, weak, winning } = data.summary;
  const [showAll, setShowAll] = useState(false);
  const [expandedId, setExpandedId] = useState<string | null>(null);
  if (missing + weak + winning === 0) return null;
  const gaps = data.intents.filter(({ status }) => status === 'missing' || status === 'weak');
  const isInvisible = overallScore === 0 || weak + winning === 0;
  return (
    <DashboardSection
      title="Where AI doesn't recommend you"
      description="Tracked queries across all assistants at the last scan, and who gets recommended instead."
      action={
        <>
          <Status tone="destructive">{missing} missing</Status>
          <Status tone="warning">{weak} weak</Status>
          <Status tone="success">{winning} winning</Status>
        </>
      }
    >
      {isInvisible && (
        <Panel tone="warning" padding="sm" className="grid gap-0.5">
          <p className="font-medium">
            AI assistants don't recommend {appName.trim() || 'your app'} yet for any tracked query.
          </p>
          <p className="text-muted">
            Below are the queries where competitors get recommended instead. Open{' '}
            <strong>How to get in</strong> to see which sites the assistants trust for each query
            and generate concrete fixes.
          </p>
        </Panel>
      )}
      {gaps.length === 0 ? (
        <EmptyState
          dense
          tone="dashed"
          title="No gaps right now"
          description="You're recommended for every tracked query with data. Add more intents to find new gaps."
        />
      ) : (
        <ul className="divide-y divide-border rounded-panel border border-border">
          {(showAll ? gaps : gaps.slice(0, VISIBLE_ROWS)).map((gap) => (
            <OpportunityRow
              key={gap.intentId}
              opportunity={gap}
              {...{ appId, country }}
              isExpanded={gap.intentId === expandedId}
              onToggle={() => setExpandedId(gap.intentId === expandedId ? null : gap.intentId)}
            />
          ))}
        </ul>
      )}
      {gaps.length > VISIBLE_ROWS && (
        <Button
          variant="ghost"
          size="sm"
          className="self-start"
          onClick={() => setShowAll(!showAll)}
        >
          {showAll ? 'Show fewer' : `Show all ${gaps.length}`}
        </Button>
      )}
    </DashboardSection>
  );
}

type OpportunityRowProps = {
  opportunity: AiVisibilityOpportunity;
  appId: string;
  country: string;
  isExpanded: boolean;
  onToggle: () => void;
};

function OpportunityRow(props: OpportunityRowProps) {
  const { opportunity, appId, country, isExpanded, onToggle } = props;
  const { intentId, label, status, ownerVisibilityPct, winners } = opportunity;
  const Arrow = isExpanded ? ChevronUp : ChevronDown;
  return (
    <li>
      <div className="flex items-center gap-4 px-4 py-3">
        <div className="grid min-w-0 flex-1 gap-1.5">
          <p className="flex items-baseline gap-2">
            <Status tone={STATUSES[status].tone}>{STATUSES[status].label}</Status>
            <span className="truncate font-medium" title={label}>
              {label}
            </span>
            {ownerVisibilityPct !== null && (
              <span className="shrink-0 text-label text-muted">
                Visibility {wholePct(ownerVisibilityPct)}
              </span>
            )}
          </p>
          <div className="flex flex-wrap items-center gap-x-6 gap-y-1.5">
            <ModelChips byModel={opportunity.byModel} />
            <Winners winners={winners} />
          </div>
        </div>
        <Button variant="outline" size="sm" aria-expanded={isExpanded} onClick={onToggle}>
          How to get in
          <Arrow aria-hidden />
        </Button>
      </div>
      {isExpanded && (
        <div className="grid items-start gap-6 border-t border-border bg-card px-4 py-4 lg:grid-cols-2">
          <IntentSourcesSection {...{ appId, intentId, country }} />
          <IntentFixesSection {...{ appId, intentId, country }} />
        </div>
      )}
    </li>
  );
}

function ModelChips({ byModel }: Pick<AiVisibilityOpportunity, 'byModel'>) {
  const chips = AI_VISIBILITY_MODEL_SLUGS.flatMap((model) => {
    const own = byModel[model];
    return own ? [{ model, ...own }] : [];
  });
  if (chips.length === 0) return <span className="text-muted">—</span>;
  return (
    <span className="flex gap-2.5 text-label tabular-nums">
      {chips.map(({ model, visibilityPct, promptsTotal }) => (
        <span
          key={model}
          title={`${assistantLabel(model)}: visibility ${wholePct(visibilityPct)} over ${promptsTotal} prompts`}
          className={cx(
            'flex items-center gap-1',
            visibilityPct > 0 ? 'font-medium' : 'text-muted',
          )}
        >
          <ModelMark model={model} className="size-3" />
          {wholePct(visibilityPct)}
        </span>
      ))}
    </span>
  );
}

function Winners({ winners }: Pick<AiVisibilityOpportunity, 'winners'>) {
  if (winners.length === 0) return <span className="text-muted">No app recommended</span>;
  return (
    <span className="flex flex-wrap gap-x-3 gap-y-1 text-label">
      {winners.map((winner) => (
        <span
          key={winner.trackId ?? winner.name}
          title={`${winner.name}: visibility ${wholePct(winner.sharePct)}`}
          className="flex items-center gap-1.5"
        >
          <AppTile app={winner} className="size-5" />
          <StoreLink trackId={winner.trackId} className="max-w-30 truncate">
            {winner.name}
          </StoreLink>
          <span className="text-muted tabular-nums">{wholePct(winner.sharePct)}</span>
        </span>
      ))}
    </span>
  );
}
