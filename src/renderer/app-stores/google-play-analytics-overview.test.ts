import { expect, test } from 'vitest';
import type { GooglePlayAnalyticsPayload } from '#bridge/local-data.ts';
import { funnelRates, keyFigures } from './google-play-analytics-overview.tsx';

type Totals = Partial<GooglePlayAnalyticsPayload['totals']>;

const payload = (totals: Totals, distinctUsers: number | null) =>
  ({
    from: '2026-03-01',
    to: '2026-03-08',
    totals: {
      installs: 30,
      listing_visitors: 0,
      listing_acquisitions: 0,
      conversion_rate: 0,
      uninstalls: 4,
      avg_daily_users: 0,
      avg_crash_rate: null,
      ...totals,
    },
    series: [{ metric_date: '2026-03-01', distinct_users: distinctUsers }],
  }) as GooglePlayAnalyticsPayload;

test.each([
  {
    name: 'nobody saw the listing, and no vitals were synced',
    data: payload({}, null),
    shown: { conversion: '—', dropoff: '—', installs: '30', users: '—', crash: '—' },
    rates: { acquire: 0, install: 0 },
  },
  {
    name: 'nobody who saw the listing took the app',
    data: payload({ listing_visitors: 60 }, 0),
    shown: { conversion: '0.00%', dropoff: '100.0%', users: '0' },
    rates: { acquire: 0, install: 0.5 },
  },
  {
    name: 'the app came onto more devices than were won',
    data: payload(
      {
        listing_visitors: 80,
        listing_acquisitions: 20,
        conversion_rate: 0.25,
        avg_crash_rate: 0.0123,
      },
      900,
    ),
    shown: { conversion: '25.00%', dropoff: '75.0%', crash: '1.23%' },
    rates: { acquire: 0.25, install: 1.5 },
  },
])('$name', ({ data, shown, rates }) => {
  expect(Object.fromEntries(keyFigures(data).map(({ key, value }) => [key, value]))).toMatchObject(
    shown,
  );
  expect(funnelRates(data)).toEqual(rates);
});
