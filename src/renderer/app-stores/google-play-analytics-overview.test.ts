import { expect, test } from 'vitest';
import type { GooglePlayAnalyticsPayload } from '#bridge/local-data.ts';
import { funnelRates, keyFigures } from './google-play-analytics-overview.tsx';

type Figures = Partial<GooglePlayAnalyticsPayload>;

const figure = (value: number) => ({
  ...{ from: '2026-03-01', to: '2026-03-08', days: 8, asked: 8 },
  ...{ value, change: null, series: [{ date: '2026-03-08', value }] },
});

const payload = (figures: Figures) =>
  ({
    installs: figure(30),
    uninstalls: figure(4),
    listing_visitors: figure(0),
    listing_acquisitions: figure(0),
    conversion_rate: null,
    daily_users: null,
    crash_rate: null,
    ...figures,
  }) as GooglePlayAnalyticsPayload;

test.each([
  {
    name: 'nobody saw the listing, and no vitals were synced',
    data: payload({}),
    shown: { conversion: '—', dropoff: '—', installs: '30', users: '—', crash: '—' },
    rates: { acquire: null, install: null },
  },
  {
    name: 'nobody who saw the listing took the app',
    data: payload({ listing_visitors: figure(60), conversion_rate: 0, daily_users: 0 }),
    shown: { conversion: '0.00%', dropoff: '100.0%', users: '0' },
    rates: { acquire: 0, install: 0.5 },
  },
  {
    name: 'the app came onto more devices than were won',
    data: payload({
      listing_visitors: figure(80),
      listing_acquisitions: figure(20),
      conversion_rate: 0.25,
      daily_users: 900,
      crash_rate: 0.0123,
    }),
    shown: { conversion: '25.00%', dropoff: '75.0%', crash: '1.23%' },
    rates: { acquire: 0.25, install: 1.5 },
  },
  {
    name: 'nobody has told who saw the listing',
    data: payload({ listing_visitors: null, listing_acquisitions: null }),
    shown: { listing_visitors: '—', dropoff: '—', installs: '30' },
    rates: { acquire: null, install: null },
  },
])('$name', ({ data, shown, rates }) => {
  expect(Object.fromEntries(keyFigures(data).map(({ key, value }) => [key, value]))).toMatchObject(
    shown,
  );
  expect(funnelRates(data)).toEqual(rates);
});
