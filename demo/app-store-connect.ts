/**
 * App Store Connect with the made-up company's account: apps and their texts, reviews, the vendor's
 * daily reports, and analytics reports whose files lie at addresses of their own.
 */

import { createPublicKey, randomUUID } from 'node:crypto';
import { gzipSync } from 'node:zlib';
import type { HttpBindings } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import { jwtVerify } from 'jose';
import { addDays } from '#common/days.ts';
import { HOUR_MS } from '#common/times.ts';
import { addressVariables } from '#node/service-addresses.ts';
import { accountKey } from './account-keys.ts';
import { errorDocument, refuse } from './app-store-errors.ts';
import { engagementRows, tabSeparated, VENDOR_REPORTS } from './app-store-reports.ts';
import { createAccount, type ResourceStore, resourceRoutes } from './app-store-resources.ts';
import { screenshotParts } from './app-store-screenshots.ts';
import { submissionRoutes } from './app-store-submissions.ts';
import type { Company } from './company.ts';
import { type DemoService, startService } from './service.ts';

type Env = { Bindings: HttpBindings };

export type AppStoreConnectService = DemoService & {
  /** Points the real clients here. */
  variables: Record<string, string>;
  /** An API key of the company's team, as its owner would paste it. */
  credentials: { issuerId: string; keyId: string; privateKey: string; vendorNumber: string };
  /** Everything that the account holds. Changes to it are seen by the next request. */
  resources: ResourceStore;
};

/** Of one key. */
const REQUESTS_AN_HOUR = 3500;

export async function startAppStoreConnect(
  company: Company,
  { requestsAnHour = REQUESTS_AN_HOUR } = {},
): Promise<AppStoreConnectService> {
  const { clientId: issuerId, privateKey, ...key } = accountKey('app-store-connect');
  const keyId = key.keyId.slice(0, 8).toUpperCase();
  const publicKey = createPublicKey(privateKey);
  const resources = createAccount(company);

  const app = new Hono<Env>();
  app.get('/report-files/:app/:day/:part', (c) => reportFile(c, company));
  app.route('/screenshot-parts', screenshotParts(resources));
  app.use('/:version{v1|v2}/*', async (c, next) => {
    const token = c.req.header('authorization')?.replace(/^Bearer /, '') ?? '';
    const isValid = await jwtVerify(token, publicKey, {
      issuer: issuerId,
      audience: 'appstoreconnect-v1',
      algorithms: ['ES256'],
      requiredClaims: ['exp'],
    }).then(
      ({ payload, protectedHeader }) =>
        protectedHeader.kid === keyId &&
        Number(payload.exp) <= Date.now() / 1000 + MAX_TOKEN_SECONDS,
      () => false,
    );
    return isValid ? next() : refuse(c, 401);
  });
  let asked: number[] = [];
  app.use('/:version{v1|v2}/*', async (c, next) => {
    const now = Date.now();
    asked = asked.filter((time) => time > now - HOUR_MS);
    const left = requestsAnHour - asked.length;
    if (left > 0) asked.push(now);
    const told = `user-hour-lim:${requestsAnHour};user-hour-rem:${Math.max(left - 1, 0)};`;
    if (left > 0) await next();
    else c.res = refuse(c, 429);
    c.header('X-Rate-Limit', told);
  });
  app.get('/v1/salesReports', (c) => vendorReport(c, company));
  const fileAddress = (appId: string, day: string, part: number) =>
    `${service.address}/report-files/${appId}/${day}/${part}?signature=${SIGNATURE}`;
  const routes = resourceRoutes(resources, company, fileAddress, () => service.address);
  app.route('/v1', submissionRoutes(resources));
  app.route('/v1', routes);
  app.route('/v2', routes);
  app.notFound((c) => refuse(c, 404, 'The path provided does not match a defined resource type.'));

  const service = await startService(app, errorDocument);
  return {
    ...service,
    recover: () => {
      asked = [];
      service.recover();
    },
    variables: addressVariables({ 'app-store-connect': service.address }),
    credentials: {
      issuerId,
      keyId,
      privateKey: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
      vendorNumber: company.vendorNumber,
    },
    resources,
  };
}

const MAX_TOKEN_SECONDS = 20 * 60;

function vendorReport(c: Context, company: Company): Response {
  const filter = (name: string) => c.req.query(`filter[${name}]`) ?? '';
  const report = VENDOR_REPORTS[filter('reportType')];
  if (filter('vendorNumber') !== company.vendorNumber) {
    return refuse(c, 400, 'Invalid vendor number specified.');
  }
  if (!report || report.version !== filter('version')) {
    return refuse(c, 400, 'Invalid report type or version.');
  }
  if (filter('frequency') !== 'DAILY' || filter('reportSubType') !== 'SUMMARY') {
    return refuse(c, 400, 'Invalid frequency or sub-type.');
  }
  const day = filter('reportDate');
  if (day > company.lastDay) {
    return refuse(c, 404, 'Report is not available yet. Daily reports are available by 5 am PT.');
  }
  const rows = company.days.includes(day) ? report.rows(company, day) : [];
  return rows.length > 0 ? packed(tabSeparated(rows)) : refuse(c, 404);
}

/** Segments lie in a storage that checks the address alone and refuses a second way of signing in. */
function reportFile(c: Context, company: Company): Response {
  const { app: appId, day = '', part } = c.req.param();
  const app = company.apps.find((one) => one.appleId === appId);
  if (!app || c.req.query('signature') !== SIGNATURE) return c.text('AccessDenied', 403);
  if (c.req.header('authorization')) return c.text('Only one auth mechanism allowed', 400);
  // The day before isn't complete yet; the one before that is told again, and now as it was.
  const rows = [
    ...engagementRows(company, app, addDays(day, -2)),
    ...engagementRows(company, app, addDays(day, -1), 0.85),
  ];
  const half = Math.ceil(rows.length / 2);
  return packed(tabSeparated(part === '1' ? rows.slice(0, half) : rows.slice(half)));
}

const SIGNATURE = randomUUID();

function packed(text: string): Response {
  return new Response(new Uint8Array(gzipSync(text)), {
    headers: { 'content-type': 'application/a-gzip' },
  });
}
