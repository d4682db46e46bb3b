/** What there is to know of one intent, beside its own name; a sheet and a page draw it. */

import { keepPreviousData } from '@tanstack/react-query';
import { Info, Plus } from 'lucide-react';
import type { ReactNode } from 'react';
import type { AiVisibilityIntent, AiVisibilityModel } from '#common/ai-visibility.ts';
import { aiVisibilityRoutes } from '#common/api/ai-visibility.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { KpiTile, MetricStrip, type StatTone } from '#renderer/ui/layout/tiles.tsx';
import { Tooltip, TooltipContent, TooltipTrigger } from '#renderer/ui/overlays/tooltip.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState, Skeleton } from '#renderer/ui/states.tsx';
import type { EditedPrompt } from '../intent-editing.tsx';
import { wholePct } from '../reference/pieces.tsx';
import { IntentFixesSection } from './fixes-section.tsx';
import { PromptListItem } from './prompt-item.tsx';
import { IntentSourcesSection } from './sources-section.tsx';
import { TrendChart } from './trend-chart.tsx';

type IntentDetailBodyProps = {
  appId: string;
  country: string;
  model: AiVisibilityModel;
  intent: AiVisibilityIntent;
  layout: 'sheet' | 'page';
  onAnswerClick: (answerId: string) => void;
  onAddPrompt: () => void;
  onEditPrompt: (prompt: EditedPrompt) => void;
};

const TREND_DAYS = 30;

export function IntentDetailBody(props: IntentDetailBodyProps) {
  const { appId, country, model, intent, layout } = props;
  const { intentId } = intent;
  const trend = useApiQuery(
    aiVisibilityRoutes.getTrend,
    { appId, country, model, windowDays: TREND_DAYS, intentId },
    { staleTime: MINUTE_MS, placeholderData: keepPreviousData },
  );
  const isPage = layout === 'page';
  const chart = (
    <QueryView
      dense
      query={trend}
      loading={<Skeleton className={isPage ? 'h-60' : 'h-35'} />}
      failure="Couldn't load the trend"
    >
      {(series) => (
        <TrendChart {...{ series, model }} windowDays={TREND_DAYS} isCompact={!isPage} />
      )}
    </QueryView>
  );
  const measures = (
    <>
      <IntentSourcesSection {...{ appId, intentId, country }} />
      <IntentFixesSection {...{ appId, intentId, country }} />
    </>
  );
  return (
    <>
      <IntentMetrics intent={intent} />
      {isPage ? (
        <>
          {chart}
          <div className="grid items-start gap-6 lg:grid-cols-[minmax(0,1fr)_380px]">
            <PromptsSection {...props} />
            <div className="grid gap-6">{measures}</div>
          </div>
        </>
      ) : (
        <>
          <DashboardSection title="30-day visibility trend">{chart}</DashboardSection>
          <PromptsSection {...props} />
          {measures}
        </>
      )}
    </>
  );
}

const visibilityTone = (value: number | null): StatTone => {
  if (value === null) return 'default';
  return value >= 70 ? 'success' : value >= 40 ? 'warning' : 'destructive';
};

const sentimentTone = (value: number | null): StatTone => {
  if (value === null) return 'default';
  return value >= 65 ? 'success' : value >= 45 ? 'warning' : 'destructive';
};

function IntentMetrics({ intent }: { intent: AiVisibilityIntent }) {
  const { visibilityPct, sentimentPct, positionAvg } = intent;
  return (
    <MetricStrip>
      <Metric
        label="Visibility"
        value={wholePct(visibilityPct)}
        tone={visibilityTone(visibilityPct)}
        hint="Share of this intent's prompts where the AI recommended your app, weighted by how high you ranked (top spots count more). Prompts you don't appear in count as 0."
      />
      <Metric
        label="Sentiment"
        value={wholePct(sentimentPct)}
        tone={sentimentTone(sentimentPct)}
        hint="Average tone of the AI's mentions of your app for this intent — from negative (0%) to positive (100%)."
      />
      <Metric
        label="Avg position"
        value={formatNumber(positionAvg, 1)}
        hint="Your average rank in the AI's list when it does mention your app. Lower is better (1 = first)."
      />
    </MetricStrip>
  );
}

type MetricProps = { label: string; value: ReactNode; tone?: StatTone; hint: string };

function Metric({ label, hint, ...tile }: MetricProps) {
  return (
    <KpiTile
      label={label}
      trailing={
        <Tooltip>
          <TooltipTrigger asChild>
            <button type="button" aria-label={`What is ${label}?`} className="block text-faint">
              <Info aria-hidden className="size-3.5" />
            </button>
          </TooltipTrigger>
          <TooltipContent className="max-w-60">{hint}</TooltipContent>
        </Tooltip>
      }
      {...tile}
    />
  );
}

function PromptsSection(props: IntentDetailBodyProps) {
  const { appId, country, model, intent, onAnswerClick, onAddPrompt, onEditPrompt } = props;
  const detail = useApiQuery(
    aiVisibilityRoutes.getIntent,
    { appId, intentId: intent.intentId, country, model },
    { staleTime: MINUTE_MS },
  );
  return (
    <DashboardSection
      title={detail.data ? `Prompts (${detail.data.prompts.length})` : 'Prompts'}
      action={
        <Button variant="outline" size="sm" onClick={onAddPrompt}>
          <Plus aria-hidden />
          Add prompt
        </Button>
      }
    >
      <QueryView
        dense
        query={detail}
        loading={<LoadingState size="sm" label="Loading prompts…" />}
        failure="Couldn't load prompts"
        isEmpty={({ prompts }) => prompts.length === 0}
        empty={
          <EmptyState
            dense
            tone="dashed"
            title="No prompts yet"
            description="Add one to start measuring AI Visibility."
          />
        }
      >
        {({ prompts }) => (
          <ul className="divide-y divide-border border-y border-border">
            {prompts.map((prompt) => (
              <PromptListItem
                key={prompt.promptId}
                {...{ appId, prompt, onAnswerClick }}
                onEdit={onEditPrompt}
              />
            ))}
          </ul>
        )}
      </QueryView>
    </DashboardSection>
  );
}
