/** The owner's reviews as the page reads and answers them: of one app page by page, or of all at once. */

import {
  type InfiniteData,
  useInfiniteQuery,
  useMutation,
  useQueryClient,
} from '@tanstack/react-query';
import type { OwnedReview, OwnedReviewReplyInput, OwnedReviewsPayload } from '#bridge/reviews.ts';
import type { DesktopOverview } from '#bridge/sync.ts';
import type { DataMode } from '#common/providers.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { getAccessToken } from '#renderer/data/session.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';

export type AppReview = OwnedReview & { app: UserApp };

export type ReviewsResult = Omit<OwnedReviewsPayload, 'reviews'> & {
  reviews: AppReview[];
  /** Apps whose reviews didn't load, while others' did. */
  failedAppLoads: number;
};

/** What one look at the page asks for. */
export type ReviewsScope = {
  userId: string;
  platform: StorePlatform;
  /** Those of the store, or the chosen one. */
  apps: readonly UserApp[];
  mode: DataMode;
};

export function reviewsRoute(
  { routingPreferences }: Pick<DesktopOverview, 'routingPreferences'>,
  platform: StorePlatform,
): DataMode {
  if (hostedService().isLocal) return 'local';
  const provider = platform === 'google' ? 'google_play' : 'app_store_connect';
  const chosen = routingPreferences.find(
    (one) => one.provider === provider && one.capability === 'reviews',
  );
  return chosen?.mode ?? 'cloud';
}

const storeIdOf = (app: UserApp) => ({
  appId: app.store_app_id.trim(),
  ...(app.bundle_id && { bundleId: app.bundle_id }),
});

type Access = { mode: DataMode; accessToken?: string };

async function accessOf(mode: DataMode): Promise<Access> {
  const accessToken = await getAccessToken();
  return { mode, ...(accessToken && { accessToken }) };
}

async function fetchAppReviews(
  app: UserApp,
  platform: StorePlatform,
  access: Access,
  pageToken: string | null,
): Promise<ReviewsResult> {
  const page = await desktop().getOwnedReviews({
    platform,
    ...storeIdOf(app),
    ...(pageToken && { pageToken }),
    ...access,
  });
  const reviews = page.reviews.map((review) => ({ ...review, app }));
  return { ...page, reviews, failedAppLoads: 0 };
}

const timeOf = ({ createdAt }: OwnedReview) => Date.parse(createdAt ?? '') || 0;

/** The newest of every app. Fails when none answers: then the reason is the same for all. */
export function mergeAppReviews(answers: PromiseSettledResult<ReviewsResult>[]): ReviewsResult {
  const read = answers.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : []));
  const failures = answers.flatMap((one) => (one.status === 'rejected' ? [one.reason] : []));
  if (read.length === 0 && failures.length > 0) throw failures[0];
  const sum = (counted: 'liveCount' | 'bulkCount') =>
    read.reduce((total, result) => total + result[counted], 0);
  return {
    reviews: read.flatMap(({ reviews }) => reviews).sort((a, b) => timeOf(b) - timeOf(a)),
    nextPageToken: null,
    source: read.some(({ source }) => source === 'cloud') ? 'cloud' : 'local',
    liveCount: sum('liveCount'),
    bulkCount: sum('bulkCount'),
    liveError:
      failures.map((error) => String(error.message))[0] ??
      read.find(({ liveError }) => liveError)?.liveError ??
      null,
    failedAppLoads: failures.length,
  };
}

const reviewsKeys = {
  list: ({ userId, platform, apps, mode }: ReviewsScope) =>
    ['owned-reviews', userId, platform, apps.map(({ id }) => id), mode] as const,
};

export function useOwnedReviews(scope: ReviewsScope) {
  const { platform, apps, mode } = scope;
  return useInfiniteQuery({
    queryKey: reviewsKeys.list(scope),
    queryFn: async ({ pageParam }) => {
      const access = await accessOf(mode);
      const [app, ...others] = apps;
      if (app && others.length === 0) return fetchAppReviews(app, platform, access, pageParam);
      const reads = apps.map((one) => fetchAppReviews(one, platform, access, null));
      return mergeAppReviews(await Promise.allSettled(reads));
    },
    initialPageParam: null as string | null,
    getNextPageParam: (last) => last.nextPageToken,
    enabled: apps.length > 0,
    // The main process has tried again already.
    retry: false,
    select: joinedPages,
  });
}

/** Counts and reasons are those of the newest answer. */
function joinedPages({ pages }: InfiniteData<ReviewsResult>): ReviewsResult {
  const reviews = pages.flatMap((page) => page.reviews);
  return { ...(pages.at(-1) as ReviewsResult), reviews };
}

export function useReplyToOwnedReview(scope: ReviewsScope) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: async ({ review, text }: { review: AppReview; text: string }) => {
      const { author, body, createdAt, rating, app } = review;
      const input: OwnedReviewReplyInput = {
        platform: scope.platform,
        appId: storeIdOf(app).appId,
        reviewId: review.id,
        replyText: text.trim(),
        match: { author, body, createdAt, rating },
        ...(await accessOf(scope.mode)),
      };
      await desktop().replyToOwnedReview(input);
    },
    // Not waited for: the answer is in the store.
    onSuccess: () => {
      queryClient.invalidateQueries({ queryKey: reviewsKeys.list(scope) });
    },
  });
}
