/** How a Google Play build holds up on people's devices. */

import type { PlayVitalsPayload } from '#bridge/local-data.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { formatCompact, formatNumber, formatPercent } from '#renderer/ui/formatters.ts';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState } from '#renderer/ui/states.tsx';
import { type DailyMetric, DailyMetrics } from './daily-metrics.tsx';
import { usePlayVitals } from './queries.ts';

export function PlayVitalsAnalytics({ app, rangeDays }: { app: UserApp; rangeDays: number }) {
  const query = usePlayVitals(app.store_app_id, rangeDays);
  return (
    <DashboardSection title="Vitals">
      <QueryView
        query={query}
        failure="The vitals did not load"
        dense
        isEmpty={(data) => !data.cacheAvailable}
        empty={
          <EmptyState
            tone="dashed"
            dense
            title="No vitals for this period"
            description="Run Settings → Sync → Google Play Console · Vitals to see crashes, unresponsiveness and daily users here."
          />
        }
      >
        {(data) => <DailyMetrics metrics={vitals(data)} />}
      </QueryView>
    </DashboardSection>
  );
}

type Rate = 'crash_rate' | 'anr_rate' | 'distinct_users';

/** Days without a value are left out: they aren't days without a crash. */
const pointsOf = (data: PlayVitalsPayload, key: Rate) =>
  data.series.flatMap(({ metric_date: date, [key]: value }) =>
    value === null ? [] : { date, value },
  );

const rate = (value: number | null) => (value === null ? '—' : formatPercent(value, 2));

function vitals(data: PlayVitalsPayload): DailyMetric[] {
  const { totals } = data;
  return [
    {
      key: 'distinct_users',
      label: 'Daily users',
      value: formatCompact(totals.avg_daily_users && Math.round(totals.avg_daily_users)),
      hint: `${formatNumber(totals.latest_daily_users)} on the latest day`,
      delta: null,
      points: pointsOf(data, 'distinct_users'),
      title: 'Users by day',
      emptyLabel: 'users',
    },
    {
      key: 'crash_rate',
      label: 'Crash rate',
      value: rate(totals.avg_crash_rate),
      hint: 'Users a day who met a crash',
      delta: null,
      points: pointsOf(data, 'crash_rate'),
      title: 'Crash rate by day',
      formatTick: rate,
      formatExact: rate,
      emptyLabel: 'crashes',
    },
    {
      key: 'anr_rate',
      label: 'Unresponsive rate',
      value: rate(totals.avg_anr_rate),
      hint: 'Users a day whose app stopped responding',
      delta: null,
      points: pointsOf(data, 'anr_rate'),
      title: 'Unresponsive rate by day',
      formatTick: rate,
      formatExact: rate,
      emptyLabel: 'unresponsive apps',
    },
  ];
}
