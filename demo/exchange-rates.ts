/** Both exchange-rate services: the dated one quotes few currencies, the other all, but only today's. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { isoDaysAgo } from '#common/days.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { usdRate } from './company.ts';
import { type DemoService, startService } from './service.ts';
import { CURRENCIES } from './world.ts';

const DATED_CURRENCIES = new Set(
  (
    'AUD BGN BRL CAD CHF CZK DKK EUR GBP HKD HUF IDR ILS INR ' +
    'JPY KRW MXN MYR NOK NZD PHP PLN RON SEK SGD THB TRY ZAR'
  ).split(' '),
);
const FIRST_DAY = '1999-01-04';

/** What one US dollar buys on a day, in the rates that a client of both services ends up with. */
export function usdRatesOn(day: string): Record<string, number> {
  const today = isoDaysAgo(0);
  return ratesOf(CURRENCIES, (currency) => (DATED_CURRENCIES.has(currency) ? day : today));
}

export type ExchangeRateServices = DemoService & {
  /** Points the real clients here. */
  variables: Record<string, string>;
};

export async function startExchangeRates(): Promise<ExchangeRateServices> {
  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/v1/:day', (c) => {
    const asked = c.req.param('day');
    const day = asked === 'latest' ? isoDaysAgo(0) : asked;
    const isKnown = /^\d{4}-\d{2}-\d{2}$/.test(day) && day >= FIRST_DAY;
    if (!isKnown || c.req.query('base') !== 'USD') return c.json({ message: 'not found' }, 404);
    const rates = ratesOf([...DATED_CURRENCIES], () => day);
    return c.json({ amount: 1, base: 'USD', date: day, rates });
  });
  app.get('/v6/latest/USD', (c) =>
    c.json({
      result: 'success',
      time_last_update_unix: Date.parse(isoDaysAgo(0)) / 1000,
      base_code: 'USD',
      rates: ratesOf(CURRENCIES, () => isoDaysAgo(0)),
    }),
  );
  const service = await startService(app, (status) => ({ message: `status ${status}` }));
  return {
    ...service,
    variables: addressVariables({
      'exchange-rates': service.address,
      'exchange-rates-history': service.address,
    }),
  };
}

function ratesOf(
  currencies: readonly string[],
  dayOf: (currency: string) => string,
): Record<string, number> {
  return Object.fromEntries(
    currencies.map((currency) => [currency, usdRate(currency, dayOf(currency)) ?? 0]),
  );
}
