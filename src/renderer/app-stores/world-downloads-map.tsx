/** Installs by country on a map of the world: the more, the brighter, on a logarithmic scale. */

import { geoMercator, geoPath } from 'd3-geo';
import { memo, type PointerEvent, useMemo, useState } from 'react';
import { feature } from 'topojson-client';
import type { GeometryCollection, Topology } from 'topojson-specification';
import world from 'world-atlas/countries-110m.json' with { type: 'json' };
import { numericToAlpha2 } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatNumber, formatPercent } from '#renderer/ui/formatters.ts';

const WIDTH = 980;
const HEIGHT = 520;

const projection = geoMercator()
  .scale(130)
  .center([0, 30])
  .translate([WIDTH / 2, HEIGHT / 2]);
const outline = geoPath(projection);

const topology = world as unknown as Topology<{ countries: GeometryCollection<{ name: string }> }>;

const SHAPES = feature(topology, topology.objects.countries).features.map((shape) => ({
  path: outline(shape) ?? '',
  name: shape.properties.name,
  code: numericToAlpha2(shape.id ?? ''),
}));

const nameOf = (code: string) => SHAPES.find((shape) => shape.code === code)?.name || code;

type CountryInstalls = { country: string | null | undefined; downloads: number | string };

type Sums = { byCountry: ReadonlyMap<string, number>; total: number; max: number };

export function sumByCountry(rows: readonly CountryInstalls[]): Sums {
  const byCountry = new Map<string, number>();
  let total = 0;
  let max = 0;
  for (const { country, downloads } of rows) {
    if (!country) continue;
    const code = country.toUpperCase();
    const value = Number(downloads) || 0;
    const sum = (byCountry.get(code) ?? 0) + value;
    byCountry.set(code, sum);
    total += value;
    max = Math.max(max, sum);
  }
  return { byCountry, total, max };
}

const FAINTEST = 35;

/** How much of the highlight colour a country gets, in per cent; none without installs. */
export function shadeOf(installs: number, max: number): number {
  if (installs <= 0) return 0;
  const share = Math.log(installs) / Math.log(Math.max(max, 2));
  return FAINTEST + (100 - FAINTEST) * Math.min(Math.max(share, 0), 1);
}

type WorldDownloadsMapProps = {
  data: readonly CountryInstalls[];
  /** Of the period, installs without a country included. */
  totalDownloads?: number;
  /** Stands in for `totalDownloads`. */
  periodTotal?: number;
  title?: string;
  /** "embed" is the map alone, for a card. */
  variant?: 'section' | 'embed';
  /** The header of a map without a country. */
  globalSummary?: { title: string; subtitle: string; metricLabel: string; metricValue: string };
  className?: string;
};

export const WorldDownloadsMap = memo(function WorldDownloadsMap({
  data,
  totalDownloads,
  periodTotal,
  title = 'Installs by country',
  variant = 'section',
  globalSummary,
  className,
}: WorldDownloadsMapProps) {
  const sums = useMemo(() => sumByCountry(data), [data]);
  const total = [totalDownloads, periodTotal].find(Number.isFinite) ?? sums.total;
  const map = <InstallsMap sums={sums} total={total} title={title} />;
  if (variant === 'embed') return <div className={className}>{map}</div>;
  const countries = sums.byCountry.size;
  const summary = countries === 0 ? globalSummary : undefined;
  return (
    <section className={cx('flex flex-col gap-3', className)}>
      <header className="flex items-end justify-between gap-4">
        <div>
          <h3 className="text-section">{summary?.title ?? title}</h3>
          <p className="text-label text-muted">
            {summary?.subtitle ??
              `${formatNumber(total)} total installs${countries > 0 ? ` · ${countries === 1 ? '1 country' : `${countries} countries`}` : ''}`}
          </p>
        </div>
        {summary && (
          <div className="text-right">
            <p className="text-caption text-muted">{summary.metricLabel}</p>
            <p className="text-figure tabular-nums">{summary.metricValue}</p>
          </div>
        )}
      </header>
      <div className="overflow-hidden rounded-panel border border-border">{map}</div>
    </section>
  );
});

type InstallsMapProps = { sums: Sums; total: number; title: string };

type Pointed = { code: string; x: number; y: number };

function InstallsMap({ sums, total, title }: InstallsMapProps) {
  const [pointed, setPointed] = useState<Pointed | null>(null);
  const follow = (event: PointerEvent<SVGSVGElement>) => {
    const code = (event.target as SVGElement).dataset.country;
    setPointed(code ? { code, x: event.clientX, y: event.clientY } : null);
  };
  return (
    <>
      <svg
        viewBox={`0 0 ${WIDTH} ${HEIGHT}`}
        role="img"
        aria-label={title}
        className="block w-full"
        onPointerMove={follow}
        onPointerLeave={() => setPointed(null)}
      >
        <Countries sums={sums} />
      </svg>
      {pointed && (
        <CountryTooltip
          {...pointed}
          installs={sums.byCountry.get(pointed.code) ?? 0}
          total={total}
        />
      )}
    </>
  );
}

/** Apart from the tooltip, so that the pointer's way over the map doesn't draw it again. */
const Countries = memo(function Countries({ sums }: { sums: Sums }) {
  return SHAPES.map(({ path, code, name }) => {
    const shade = shadeOf((code && sums.byCountry.get(code)) || 0, sums.max);
    return (
      <path
        key={name}
        d={path}
        data-country={code ?? undefined}
        className={cx(
          'stroke-window stroke-[0.4] transition-[fill] duration-150 hover:stroke-[0.5]',
          'active:fill-series-3 active:stroke-[0.5]',
          shade > 0 ? 'hover:fill-series-3' : 'fill-muted hover:fill-strong',
          code && 'cursor-pointer',
        )}
        fill={
          shade > 0
            ? `color-mix(in oklch, var(--color-series-3) ${shade}%, var(--color-muted))`
            : undefined
        }
      />
    );
  });
});

type CountryTooltipProps = Pointed & { installs: number; total: number };

function CountryTooltip({ code, x, y, installs, total }: CountryTooltipProps) {
  const share = total > 0 ? installs / total : 0;
  return (
    <div
      className="ui-chart-tooltip pointer-events-none fixed z-50 w-max max-w-60"
      // Beside the pointer, and inside the window at its right and lower edges.
      style={{
        left: `min(${x + 12}px, 100vw - 15rem)`,
        top: `min(${y + 12}px, 100vh - 4rem)`,
      }}
    >
      <p className="flex items-center gap-1.5 font-medium">
        <CountryFlag code={code} className="h-[1em] w-[1.5em]" />
        {nameOf(code)}
      </p>
      <p className="text-muted tabular-nums">
        {installs > 0
          ? `${formatNumber(installs)} installs · ${formatPercent(share, 1)}`
          : 'No installs'}
      </p>
    </div>
  );
}
