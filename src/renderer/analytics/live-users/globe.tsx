/** A turning globe with a face wherever somebody uses the app. */

import {
  type GeoPermissibleObjects,
  geoDistance,
  geoGraticule10,
  geoOrthographic,
  geoPath,
} from 'd3-geo';
import { type PointerEvent, useEffect, useMemo, useRef, useState } from 'react';
import type { LivePlace } from '#common/analytics.ts';
import { cx } from '#renderer/ui/cx.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';
import { countryName } from '../figures.ts';
import { useSize } from '../use-size.ts';
import { type Centre, dragged, initialCenter, PAUSE_AFTER_DRAG_MS, spun } from './globe-view.ts';
import { UserAvatar } from './user-avatar.tsx';

const LARGEST = 720;
const HORIZON = Math.PI / 2 - 0.02;
const GRATICULE = geoGraticule10();
const SPHERE = { type: 'Sphere' } as const;

async function loadWorldLand(): Promise<GeoPermissibleObjects> {
  const [{ feature }, { default: world }] = await Promise.all([
    import('topojson-client'),
    import('world-atlas/land-110m.json'),
  ]);
  const topology = world as unknown as Parameters<typeof feature>[0];
  return feature(topology, topology.objects.land as Parameters<typeof feature>[1]);
}

/** It is drawn without its land until that is there. */
function useWorldLand(): GeoPermissibleObjects | null {
  const [land, setLand] = useState<GeoPermissibleObjects | null>(null);
  useEffect(() => {
    let isShown = true;
    loadWorldLand().then(
      (loaded) => isShown && setLand(loaded),
      () => undefined,
    );
    return () => {
      isShown = false;
    };
  }, []);
  return land;
}

/** Turns by itself, unless the user asks for less motion, and by the pointer. */
function useTurning(points: readonly LivePlace[]) {
  const [centre, setCentre] = useState(() => initialCenter(points));
  const drag = useRef<{ x: number; y: number; from: Centre } | null>(null);
  const resumeAt = useRef(0);
  useEffect(() => {
    const motion = matchMedia('(prefers-reduced-motion: reduce)');
    let frame = 0;
    let before = 0;
    const turn = (time: number) => {
      const elapsed = before ? time - before : 0;
      before = time;
      if (!drag.current && Date.now() >= resumeAt.current) setCentre((old) => spun(old, elapsed));
      frame = requestAnimationFrame(turn);
    };
    const start = () => {
      cancelAnimationFrame(frame);
      before = 0;
      if (!motion.matches) frame = requestAnimationFrame(turn);
    };
    start();
    motion.addEventListener('change', start);
    return () => {
      cancelAnimationFrame(frame);
      motion.removeEventListener('change', start);
    };
  }, []);
  const handlers = {
    onPointerDown: (event: PointerEvent<HTMLElement>) => {
      event.currentTarget.setPointerCapture(event.pointerId);
      drag.current = { x: event.clientX, y: event.clientY, from: centre };
    },
    onPointerMove: ({ clientX, clientY }: PointerEvent) => {
      const { current } = drag;
      if (current) setCentre(dragged(current.from, clientX - current.x, clientY - current.y));
    },
    onPointerUp: () => {
      drag.current = null;
      resumeAt.current = Date.now() + PAUSE_AFTER_DRAG_MS;
    },
    onPointerCancel: () => {
      drag.current = null;
    },
  };
  return { centre, handlers };
}

export function Globe({ points, className }: { points: readonly LivePlace[]; className?: string }) {
  const { ref, width, height } = useSize();
  const size = Math.max(0, Math.min(width, height || width, LARGEST));
  const land = useWorldLand();
  const { centre, handlers } = useTurning(points);
  const projection = useMemo(
    () =>
      geoOrthographic()
        .scale(Math.max(size / 2 - 2, 1))
        .translate([size / 2, size / 2])
        .rotate([-centre.lon, -centre.lat])
        .clipAngle(90),
    [size, centre],
  );
  const outline = geoPath(projection);
  const visible = points.flatMap((point) => {
    if (geoDistance([point.lon, point.lat], [centre.lon, centre.lat]) >= HORIZON) return [];
    const place = projection([point.lon, point.lat]);
    return place ? [{ point, place }] : [];
  });
  return (
    <div ref={ref} className={cx('grid place-items-center overflow-hidden', className)}>
      {size > 0 && (
        <div
          className="relative cursor-grab touch-none select-none active:cursor-grabbing"
          style={{ width: size, height: size }}
          {...handlers}
        >
          <svg
            role="img"
            aria-label={`Globe with ${formatNumber(points.length)} live locations`}
            width={size}
            height={size}
            className="block"
          >
            <path d={outline(SPHERE) ?? ''} className="fill-muted stroke-border" />
            <path
              d={outline(GRATICULE) ?? ''}
              fill="none"
              strokeWidth={0.5}
              className="stroke-border opacity-60"
            />
            {land && (
              <path
                d={outline(land) ?? ''}
                strokeWidth={0.5}
                className="stroke-window"
                fill="color-mix(in oklab, var(--color-foreground) 14%, var(--color-muted))"
              />
            )}
          </svg>
          {visible.map(({ point, place: [left, top] }) => (
            <Marker key={`${point.lat},${point.lon}`} point={point} style={{ left, top }} />
          ))}
        </div>
      )}
    </div>
  );
}

function Marker({ point, style }: { point: LivePlace; style: { left: number; top: number } }) {
  const { lat, lon, online, city, country, alias } = point;
  const place = [city, countryName(country)].filter(Boolean).join(', ');
  return (
    <span
      className="pointer-events-none absolute -translate-1/2"
      style={style}
      title={`${place}: ${formatNumber(online)} online`}
    >
      {online > 0 && (
        <span className="absolute inset-0 animate-ping rounded-full bg-success/40 motion-reduce:hidden" />
      )}
      <UserAvatar
        seed={alias ?? `${lat},${lon}`}
        size={online > 0 ? 26 : 20}
        className={cx(
          'relative block ring-2',
          online > 0 ? 'ring-success' : 'opacity-70 ring-window',
        )}
      />
      {online > 1 && (
        <span className="absolute -top-1.5 -right-2 rounded-full bg-success px-1 text-caption leading-3.5 font-medium text-on-primary tabular-nums">
          {formatNumber(online)}
        </span>
      )}
    </span>
  );
}
