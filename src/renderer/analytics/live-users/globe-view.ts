/** Where the globe looks, and how it is turned. */

import type { LivePlace } from '#common/analytics.ts';

export type Centre = { lon: number; lat: number };

const DEGREES_A_SECOND = 6;
const DEGREES_A_PIXEL = 0.3;
export const PAUSE_AFTER_DRAG_MS = 2500;
const LONGEST_STEP_S = 0.1;

const within = (value: number, limit: number) => Math.min(Math.max(value, -limit), limit);

const wrapped = (lon: number) => ((((lon + 180) % 360) + 360) % 360) - 180;

/** The busiest place, as far as it can face the viewer. */
export function initialCenter(points: readonly LivePlace[]): Centre {
  const busiest = points.reduce<LivePlace | null>(
    (most, point) => (most && most.online >= point.online ? most : point),
    null,
  );
  return busiest ? { lon: busiest.lon, lat: within(busiest.lat, 35) } : { lon: 10, lat: 20 };
}

export const spun = ({ lon, lat }: Centre, elapsedMs: number): Centre => ({
  lon: wrapped(lon + DEGREES_A_SECOND * Math.min(elapsedMs / 1000, LONGEST_STEP_S)),
  lat,
});

/** As far as the pointer has moved since it was pressed there. */
export const dragged = ({ lon, lat }: Centre, x: number, y: number): Centre => ({
  lon: wrapped(lon - x * DEGREES_A_PIXEL),
  lat: within(lat + y * DEGREES_A_PIXEL, 70),
});
