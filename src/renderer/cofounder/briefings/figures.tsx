/** The figures of a briefing, which code has computed; what isn't known is "—". */

import type { ReactNode } from 'react';
import { type HeadlineFigure, weekOfDownloads, weekOfRevenue } from '#common/briefed-week.ts';
import type { DailyReport, Retention, UnitEconomics } from '#common/daily-report-schemas.ts';
import {
  formatNumber,
  formatPercent,
  formatPeriod,
  formatShortUsd,
  formatUsd,
} from '#renderer/ui/formatters.ts';
import { KpiTile, MetricStrip, type StatTone } from '#renderer/ui/layout/tiles.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Delta, FeedbackBanner } from '#renderer/ui/states.tsx';

type Figure = number | null | undefined;
type HealthTile = Pick<HeadlineFigure, 'label' | 'days'> & {
  value: ReactNode;
  change: Figure;
  unit?: string;
};
type Tile = { label: string; value: string; tone?: StatTone | undefined };

const isKnown = (value: Figure): value is number => value !== null && value !== undefined;
const shown = (value: Figure, format: (known: number) => string) =>
  isKnown(value) ? format(value) : '—';

const whole = (value: number) => formatNumber(Math.round(value));
const percent = (value: number) => formatPercent(value / 100, 1);
const months = (value: number) => `${value} mo`;

export function HealthStrip({ health }: Pick<DailyReport, 'health'>) {
  const [downloads, revenue] = [weekOfDownloads(health), weekOfRevenue(health)];
  const figures = [
    {
      ...downloads,
      label: `${downloads.label}, ${downloads.coverage ?? '7 days'}`,
      value: shown(downloads.value, whole),
    },
    // Missing where the owner wants no money in briefings.
    ...(health.revenueLast7d === undefined
      ? []
      : [
          {
            ...revenue,
            label: `${revenue.label}, ${revenue.coverage ?? '7 days'}`,
            value: isKnown(revenue.value) ? (
              <ShortFigure value={revenue.value} format={formatUsd} />
            ) : (
              '—'
            ),
          },
        ]),
    ...(isKnown(health.asoScore)
      ? [
          {
            label: 'ASO score',
            value: health.asoScore,
            change: health.asoScoreDelta,
            unit: '',
            days: null,
          },
        ]
      : []),
  ];
  return (
    <MetricStrip>
      {figures.map(({ label, value, change, days, unit }: HealthTile) => (
        <KpiTile
          key={label}
          label={label}
          hint={days && formatPeriod(days.from, days.to)}
          value={
            <>
              {value} {isKnown(change) && <Delta value={change} unit={unit} />}
            </>
          }
        />
      ))}
    </MetricStrip>
  );
}

/** None while nothing that it rests on is known. */
export function economicsTiles(economics: UnitEconomics | null | undefined): Tile[] {
  const { cacUsd, ltvUsd, monthlyBurnUsd, runwayMonths } = economics ?? {};
  if (!economics || ![cacUsd, ltvUsd, monthlyBurnUsd, runwayMonths].some(isKnown)) return [];
  const { ltvCacRatio: ratio, paybackMonths } = economics;
  const ratioTone = !isKnown(ratio) || (ratio >= 1 && ratio < 3) ? undefined : ratio < 1;
  return [
    { label: 'CAC', value: shown(cacUsd, formatShortUsd) },
    { label: 'LTV', value: shown(ltvUsd, formatShortUsd) },
    {
      label: 'LTV:CAC',
      value: shown(ratio, (known) => `${known}×`),
      tone: ratioTone === undefined ? undefined : ratioTone ? 'destructive' : 'success',
    },
    { label: 'Payback', value: shown(paybackMonths, months) },
    netTile(economics),
    { label: 'Runway', value: shown(runwayMonths, months) },
  ];
}

/** Without costs a surplus says nothing yet. */
function netTile({ monthlyBurnUsd: burn, inputs }: UnitEconomics): Tile {
  if (!isKnown(burn)) return { label: 'Net / mo', value: '—' };
  if (burn > 0) return { label: 'Burn / mo', value: formatShortUsd(burn), tone: 'destructive' };
  return inputs.hasCosts
    ? { label: 'Net / mo', value: `+${formatShortUsd(Math.abs(burn))}`, tone: 'success' }
    : { label: 'Net / mo', value: '—' };
}

/** With the days that they cover, and what they leave out. */
export function EconomicsStrip({ economics }: { economics: UnitEconomics }) {
  const { from, to, notes = [] } = economics;
  const period = from && to ? [formatPeriod(from, to)] : [];
  return (
    <div className="grid gap-2">
      <FigureStrip tiles={economicsTiles(economics)} />
      {[...period, ...notes].length > 0 && (
        <p className="text-muted">{[...period, ...notes].join(' · ')}</p>
      )}
    </div>
  );
}

export function retentionTiles(retention: Retention | null | undefined): Tile[] {
  const { monthlyChurnPct, resubscribeRatePct, trialConversionPct } = retention ?? {};
  if (!retention || ![monthlyChurnPct, resubscribeRatePct, trialConversionPct].some(isKnown)) {
    return [];
  }
  const { netSubscribers30d: net, churnCrisisSeverity: severity } = retention;
  const isSpike = severity === 'critical' || severity === 'elevated';
  return [
    {
      label: 'Churn / mo',
      value: shown(monthlyChurnPct, percent),
      tone: isSpike ? 'destructive' : undefined,
    },
    { label: 'Resubscribe', value: shown(resubscribeRatePct, percent) },
    { label: 'Trial→paid', value: shown(trialConversionPct, percent) },
    {
      label: 'Net subs/30d',
      value: shown(net, (known) => `${known >= 0 ? '+' : ''}${whole(known)}`),
      tone: isKnown(net) ? (net >= 0 ? 'success' : 'destructive') : undefined,
    },
  ];
}

export const FigureStrip = ({ tiles }: { tiles: readonly Tile[] }) => (
  <MetricStrip>
    {tiles.map((tile) => (
      <KpiTile key={tile.label} {...tile} />
    ))}
  </MetricStrip>
);

/** What the owner must know first; the headline tells the worst of it already. */
export const Alerts = ({ alerts = [], headline }: Pick<DailyReport, 'alerts' | 'headline'>) =>
  alerts.map(({ title, detail }) => (
    <FeedbackBanner key={title}>
      {title !== headline && <b className="block font-medium">{title}</b>}
      {detail}
    </FeedbackBanner>
  ));
