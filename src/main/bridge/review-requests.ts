/** Reviews of the owner's apps, for pages. */

import type { HostedService } from '#bridge/hosted-service.ts';
import { createCloud } from '#main/account/cloud.ts';
import type { HostedApi } from '#main/account/hosted-api.ts';
import { getOwnedReviewsPayload } from '#main/lookups/owned-reviews.ts';
import { replyToOwnedReview } from '#main/lookups/review-replies.ts';
import type { RequestHandlers } from './register.ts';

type Services = { hostedService: HostedService; hostedApi: HostedApi };

export function reviewRequests({ hostedService, hostedApi }: Services) {
  const cloud = hostedService.isLocal ? null : createCloud(hostedApi);
  return {
    getOwnedReviews: (query) => getOwnedReviewsPayload(query, cloud),
    replyToOwnedReview: (input) => replyToOwnedReview(input, cloud),
  } satisfies Partial<RequestHandlers>;
}
