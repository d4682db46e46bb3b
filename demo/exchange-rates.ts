/** The exchange-rate service: one list has the European Central Bank's few currencies, the other all. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { isoDaysAgo } from '#common/days.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { usdRate } from './company.ts';
import { type DemoService, startService } from './service.ts';
import { CURRENCIES } from './world.ts';

const REFERENCE_CURRENCIES = (
  'AUD BGN BRL CAD CHF CZK DKK EUR GBP HKD HUF IDR ILS INR ' +
  'JPY KRW MXN MYR NOK NZD PHP PLN RON SEK SGD THB TRY ZAR'
).split(' ');
const FIRST_DAY = '1999-01-04';

/** What one US dollar buys on a day. */
export const usdRatesOn = (day: string): Record<string, number> => ratesOf(CURRENCIES, day);

export type ExchangeRateService = DemoService & {
  /** Points the real client here. */
  variables: Record<string, string>;
};

export async function startExchangeRates(): Promise<ExchangeRateService> {
  const app = new Hono<{ Bindings: HttpBindings }>();
  app.get('/v1/:day', (c) => {
    const asked = c.req.param('day');
    const day = asked === 'latest' ? isoDaysAgo(0) : asked;
    if (!isKnown(day) || c.req.query('base') !== 'USD')
      return c.json({ message: 'not found' }, 404);
    return c.json({ amount: 1, base: 'USD', date: day, rates: ratesOf(REFERENCE_CURRENCIES, day) });
  });
  app.get('/v2/rates', (c) => {
    const { base, date: day = isoDaysAgo(0), ...others } = c.req.query();
    const [unknown] = Object.keys(others);
    if (unknown) return c.json({ status: 422, message: `unknown parameter: ${unknown}` }, 422);
    if (!isKnown(day)) return c.json({ status: 422, message: 'invalid date' }, 422);
    if (base !== 'USD') return c.json([]);
    const rates = Object.entries(ratesOf(CURRENCIES, day));
    return c.json(rates.map(([quote, rate]) => ({ date: day, base, quote, rate })));
  });
  const service = await startService(app, (status) => ({ message: `status ${status}` }));
  return {
    ...service,
    variables: addressVariables({ 'exchange-rates': service.address }),
  };
}

const isKnown = (day: string) => /^\d{4}-\d{2}-\d{2}$/.test(day) && day >= FIRST_DAY;

const ratesOf = (currencies: readonly string[], day: string): Record<string, number> =>
  Object.fromEntries(currencies.map((currency) => [currency, usdRate(currency, day) ?? 0]));
