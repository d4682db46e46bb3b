/** When search engine optimisation is answered on this machine, and to whom. */

import type { ApiProxyResult } from '#bridge/hosted-service.ts';
import { type ApiRequest, isFor } from '#common/api/request.ts';
import {
  seoCompetitorRoutes,
  seoDomainRoutes,
  seoKeywordRoutes,
  seoProjectRoutes,
} from '#common/api/seo.ts';
import { asRecord } from '#common/loose-values.ts';
import { identityFromToken, type OwnAnswers } from '#main/account/hosted-api.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import type { SeoEngine } from './engine.ts';

/** Whoever reads an audit also ends those that nobody runs any more, which only this process can tell. */
const ANSWERED_ELSEWHERE = {
  ...seoProjectRoutes,
  ...seoKeywordRoutes,
  ...seoCompetitorRoutes,
  ...seoDomainRoutes,
};

export function createSeoAnswers(
  database: DesktopDatabase,
  isHere: () => boolean,
  elsewhere: { read: SeoEngine; change: SeoEngine },
) {
  let engine: Promise<SeoEngine> | null = null;

  async function ask(
    request: Omit<ApiRequest, 'apiBase'>,
    ownerEmail: string,
  ): Promise<ApiProxyResult> {
    if (isFor({ ...request, apiBase: 'api' }, ANSWERED_ELSEWHERE)) {
      return elsewhere[request.method === 'GET' ? 'read' : 'change'](request, ownerEmail);
    }
    // Not everybody needs it.
    engine ??= import('./engine.ts').then(({ createSeoEngine }) => createSeoEngine(database));
    return (await engine)(request, ownerEmail);
  }

  const pages: OwnAnswers = {
    handles: ({ apiBase, path, isOthersWorkspace }) =>
      /^\/?seo\//.test(path) &&
      // The engine here keeps the projects of its own user alone.
      (apiBase === 'machine' || (apiBase === 'api' && !isOthersWorkspace && isHere())),
    request: ({ method, path, body, accessToken }) =>
      ask(
        { method, path, body: asRecord(body) ?? undefined },
        identityFromToken(accessToken).email,
      ),
  };

  return {
    pages,
    /** For the other processes; null where the hosted service has the projects. */
    async read({ ownerEmail, path }: { ownerEmail: string; path: string }): Promise<unknown> {
      if (!isHere()) return null;
      const { ok, data } = await ask({ method: 'GET', path }, ownerEmail);
      const reply = asRecord(data);
      if (!ok) throw new Error(String(asRecord(reply?.error)?.message));
      return reply?.data;
    },
  };
}
