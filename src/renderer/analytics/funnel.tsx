/** How far new users get. */

import { useState } from 'react';
import type { AnalyticsFilter, AnalyticsRange, FunnelStep } from '#common/analytics.ts';
import { formatNumber, formatPercent, formatUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, Skeleton } from '#renderer/ui/states.tsx';
import { useAnalyticsFunnel } from './data/views.ts';
import {
  band,
  CHART_HEIGHT,
  column,
  conversionOf,
  roundedRect,
  stepBars,
  stepLabel,
} from './funnel-shapes.ts';
import { useSize } from './use-size.ts';
import { EmptyNote, SECTION_TABLE, Section, ViewTabs } from './view-kit.tsx';

type SectionProps = { appId: string; range: AnalyticsRange; filters: readonly AnalyticsFilter[] };

const MODES = [
  { value: 'funnel', label: 'Funnel' },
  { value: 'event', label: 'Columns' },
  { value: 'detail', label: 'Table' },
] as const;
type Mode = (typeof MODES)[number]['value'];

const loading = <Skeleton className="mx-4 mb-4 h-48" />;

export function FunnelSection({
  appId,
  range,
  filters,
  fallbackArpuUsd,
}: SectionProps & {
  /** Revenue per install, for a service that doesn't tell it here. */
  fallbackArpuUsd: number | null;
}) {
  const [mode, setMode] = useState<Mode>('funnel');
  const query = useAnalyticsFunnel(appId, range, filters);
  return (
    <Section
      title="Activation funnel"
      description="Installs first seen in the period, step by step in order. Change the steps under Setup."
      actions={
        <ViewTabs aria-label="Funnel view" value={mode} onValueChange={setMode} options={MODES} />
      }
    >
      <QueryView
        query={query}
        dense
        className="mx-4 mb-4"
        loading={loading}
        isEmpty={({ steps }) => !steps[0]?.users}
        empty={<EmptyNote title="No installs reached the first step in this period." />}
      >
        {(report) => {
          const { steps } = report;
          if (mode === 'detail') return <StepTable steps={steps} />;
          const conversion = conversionOf(report);
          const arpu = report.arpuUsd ?? fallbackArpuUsd;
          const headline = [
            conversion !== null && `${formatPercent(conversion)} conversion rate`,
            arpu !== null && `${formatUsd(arpu)} ARPU`,
          ].filter((part) => part !== false);
          return (
            <div className="grid gap-3 p-4 pt-2">
              {headline.length > 0 && <p className="font-medium">{headline.join(' · ')}</p>}
              {mode === 'event' ? <EventColumns steps={steps} /> : <FlowFunnel steps={steps} />}
            </div>
          );
        }}
      </QueryView>
    </Section>
  );
}

type StepsProps = { steps: readonly FunnelStep[] };

const toldOf = ({ step, users }: FunnelStep) =>
  `${stepLabel(step).text}: ${formatNumber(users)} users`;

const dropOf = (step: FunnelStep, before: FunnelStep) => Math.max(before.users - step.users, 0);

/** Below it the badges would cover the bars. */
const NARROWEST_FOR_BADGES = 64;

function FlowFunnel({ steps }: StepsProps) {
  const { ref, width } = useSize();
  const bars = stepBars(steps, width, 0.34);
  const columnWidth = width / steps.length;
  return (
    <div ref={ref}>
      <div className="relative" style={{ height: CHART_HEIGHT }}>
        {width > 0 && (
          <svg role="img" aria-label="Activation funnel" width={width} height={CHART_HEIGHT}>
            {bars.map((bar, place) => {
              const next = bars[place + 1];
              return (
                next && (
                  <path key={steps[place]?.step} d={band(bar, next)} className="fill-series-1/15" />
                )
              );
            })}
            {steps.map((step, place) => {
              const { x, width: barWidth, height } = bars[place] ?? { x: 0, width: 0, height: 0 };
              return (
                <path
                  key={step.step}
                  d={roundedRect(x, (CHART_HEIGHT - height) / 2, barWidth, height)}
                  className="fill-series-1"
                >
                  <title>{toldOf(step)}</title>
                </path>
              );
            })}
          </svg>
        )}
        {columnWidth >= NARROWEST_FOR_BADGES &&
          steps.map((step, place) => {
            const before = steps[place - 1];
            if (!before?.users) return null;
            const drop = dropOf(step, before) / before.users;
            return (
              <Badge
                key={step.step}
                size="sm"
                variant="outline"
                className="absolute top-1/2 -translate-1/2 bg-card"
                style={{ left: place * columnWidth }}
              >
                {drop > 0 && '−'}
                {formatPercent(drop)}
              </Badge>
            );
          })}
      </div>
      <StepLabels steps={steps} />
    </div>
  );
}

function EventColumns({ steps }: StepsProps) {
  const { ref, width } = useSize();
  const bars = stepBars(steps, width, 0.4);
  return (
    <div ref={ref}>
      <div style={{ height: CHART_HEIGHT }}>
        {width > 0 && (
          <svg role="img" aria-label="Users by step" width={width} height={CHART_HEIGHT}>
            <line
              x1={0}
              x2={width}
              y1={CHART_HEIGHT - 0.5}
              y2={CHART_HEIGHT - 0.5}
              className="stroke-border"
            />
            {steps.map((step, place) => {
              const bar = bars[place];
              return (
                bar && (
                  <path key={step.step} d={column(bar)} className="fill-series-1">
                    <title>{toldOf(step)}</title>
                  </path>
                )
              );
            })}
          </svg>
        )}
      </div>
      <StepLabels steps={steps} showsShare />
    </div>
  );
}

function StepLabels({ steps, showsShare = false }: StepsProps & { showsShare?: boolean }) {
  return (
    <ol
      className="mt-2 grid text-center text-label"
      style={{ gridTemplateColumns: `repeat(${steps.length}, minmax(0, 1fr))` }}
    >
      {steps.map(({ step, users, ofFirst }) => {
        const { text } = stepLabel(step);
        return (
          <li key={step} className="min-w-0 px-1">
            <p className="font-medium tabular-nums">
              {formatNumber(users)}
              {!showsShare && ' users'}
            </p>
            <p className="truncate text-muted" title={text}>
              {text}
            </p>
            {showsShare && <p className="text-muted">{formatPercent(ofFirst)} of first</p>}
          </li>
        );
      })}
    </ol>
  );
}

function StepTable({ steps }: StepsProps) {
  const wide = 'hidden sm:table-cell';
  const beforeOf = new Map(steps.slice(1).map((step, place) => [step, steps[place]]));
  return (
    <Table className={SECTION_TABLE}>
      <DataTable
        columns={[
          { title: 'Step', cell: ({ step }) => <StepName step={step} /> },
          { title: 'Users', numeric: true, cell: ({ users }) => formatNumber(users) },
          { title: 'Of first', numeric: true, cell: ({ ofFirst }) => formatPercent(ofFirst) },
          {
            title: 'Of previous',
            numeric: true,
            className: wide,
            cell: (step) => (beforeOf.has(step) ? formatPercent(step.ofPrevious) : '—'),
          },
          {
            title: 'Dropped',
            numeric: true,
            className: wide,
            cell: (step) => {
              const before = beforeOf.get(step);
              return before ? formatNumber(dropOf(step, before)) : '—';
            },
          },
        ]}
        rows={steps}
        keyOf={({ step }) => step}
      />
    </Table>
  );
}

function StepName({ step }: { step: string }) {
  const { text, isScreen } = stepLabel(step);
  return (
    <span className="flex items-center gap-2">
      <span className="truncate" title={text}>
        {text}
      </span>
      {isScreen && (
        <Badge size="sm" variant="muted">
          screen
        </Badge>
      )}
    </span>
  );
}
