/** Answers the routes of search engine optimisation from this machine, with the owner's own DataForSEO account. */

import { Hono } from 'hono';
import type { ContentfulStatusCode } from 'hono/utils/http-status';
import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import type { ApiRequest } from '#common/api/request.ts';
import {
  seoAuditRoutes,
  seoCompetitorRoutes,
  seoDomainRoutes,
  seoKeywordRoutes,
  seoProjectRoutes,
  seoProviderRoutes,
} from '#common/api/seo.ts';
import { NO_PROVIDER_KEY } from '#common/seo.ts';
import { ProviderUnavailableError } from '#integrations/dataforseo.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { createLogger } from '#node/logger.ts';
import { area, serve } from '#server/api/area.ts';
import { error, jsonBody, type ServerEnv } from '#server/http.ts';
import { LocalSeoError, reasonOf } from './errors.ts';

const log = createLogger('seo-local');

/** What only the hosted service does, by the beginning of its paths. */
const HOSTED_ONLY = {
  '/opportunities': 'Link building',
  '/threads': 'Outreach',
  '/backlinks': 'Backlink monitoring',
  '/complaints': 'Complaint mining',
  '/briefs': 'Page briefs',
  '/templates': 'Programmatic page templates',
  '/settings/mailboxes': 'Outreach mailboxes',
  '/keywords/seed': 'Seed keywords',
};

const MAX_BODY_BYTES = 1024 * 1024;

export type SeoEngine = ReturnType<typeof createSeoEngine>;

/** Without the application's database the account at DataForSEO is neither read nor changed. */
export function createSeoEngine(database: DesktopDatabase | null) {
  const app = new Hono<ServerEnv>();
  app.use(jsonBody(MAX_BODY_BYTES), (c, next) => {
    const { ownerEmail } = c.env as { ownerEmail: string };
    c.set('orvantaWebUser', { id: '', email: ownerEmail });
    return next();
  });
  serve(app, [
    ...area(seoProjectRoutes, async () => (await import('./requests/projects.ts')).projects),
    ...area(seoKeywordRoutes, async () => (await import('./requests/keywords.ts')).keywords),
    ...area(
      seoCompetitorRoutes,
      async () => (await import('./requests/competitors.ts')).competitors,
    ),
    ...area(seoDomainRoutes, async () => (await import('./requests/domain.ts')).domains),
    ...area(seoAuditRoutes, async () => (await import('./requests/audits.ts')).audits),
    ...(database
      ? area(seoProviderRoutes, async () =>
          (await import('./requests/provider.ts')).providerOf(database),
        )
      : []),
  ]);
  app.notFound((c) => {
    const path = c.req.path.replace(/^\/seo/, '');
    const feature = Object.entries(HOSTED_ONLY).find(([start]) => path.startsWith(start))?.[1];
    if (!feature) return error(c, 'NOT_FOUND', `Unknown SEO route: ${path}`, 404);
    return error(c, 'UNSUPPORTED', `${feature} needs the hosted Orvanta service.`, 501);
  });
  app.onError((failure, c) => {
    if (failure instanceof LocalSeoError) {
      return error(c, failure.code, failure.message, failure.status as ContentfulStatusCode);
    }
    if (failure instanceof ProviderUnavailableError) {
      return error(c, NO_PROVIDER_KEY, failure.message, 500);
    }
    log.error(`${c.req.method} ${c.req.path} failed`, failure);
    return error(c, 'LOCAL_ERROR', reasonOf(failure), 500);
  });

  /** Refusals are replies too. */
  return async function answer(
    { method, path, body }: Omit<ApiRequest, 'apiBase'>,
    ownerEmail: string,
  ): Promise<ApiProxyResult> {
    const headers = { 'Content-Type': 'application/json' };
    const init = { method, headers, ...(method !== 'GET' && { body: JSON.stringify(body ?? {}) }) };
    const reply = await app.request(path, init, { ownerEmail });
    return { ok: reply.ok, status: reply.status, data: await reply.json() };
  };
}
