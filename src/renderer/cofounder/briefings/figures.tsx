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

/** Those that are known: what fills the others stands below. */
export function economicsTiles(economics: UnitEconomics | null | undefined): Tile[] {
  if (!economics) return [];
  const { adsReturn, cacUsd, ltvUsd, ltvCacRatio, paybackMonths, runwayMonths } = economics;
  const tile = (label: string, value: Figure, format: (known: number) => string): Tile[] =>
    isKnown(value) ? [{ label, value: format(value) }] : [];
  return [
    ...tile('Apple Ads ROAS', adsReturn?.roas, (known) => `${known}×`).map((one) => ({
      ...one,
      tone: adsReturn?.isProfitable ? ('success' as const) : ('destructive' as const),
    })),
    ...tile('CAC', cacUsd, formatShortUsd),
    ...tile('LTV', ltvUsd, formatShortUsd),
    ...tile('LTV:CAC', ltvCacRatio, (known) => `${known}×`).map((one) => ({
      ...one,
      tone: ratioTone(ltvCacRatio),
    })),
    ...tile('Payback', paybackMonths, months),
    ...netTile(economics),
    ...tile('Runway', runwayMonths, months),
  ];
}

function ratioTone(ratio: Figure): StatTone | undefined {
  if (!isKnown(ratio) || (ratio >= 1 && ratio < 3)) return undefined;
  return ratio < 1 ? 'destructive' : 'success';
}

/** Without costs a surplus says nothing yet. */
function netTile({ monthlyBurnUsd: burn, inputs }: UnitEconomics): Tile[] {
  if (!isKnown(burn)) return [];
  if (burn > 0) return [{ label: 'Burn / mo', value: formatShortUsd(burn), tone: 'destructive' }];
  const surplus = `+${formatShortUsd(Math.abs(burn))}`;
  return inputs.hasCosts ? [{ label: 'Net / mo', value: surplus, tone: 'success' }] : [];
}

function whatFillsTheRest({ inputs, scope }: UnitEconomics): string[] {
  const isFinanceKnown = inputs.hasCosts && inputs.hasCash;
  return [
    ...(inputs.hasAdSpend ? [] : ['What a customer costs comes with the figures of your ads.']),
    ...(scope !== 'company' || isFinanceKnown
      ? []
      : ['Burn and runway come with your costs and your cash, under Settings → Finance.']),
  ];
}

/** With the days that they cover, what they leave out, and what would tell more. */
export function EconomicsStrip({ economics }: { economics: UnitEconomics }) {
  const { from, to, notes = [] } = economics;
  const period = from && to ? [formatPeriod(from, to)] : [];
  const sentences = [...notes, ...whatFillsTheRest(economics)].join(' ');
  const below = [...period, sentences].filter(Boolean);
  return (
    <div className="grid gap-2">
      <FigureStrip tiles={economicsTiles(economics)} />
      {below.length > 0 && <p className="text-muted">{below.join(' · ')}</p>}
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
  alerts.map(({ title, detail, isUrgent }) => (
    <FeedbackBanner key={title} tone={isUrgent ? 'error' : 'warning'}>
      {title !== headline && <b className="block font-medium">{title}</b>}
      {detail}
    </FeedbackBanner>
  ));
