/** What the cells of the ads table hold. */

import type { ReactNode } from 'react';
import type { AdsPerformanceRow } from '#common/ads-payloads.ts';
import { AppMark } from '#renderer/data/app-mark.tsx';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { formatCurrencyAmount, formatNumber, formatPercent } from '#renderer/ui/formatters.ts';
import { Sparkline } from '#renderer/ui/sparkline.tsx';
import type { AdsLevel } from '../levels.ts';

export const formatRoas = (roas: number | null) =>
  roas === null ? '—' : `${formatNumber(roas, 2)}x`;

export const formatRate = (rate: number | null) => formatPercent(rate, 1);

/** A figure that rests on a row's share of what several brought together says so. */
export const Estimate = ({
  row: { isEstimated },
  children,
}: {
  row: AdsPerformanceRow;
  children: ReactNode;
}) =>
  isEstimated ? (
    <span title="Estimated: RevenueCat knows one sum for several rows, split here by their installs.">
      ≈ {children}
    </span>
  ) : (
    children
  );

/** Green only where ads pay after the stores' share; what nobody knows is no loss. */
export function Roas({ row: { roas, profit, currency } }: { row: AdsPerformanceRow }) {
  const isLoss = profit !== null && profit < 0;
  const colour =
    profit === null || roas === null ? 'text-muted' : isLoss ? 'text-destructive' : 'text-success';
  return (
    <span className={colour} title={profitInWords(profit, currency)}>
      {formatRoas(roas)}
    </span>
  );
}

/** Why more can come back than was spent, and ads still lose. */
export const profitInWords = (profit: number | null, currency: string | null | undefined) =>
  profit === null
    ? undefined
    : `Profit after the stores’ share: ${formatCurrencyAmount(profit, currency || 'USD')}`;

export function Country({ name }: { name: string }) {
  const code = name.trim().toUpperCase();
  return (
    <span className="flex items-center gap-2">
      <CountryFlag code={code} />
      <span className="text-body font-medium">{countryDisplayName(code)}</span>
      <span className="text-caption text-faint">{code}</span>
    </span>
  );
}

const SHOWN_FLAGS = 4;

export function AdsCountries({ row }: { row: AdsPerformanceRow }) {
  const { countriesOrRegions: several, countryOrRegion: one } = row;
  const given = several.length > 0 ? several : [one ?? ''];
  const codes = given.map((code) => code.trim().toUpperCase()).filter(Boolean);
  if (codes.length === 0) return '—';
  const others = codes.length - SHOWN_FLAGS;
  return (
    <span className="flex items-center gap-1" title={codes.join(', ')}>
      {codes.slice(0, SHOWN_FLAGS).map((code) => (
        <CountryFlag key={code} code={code.slice(0, 2)} className="w-4" />
      ))}
      {others > 0 && <span className="text-caption text-muted">+{others}</span>}
    </span>
  );
}

const SHOWN_DAYS = 18;
const NO_SPEND = [0, 0, 0, 0, 0, 0];

export const AdsTrend = ({ values = [] }: { values?: readonly number[] | undefined }) => (
  <Sparkline values={values.length > 0 ? values.slice(-SHOWN_DAYS) : NO_SPEND} />
);

type AdsNameProps = { row: AdsPerformanceRow; level: AdsLevel; apps: readonly UserApp[] };

export function AdsName({ row, level, apps }: AdsNameProps) {
  const app = apps.find(({ store_app_id: id }) => id === row.appAdamId);
  const icon = app?.app_icon_url ?? null;
  return (
    <span className="flex items-center gap-2.5">
      <AppMark
        app={{ app_name: row.name, app_id: 0, app_icon_url: icon }}
        className="size-6 rounded-control"
      />
      <span className="grid min-w-0">
        <span className="truncate text-body font-medium" title={row.name}>
          {row.name}
        </span>
        <span className="truncate text-caption text-faint">
          {placeOf({ ...row, appName: row.appName ?? app?.app_name ?? null }, level)}
        </span>
      </span>
    </span>
  );
}

/** What a row belongs to. */
function placeOf(row: AdsPerformanceRow, level: AdsLevel): ReactNode {
  if (level === 'campaign') return row.appName ?? row.appAdamId ?? row.id;
  if (level !== 'search_term') return row.campaignName;
  // Dozens of apps may be found by the same words.
  const keyword = row.keyword ?? 'Search match';
  return [keyword !== row.name && keyword, row.campaignName].filter(Boolean).join(' · ');
}
