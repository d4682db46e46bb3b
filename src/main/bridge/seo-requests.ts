/** Search engine optimisation from this machine, for pages. */

import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import type { RequestHandlers } from './register.ts';

export const seoRequests = (database: DesktopDatabase) =>
  ({
    // Not everybody needs it at start.
    seoLocalRequest: async (request) => {
      const { answerSeoRequest } = await import('#main/seo/requests/router.ts');
      return answerSeoRequest(request, database);
    },
  }) satisfies Partial<RequestHandlers>;
