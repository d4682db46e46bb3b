/** The exchange-rate service: one list has the European Central Bank's few currencies, the other all. */

import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { daysBetween, isoDaysAgo } from '#common/days.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { usdRate } from './company.ts';
import { type DemoService, startService } from './service.ts';
import { CURRENCIES, lastWorkingDay } from './world.ts';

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
  app.get('/v1/:days', (c) => {
    const asked = c.req.param('days');
    const [from = '', to] = asked === 'latest' ? [isoDaysAgo(0)] : asked.split('..');
    const days = to === undefined ? [lastWorkingDay(from)] : workingDays(from, to);
    const [first] = days;
    if (!first || !isKnown(from) || c.req.query('base') !== 'USD')
      return c.json({ message: 'not found' }, 404);
    const answer = { amount: 1, base: 'USD' };
    const rates = days.map((day) => [day, ratesOf(REFERENCE_CURRENCIES, day)] as const);
    if (to === undefined) return c.json({ ...answer, date: first, rates: rates[0]?.[1] });
    const ends = { start_date: first, end_date: days.at(-1) };
    return c.json({ ...answer, ...ends, rates: Object.fromEntries(rates) });
  });
  app.get('/v2/rates', (c) => {
    const { base, date, from, to = isoDaysAgo(0), ...others } = c.req.query();
    const [unknown] = Object.keys(others);
    const refuse = (message: string) => c.json({ status: 422, message }, 422);
    if (unknown) return refuse(`unknown parameter: ${unknown}`);
    if (date && (from || c.req.query('to'))) return refuse('conflicting params');
    if (![date ?? to, from ?? to].every(isKnown)) return refuse('invalid date');
    if (base !== 'USD') return c.json([]);
    const days = from ? workingDays(from, to) : [lastWorkingDay(date ?? to)];
    return c.json(
      days.flatMap((day) =>
        Object.entries(ratesOf(CURRENCIES, day)).map(([quote, rate]) => ({
          date: day,
          base,
          quote,
          rate,
        })),
      ),
    );
  });
  const service = await startService(app, (status) => ({ message: `status ${status}` }));
  return {
    ...service,
    variables: addressVariables({ 'exchange-rates': service.address }),
  };
}

/** On others nobody quotes anything. */
const workingDays = (from: string, to: string) =>
  daysBetween(from, to).filter((day) => day === lastWorkingDay(day));

const isKnown = (day: string) => /^\d{4}-\d{2}-\d{2}$/.test(day) && day >= FIRST_DAY;

const ratesOf = (currencies: readonly string[], day: string): Record<string, number> =>
  Object.fromEntries(currencies.map((currency) => [currency, usdRate(currency, day) ?? 0]));
