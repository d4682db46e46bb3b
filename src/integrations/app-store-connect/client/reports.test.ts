import { gunzipSync } from 'node:zlib';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { isoDaysAgo } from '#common/days.ts';
import {
  type AppStoreConnectService,
  startAppStoreConnect,
} from '../../../../demo/app-store-connect.ts';
import { createCompany } from '../../../../demo/company.ts';
import type { Failure } from '../../../../demo/service.ts';
import {
  canAccessSubscriptionReports,
  downloadSalesReport,
  verifyVendorNumber,
} from './reports.ts';

let service: AppStoreConnectService;

beforeAll(async () => {
  service = await startAppStoreConnect(createCompany({ days: 10, countries: 2 }));
  for (const [name, value] of Object.entries(service.variables)) vi.stubEnv(name, value);
});
afterAll(() => service.close());
beforeEach(() => {
  service.recover();
  service.requests.length = 0;
});

const download = (changed: { reportDate?: string; vendorNumber?: string } = {}) =>
  downloadSalesReport(service.credentials, {
    reportDate: isoDaysAgo(2),
    vendorNumber: service.credentials.vendorNumber,
    reportType: 'SALES',
    reportSubType: 'SUMMARY',
    frequency: 'DAILY',
    ...changed,
  });

test('a report arrives as it was packed', async () => {
  expect(gunzipSync(await download()).toString()).toMatch(/^Provider\tProvider Country\tSKU\t/);
});

test.each<[Failure | null, number, string, RegExp]>([
  [null, 404, 'SALES_REPORT_ERROR', /^There were no sales for the date specified\.$/],
  [{ status: 429, retryAfter: 70 }, 429, 'SALES_REPORT_ERROR', /^Too many requests/],
  [{ status: 403, body: `Down ${'.'.repeat(900)}` }, 403, 'SALES_REPORT_ERROR', /^Down \.{495}$/],
  [
    { status: 200, body: '<html>Hotel Wi-Fi' },
    500,
    'ASC_REQUEST_FAILED',
    /^Something else answered/,
  ],
  [{ status: 403, body: '{}' }, 403, 'SALES_REPORT_ERROR', /^Sales report error \(403\)$/],
])('a download that meets %j', async (failure, statusCode, code, message) => {
  if (failure) service.fail(failure);
  const error = await download(failure ? {} : { reportDate: '2001-01-01' }).catch((e) => e);
  expect(error).toMatchObject({ statusCode, code, message: expect.stringMatching(message) });
  expect(service.requests).toHaveLength(1);
});

test('a hiccup costs no day', async () => {
  service.fail({ status: 503 });
  service.fail({ status: 429 });
  expect(await download()).not.toHaveLength(0);
});

test.each<[string, Failure[], string, number]>([
  ['', [], 'invalid', 0],
  ['123456', [], 'invalid', 0],
  ['12345678', [], 'invalid', 1],
  ['own', [], 'valid', 1],
  ['own', [{ status: 404 }], 'valid', 1],
  ['own', [{ status: 500 }], 'valid', 2],
  ['own', [{ status: 403, times: 3 }], 'unverified', 3],
])('vendor number %j after %j is %s', async (number, failures, outcome, sent) => {
  for (const failure of failures) service.fail(failure);
  const { credentials } = service;
  const asked = number === 'own' ? ` ${credentials.vendorNumber} ` : number;
  const check = await verifyVendorNumber(credentials, asked);
  expect(check.valid ? 'valid' : check.reason).toBe(outcome);
  expect(service.requests).toHaveLength(sent);
});

test('only a refused vendor number closes the subscription reports', async () => {
  const { credentials } = service;
  service.fail({ status: 500 });
  expect(await canAccessSubscriptionReports(credentials, credentials.vendorNumber)).toBe(true);
  expect(await canAccessSubscriptionReports(credentials, '12345678')).toBe(false);
  expect(await canAccessSubscriptionReports(credentials, ' ')).toBe(false);
});
