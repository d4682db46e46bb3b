import { gunzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { downloadSalesReport } from '#integrations/app-store-connect/client/reports.ts';
import {
  openBooks,
  parseSalesTsv,
  parseSubscriptionTsv,
} from '#integrations/app-store-connect/sales-reports.ts';
import { getUsdRates } from '#integrations/exchange-rates.ts';
import { type AppStoreConnectService, startAppStoreConnect } from './app-store-connect.ts';
import { proceedsOn, soldOn } from './app-store-sales.ts';
import { createCompany, storeDay, subscriptionDay } from './company.ts';
import { type ExchangeRateService, startExchangeRates } from './exchange-rates.ts';

const company = createCompany({ days: 5, countries: 30 });
let store: AppStoreConnectService;
let exchange: ExchangeRateService;

beforeAll(async () => {
  store = await startAppStoreConnect(company);
  exchange = await startExchangeRates();
  const variables = { ...store.variables, ...exchange.variables };
  for (const [name, value] of Object.entries(variables)) vi.stubEnv(name, value);
});
afterAll(() => Promise.all([store.close(), exchange.close()]));

async function report(reportType: string, version: string, reportDate: string): Promise<string> {
  const { vendorNumber } = store.credentials;
  const options = { vendorNumber, reportDate, reportType, version, frequency: 'DAILY' };
  const bytes = await downloadSalesReport(store.credentials, {
    ...options,
    reportSubType: 'SUMMARY',
  });
  return gunzipSync(bytes).toString();
}

test('the reports, read by the real client, hold the company’s figures to the cent', async () => {
  const books = openBooks(
    new Map(company.apps.map((app) => [app.sku, { id: app.appleId, name: app.name }])),
  );
  const { daily: days, countries, amounts } = books;
  for (const day of company.days) {
    const sales = await report('SALES', '1_0', day);
    parseSalesTsv(books, day, sales, await getUsdRates(day));
    parseSubscriptionTsv(books, day, await report('SUBSCRIPTION', '1_3', day));
  }
  expect(amounts.skipped).toBe(0);
  expect(days.size).toBe(company.apps.length * company.days.length);

  for (const app of company.apps) {
    for (const day of company.days) {
      let subscriptions = 0;
      for (const country of company.countries) {
        for (const product of app.products) {
          subscriptions += subscriptionDay(app, product, country, day).active;
        }
        const row = countries.get(`${app.appleId}|${day}|${country.code}`);
        expect(row?.downloads ?? 0).toBe(storeDay(app, country, day).downloads);
        expect(row?.revenue ?? 0).toBeCloseTo(proceedsOn(app, country, day), 6);
      }
      const { downloads, revenue } = soldOn(company, app, day);
      const row = days.get(`${app.appleId}|${day}`);
      expect(row).toMatchObject({ app_name: app.name, downloads, subscriptions });
      expect(row?.revenue).toBeCloseTo(revenue, 6);
    }
  }
});
