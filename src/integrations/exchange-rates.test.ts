import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { addDays, daysBetween, isoDaysAgo } from '#common/days.ts';
import { rounded } from '#common/rounded.ts';
import {
  type ExchangeRateService,
  startExchangeRates,
  usdRatesOn,
} from '../../demo/exchange-rates.ts';

let service: ExchangeRateService;
let rates: typeof import('./exchange-rates.ts');

beforeAll(async () => {
  service = await startExchangeRates();
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
});
afterAll(() => service.close());

/** Each test begins with empty caches. */
beforeEach(async () => {
  service.recover();
  service.requests.length = 0;
  vi.resetModules();
  rates = await import('./exchange-rates.ts');
});

const DAY = '2025-03-05';

const MONTH = ['2025-02-15', '2025-03-31'] as const;

test('a month is asked for at once, also for currencies that the European Central Bank lacks', async () => {
  const days = daysBetween('2025-03-01', '2025-03-31');
  const all = await Promise.all(days.map((day) => rates.getUsdRates(day)));
  // It begins with a weekend, on which the last rates of February hold.
  expect(all).toEqual(days.map(usdRatesOn));
  expect(all[0]?.TWD).not.toBe(all[2]?.TWD);
  expect(await rates.getUsdRates(DAY)).toBe(all[4]);
  expect(service.requests).toEqual([
    `GET /v1/${MONTH.join('..')}?base=USD`,
    `GET /v2/rates?base=USD&from=${MONTH[0]}&to=${MONTH[1]}`,
  ]);
});

test('a rate holds for two weeks in which nobody quotes its currency', async () => {
  const quoted = daysBetween(...MONTH).map((date) => ({ date, quote: 'EUR', rate: 0.8 }));
  const rows = [...quoted, { date: '2025-03-05', quote: 'XAF', rate: 600 }];
  service.fail({ on: '/v2/', status: 200, body: JSON.stringify(rows) });
  const months = ['2025-03-04', '2025-03-05', '2025-03-19', '2025-03-20'];
  const told = await Promise.all(months.map((day) => rates.getUsdRates(day)));
  expect(told.map(({ XAF }) => XAF)).toEqual([undefined, 600, 600, undefined]);
});

test('a day without rates yet gets yesterday’s', async () => {
  expect(await rates.getUsdRates(isoDaysAgo(-1))).toEqual(usdRatesOn(isoDaysAgo(1)));
});

test('only positive numbers are rates', async () => {
  const days = daysBetween(...MONTH);
  const rows = days.flatMap((date) => [
    { date, quote: 'EUR', rate: 0.8 },
    { date, quote: 'DDD', rate: 3 },
    { date, quote: 'EEE', rate: null },
  ]);
  const reference = days.map((day) => [day, { EUR: 0.9, AAA: 0, BBB: -1, CCC: '2' }]);
  const body = JSON.stringify({ rates: Object.fromEntries(reference) });
  service.fail({ on: '/v1/', status: 200, body });
  service.fail({ on: '/v2/', status: 200, body: JSON.stringify(rows) });
  expect(await rates.getUsdRates(DAY)).toEqual({ USD: 1, EUR: 0.9, DDD: 3 });
});

test.each([
  { failure: { status: 404 }, sent: 1, message: `Frankfurter 404 for ${MONTH[1]}: ` },
  {
    failure: { status: 503, body: '<html><title>Down | now</title>', times: 3 },
    sent: 3,
    message: `Frankfurter 503 for ${MONTH[1]}: Down — now`,
  },
  {
    failure: { cut: true, times: 3 },
    sent: 3,
    message: 'The exchange-rate service could not be reached',
  },
])('$failure fails the month, and the next call asks again', async ({ failure, sent, message }) => {
  service.fail({ on: '/v1/', ...failure });
  await expect(rates.getUsdRates(DAY)).rejects.toThrow(message);
  expect(service.requests.filter((one) => one.includes('/v1/'))).toHaveLength(sent);
  expect(await rates.getUsdRates(DAY)).toEqual(usdRatesOn(DAY));
});

test('a month in which some currencies have no rate yet fails, and is asked again', async () => {
  service.fail({ on: '/v2/', status: 404 });
  await expect(rates.getUsdRates(DAY)).rejects.toThrow(`Frankfurter 404 for ${MONTH[1]}`);
  expect(await rates.getUsdRates(DAY)).toEqual(usdRatesOn(DAY));
});

test('a sync gets the latest rates when the day’s fail, and at worst the dollar', async () => {
  service.fail({ on: MONTH[0], status: 404, times: 4 });
  expect(await rates.getUsdRatesForSync(DAY)).toMatchObject({ USD: 1, EUR: expect.any(Number) });
  service.fail({ on: '/latest', status: 404 });
  expect(await rates.getUsdRatesForSync(DAY)).toEqual({ USD: 1 });
});

test('what was spent is worth the dollars of its days, and the past stays as it was', async () => {
  const spent = new Map([
    ['2025-01-31', 300],
    ['2025-03-01', 100],
    ['2025-03-02', 0],
  ]);
  const [january = 0, march = 0] = ['2025-01-31', '2025-03-01'].map((day) => usdRatesOn(day).EUR);
  const { currency, amountOf } = await rates.inDollars('EUR', spent);
  expect([currency, amountOf(400)]).toEqual(['USD', rounded(300 / january + 100 / march, 2)]);
  expect(await rates.inDollars('XYZ', spent)).toMatchObject({ currency: 'XYZ' });
});

test('the oldest of more than 14 months is forgotten', async () => {
  const days = Array.from({ length: 15 }, (_, n) => addDays('2023-01-15', n * 30));
  for (const day of days) await rates.getUsdRates(day);
  service.requests.length = 0;
  await rates.getUsdRates(days[1] ?? '');
  await rates.getUsdRates(days[0] ?? '');
  expect(service.requests[0]).toEqual('GET /v1/2022-12-18..2023-01-31?base=USD');
  expect(service.requests).toHaveLength(2);
});

test.each([
  [100, 'eur', 125],
  [5, 'usd', 5],
  [5, '', null],
  [5, undefined, null],
  [5, 'XYZ', null],
])('%d in %j is %d dollars', (amount, currency, usd) => {
  expect(rates.convertToUsd(amount, currency, { USD: 7, EUR: 0.8 })).toBe(usd);
});
