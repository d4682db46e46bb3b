/**
 * Google as a Play developer meets it: the token endpoint, the publisher and reporting interfaces and
 * the storage with the report files, all on one address.
 */

import { Hono } from 'hono';
import { addressVariables } from '#node/service-addresses.ts';
import type { Company } from './company.ts';
import { type GoogleEnv, googleError, googleErrorBody, page } from './google-answers.ts';
import { createGoogleAccounts } from './google-oauth.ts';
import { createPlayStore, publisher } from './google-play-publisher.ts';
import { reportFiles } from './google-play-reports.ts';
import { reporting } from './google-play-vitals.ts';
import { type DemoService, startService } from './service.ts';

export type GooglePlayService = DemoService & {
  /** Points the real clients here. */
  variables: Record<string, string>;
  serviceAccountJson: string;
  reportsBucket: string;
  /** Forgets every token that was granted: the next request is answered 401. */
  revokeTokens: () => void;
  /** Edits that were begun and neither committed nor thrown away. */
  openEdits: () => number;
  /** As after an update that Google refused, or that passed. */
  setRejected: (packageName: string, isRejected: boolean) => void;
};

export async function startGooglePlay(company: Company): Promise<GooglePlayService> {
  const accounts = createGoogleAccounts();
  const store = createPlayStore(company);
  const reportsBucket = `pubsite_prod_${company.vendorNumber}`;
  const app = new Hono<GoogleEnv>();
  app.route('/', accounts.tokenEndpoint);
  app.use('/androidpublisher/*', accounts.requireScope('androidpublisher'));
  app.use('/v1beta1/*', accounts.requireScope('playdeveloperreporting'));
  app.use('/storage/*', accounts.requireScope('devstorage.read_only'));
  app.route('/androidpublisher/v3/applications', publisher(store));
  app.route('/v1beta1', reporting(company));
  app.route('/storage/v1', storage(company, reportsBucket));
  app.notFound((c) => googleError(c, 404, 'Requested entity was not found.'));

  const service = await startService(app, googleErrorBody);
  return {
    ...service,
    variables: addressVariables({
      'google-oauth': service.address,
      'google-play-publisher': service.address,
      'google-play-reporting': service.address,
      'google-storage': service.address,
    }),
    serviceAccountJson: accounts.serviceAccountJson,
    reportsBucket,
    revokeTokens: accounts.revokeTokens,
    openEdits: () => store.edits.size,
    setRejected: (packageName, isRejected) => {
      const one = store.apps.get(packageName);
      if (one) one.isRejected = isRejected;
    },
  };
}

function storage(company: Company, bucket: string): Hono<GoogleEnv> {
  const routes = new Hono<GoogleEnv>();
  const files = reportFiles(company);

  routes.get('/b/:bucket/o', (c) => {
    if (c.req.param('bucket') !== bucket) {
      return googleError(c, 404, 'The specified bucket does not exist.');
    }
    const prefix = c.req.query('prefix') ?? '';
    const under = files.filter((file) => file.name.startsWith(prefix));
    const found = page(under, c.req.query('maxResults'), c.req.query('pageToken'));
    return c.json({
      kind: 'storage#objects',
      items: found.items.map(({ name, generation }) => ({ name, bucket, generation })),
      nextPageToken: found.nextPageToken,
    });
  });

  routes.get('/b/:bucket/o/:object', (c) => {
    const file = files.find((one) => one.name === c.req.param('object'));
    if (!file || c.req.param('bucket') !== bucket) {
      return c.text(`No such object: ${c.req.param('bucket')}/${c.req.param('object')}`, 404);
    }
    if (c.req.query('alt') !== 'media') return c.json(file);
    return c.body(new Uint8Array(file.bytes()), 200, {
      'content-type': 'application/octet-stream',
      'content-disposition': `attachment; filename="${file.name.split('/').at(-1)}"`,
    });
  });
  return routes;
}
