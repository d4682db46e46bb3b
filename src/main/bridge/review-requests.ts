/** Reviews of the owner's apps, for pages. */

import type { HostedService } from '#bridge/hosted-service.ts';
import type { HostedApi } from '#main/account/hosted-api.ts';
import { getOwnedReviewsPayload } from '#main/lookups/owned-reviews.ts';
import { replyToOwnedReview } from '#main/lookups/review-replies.ts';
import { createReviewsCloud } from '#main/lookups/reviews-cloud.ts';
import type { RequestHandlers } from './register.ts';

type Services = { hostedService: HostedService; hostedApi: HostedApi };

export function reviewRequests({ hostedService, hostedApi }: Services) {
  const cloud = hostedService.isLocal ? null : createReviewsCloud(hostedApi);
  return {
    getOwnedReviews: (query) => getOwnedReviewsPayload(query, cloud),
    replyToOwnedReview: (input) => replyToOwnedReview(input, cloud),
  } satisfies Partial<RequestHandlers>;
}
