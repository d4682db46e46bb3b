/** A turning globe with a light in each country where an app stands in the charts. */

import createGlobe, { type Globe } from 'cobe';
import { useEffect, useRef } from 'react';
import { cx } from '#renderer/ui/cx.ts';

/** Latitude and longitude of each storefront, in whole degrees. */
const COUNTRY_COORDS: Readonly<Record<string, readonly [number, number]>> = Object.fromEntries(
  (
    'AE 24 54,AR -34 -64,AT 47 14,AU -25 134,AZ 40 48,BE 51 4,BG 43 25,BH 26 51,BO -17 -65,BR -10 -53,' +
    'BY 53 28,CA 57 -106,CH 47 8,CL -31 -71,CN 35 104,CO 4 -73,CR 10 -84,CY 35 33,CZ 50 15,DE 51 10,' +
    'DK 56 10,DO 19 -70,DZ 28 3,EC -1 -78,EE 59 26,EG 27 30,ES 40 -4,FI 64 26,FR 47 2,GB 54 -2,' +
    'GH 8 -1,GR 39 22,GT 16 -90,HK 22 114,HN 15 -86,HR 45 16,HU 47 19,ID -2 118,IE 53 -8,IL 31 35,' +
    'IN 22 79,IS 65 -18,IT 43 12,JM 18 -77,JO 31 36,JP 36 138,KE 0 38,KH 13 105,KR 36 128,KW 29 48,' +
    'KZ 48 67,LB 34 36,LK 8 81,LT 55 24,LU 50 6,LV 57 25,MA 32 -6,MO 22 113,MT 36 14,MX 24 -102,' +
    'MY 4 102,NG 9 8,NI 13 -85,NL 52 5,NO 61 9,NP 28 84,NZ -41 174,OM 21 56,PA 9 -80,PE -9 -75,' +
    'PH 13 122,PK 30 69,PL 52 19,PT 39 -8,PY -23 -58,QA 25 51,RO 46 25,RS 44 21,RU 61 90,SA 24 45,' +
    'SE 62 15,SG 1 104,SI 46 15,SK 49 19,SV 14 -89,TH 15 101,TN 34 9,TR 39 35,TW 24 121,TZ -6 35,' +
    'UA 49 31,UG 1 32,US 39 -98,UY -33 -56,UZ 41 64,VE 7 -66,VN 16 108,ZA -29 24'
  )
    .split(',')
    .map((entry) => entry.split(' '))
    .map(([code = '', latitude, longitude]) => [code, [Number(latitude), Number(longitude)]]),
);

const TURN_A_FRAME = 0.003;
const FADE_IN_MS = 100;

const rankToSize = (rank: number): number => Math.max(0.03, 0.1 - 0.0008 * (rank - 1));

function rankToColor(rank: number): [number, number, number] {
  if (rank <= 10) return [0.24, 0.81, 0.56];
  return rank <= 50 ? [0.94, 0.71, 0.16] : [0.63, 0.63, 0.67];
}

type RankedCountry = { countryCode: string; rank: number };

export const markersOf = (countries: readonly RankedCountry[]) =>
  countries.flatMap(({ countryCode, rank }) => {
    const coordinates = COUNTRY_COORDS[countryCode];
    if (!coordinates) return [];
    const [latitude, longitude] = coordinates;
    const location: [number, number] = [latitude, longitude];
    return [{ location, size: rankToSize(rank), color: rankToColor(rank) }];
  });

type AppGlobeProps = { countries: readonly RankedCountry[]; className?: string };

export function AppGlobe({ countries, className }: AppGlobeProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const surface = canvas.current;
    return surface ? drawGlobe(surface, countries) : undefined;
  }, [countries]);
  return (
    <div aria-hidden className={cx('aspect-square w-full', className)}>
      <canvas
        ref={canvas}
        className="size-full cursor-grab opacity-0 transition-opacity duration-1000 active:cursor-grabbing"
      />
    </div>
  );
}

/** Answers how to take it away. */
function drawGlobe(surface: HTMLCanvasElement, countries: readonly RankedCountry[]): () => void {
  const size = () => ({ width: surface.offsetWidth, height: surface.offsetWidth });
  let globe: Globe;
  try {
    globe = createGlobe(surface, {
      ...size(),
      devicePixelRatio: 2,
      phi: 0,
      theta: 0.25,
      dark: 1,
      diffuse: 3,
      mapSamples: 16_000,
      mapBrightness: 8,
      mapBaseBrightness: 0.02,
      baseColor: [0.12, 0.16, 0.12],
      markerColor: [0.34, 0.84, 0.48],
      glowColor: [0.1, 0.3, 0.15],
      opacity: 0.85,
      markerElevation: 0,
      markers: markersOf(countries),
    });
  } catch {
    // A machine without a usable GPU has the list beside it.
    return () => undefined;
  }
  const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
  let phi = 0;
  let frame = requestAnimationFrame(function turn() {
    globe.update({ phi, ...size() });
    if (!isStill) phi += TURN_A_FRAME;
    frame = requestAnimationFrame(turn);
  });
  const fadeIn = setTimeout(() => surface.style.setProperty('opacity', '1'), FADE_IN_MS);
  return () => {
    cancelAnimationFrame(frame);
    clearTimeout(fadeIn);
    surface.style.removeProperty('opacity');
    globe.destroy();
  };
}
