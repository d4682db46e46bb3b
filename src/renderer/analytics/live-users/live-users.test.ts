import { expect, test } from 'vitest';
import type { LivePlace } from '#common/analytics.ts';
import { dragged, initialCenter, spun } from './globe-view.ts';
import { faceOf } from './user-avatar.tsx';

const place = (lat: number, lon: number, online: number) => ({ lat, lon, online }) as LivePlace;

test('the globe opens at the busiest place, and never looks at a pole', () => {
  expect(initialCenter([])).toEqual({ lon: 10, lat: 20 });
  const places = [place(1, 1, 2), place(60, 25, 5), place(-3, 7, 5)];
  expect(initialCenter(places)).toEqual({ lon: 25, lat: 35 });
  expect(dragged({ lon: 0, lat: 0 }, 0, 9999).lat).toBe(70);
  expect(dragged({ lon: 0, lat: 0 }, 0, -9999).lat).toBe(-70);
});

test('a turn goes around, however long the last picture stood', () => {
  const before = { lon: 179.9, lat: 5 };
  expect(spun(before, 60_000)).toEqual(spun(before, 100));
  expect(spun(before, 100).lon).toBeLessThan(-179);
});

test('a name keeps its face, and an empty one has a face too', () => {
  expect(faceOf('')).toEqual(faceOf('?'));
  const faces = Array.from({ length: 200 }, (_, at) => JSON.stringify(faceOf(`Quiet Otter ${at}`)));
  expect(new Set(faces).size).toBeGreaterThan(100);
});
