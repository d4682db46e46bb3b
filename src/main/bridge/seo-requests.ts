/** Search engine optimisation from this machine, for pages. */

import type { LocalDatabase } from '#main/local-database.ts';
import type { RequestHandlers } from './register.ts';

export const seoRequests = (database: LocalDatabase) =>
  ({
    // Not everybody needs it at start.
    seoLocalRequest: async (request) => {
      const { answerSeoRequest } = await import('#main/seo/requests/router.ts');
      return answerSeoRequest(request, database);
    },
  }) satisfies Partial<RequestHandlers>;
