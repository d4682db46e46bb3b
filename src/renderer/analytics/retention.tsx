/** How many new users come back. */

import type { AnalyticsFilter, AnalyticsRange, RetentionReport } from '#common/analytics.ts';
import { formatDay, formatNumber, formatPercent } from '#renderer/ui/formatters.ts';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { useAnalyticsRetention } from './data/views.ts';
import { HeatmapGrid } from './heatmap-grid.tsx';
import { EmptyNote, Section } from './view-kit.tsx';

type RetentionSectionProps = {
  appId: string;
  range: AnalyticsRange;
  filters: readonly AnalyticsFilter[];
};

export function RetentionSection({ appId, range, filters }: RetentionSectionProps) {
  const query = useAnalyticsRetention(appId, range, filters);
  const report = query.data?.retention;
  const unit = report?.unit === 'week' ? 'week' : 'day';
  return (
    <Section
      title="Retention"
      description={
        report
          ? `Share of each ${unit}'s installs active N ${unit}s later. The latest ${unit} is still in progress.`
          : 'Share of each install cohort that came back.'
      }
    >
      {range === 'today' ? (
        <EmptyNote title="Pick 7d or 30d to see retention." />
      ) : (
        <QueryView
          query={query}
          dense
          className="mx-4 mb-4"
          loading={<Skeleton className="mx-4 mb-4 h-48" />}
          isEmpty={({ retention }) => !retention?.cohorts.some(({ size }) => size > 0)}
          empty={<EmptyNote title="No installs in this period yet." />}
        >
          {({ retention }) => retention && <Cohorts {...retention} />}
        </QueryView>
      )}
    </Section>
  );
}

function Cohorts({ unit, cohorts }: RetentionReport) {
  const longest = Math.max(...cohorts.map(({ values }) => values.length));
  const word = unit === 'week' ? 'Week' : 'Day';
  return (
    <HeatmapGrid
      rowHead="Cohort"
      sizeHead="Installs"
      columns={Array.from({ length: longest }, (_, place) => `${word} ${place}`)}
      rows={cohorts.map(({ start, size, values }) => ({
        key: start,
        label: formatDay(start.slice(0, 10)),
        size: formatNumber(size),
        values,
        titles: values.map((value) =>
          value === null ? undefined : `${formatPercent(value)} of ${formatNumber(size)} installs`,
        ),
      }))}
      format={formatPercent}
    />
  );
}
