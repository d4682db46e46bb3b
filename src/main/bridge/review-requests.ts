/** Reviews of the owner's apps, for pages. */

import type { HostedService } from '#bridge/hosted-service.ts';
import { createCloud } from '#main/account/cloud.ts';
import type { HostedApi } from '#main/account/hosted-api.ts';
import type { RequestHandlers } from './register.ts';

type Services = { hostedService: HostedService; hostedApi: HostedApi };

export function reviewRequests({ hostedService, hostedApi }: Services) {
  const cloud = hostedService.isLocal ? null : createCloud(hostedApi);
  return {
    getOwnedReviews: async (query) => {
      const { getOwnedReviewsPayload } = await import('#main/lookups/owned-reviews.ts');
      return getOwnedReviewsPayload(query, cloud);
    },
    replyToOwnedReview: async (input) => {
      const { replyToOwnedReview } = await import('#main/lookups/review-replies.ts');
      return replyToOwnedReview(input, cloud);
    },
  } satisfies Partial<RequestHandlers>;
}
