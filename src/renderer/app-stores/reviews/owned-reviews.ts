/** The owner's reviews as the page reads and answers them: of one app or all, page by page. */

import {
  type InfiniteData,
  useInfiniteQuery,
  useMutation,
  useQueryClient,
} from '@tanstack/react-query';
import type { OwnedReview, OwnedReviewReplyInput, OwnedReviewsPayload } from '#bridge/reviews.ts';
import type { DesktopOverview } from '#bridge/sync.ts';
import type { DataMode } from '#common/providers.ts';
import { accountOfStore, type StorePlatform } from '#common/store-platform.ts';
import { desktop, hostedService } from '#renderer/data/bridge.ts';
import { getAccessToken } from '#renderer/data/session.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';

export type AppReview = OwnedReview & { app: UserApp };

/** Where older reviews begin, by the app's row; one that has none left isn't in it. */
type NextPages = Readonly<Record<string, string>>;

export type ReviewsResult = Omit<OwnedReviewsPayload, 'reviews' | 'nextPageToken'> & {
  reviews: AppReview[];
  nextPages: NextPages;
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
  const provider = accountOfStore(platform);
  const chosen = routingPreferences.find(
    (one) => one.provider === provider && one.capability === 'reviews',
  );
  return chosen?.mode ?? 'cloud';
}

const storeIdOf = (app: UserApp) => ({
  appId: app.store_app_id.trim(),
  ...(app.bundle_id && { bundleId: app.bundle_id }),
});

/** Of all apps together at one look. */
const REVIEWS_AT_ONCE = 1000;
/** Of one. */
const MOST_OF_APP = 50;

type Access = { mode: DataMode; accessToken?: string };

async function accessOf(mode: DataMode): Promise<Access> {
  const accessToken = await getAccessToken();
  return { mode, ...(accessToken && { accessToken }) };
}

async function fetchAppReviews(
  app: UserApp,
  platform: StorePlatform,
  access: Access & { limit: number },
  pageToken: string | undefined,
): Promise<ReviewsResult> {
  const { nextPageToken, ...page } = await desktop().getOwnedReviews({
    platform,
    ...storeIdOf(app),
    ...(pageToken && { pageToken }),
    ...access,
  });
  const reviews = page.reviews.map((review) => ({ ...review, app }));
  const nextPages: NextPages = nextPageToken ? { [app.id]: nextPageToken } : {};
  return { ...page, reviews, nextPages, failedAppLoads: 0 };
}

const timeOf = ({ createdAt }: OwnedReview) => Date.parse(createdAt ?? '') || 0;
const newestFirst = (reviews: AppReview[]) => reviews.sort((a, b) => timeOf(b) - timeOf(a));

/**
 * A page of every app. The first fails when none answers: then the reason is the same for all. Older ones are
 * often asked of one app alone, whose failure says nothing about what is there.
 */
export function mergeAppReviews(
  answers: PromiseSettledResult<ReviewsResult>[],
  isOlder = false,
): ReviewsResult {
  const read = answers.flatMap((one) => (one.status === 'fulfilled' ? [one.value] : []));
  const failures = answers.flatMap((one) => (one.status === 'rejected' ? [one.reason] : []));
  if (!isOlder && read.length === 0 && failures.length > 0) throw failures[0];
  const sum = (counted: 'liveCount' | 'bulkCount') =>
    read.reduce((total, result) => total + result[counted], 0);
  return {
    reviews: newestFirst(read.flatMap(({ reviews }) => reviews)),
    nextPages: Object.assign({}, ...read.map(({ nextPages }) => nextPages)),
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

const REVIEWS_KEY = 'owned-reviews';

export function useOwnedReviews(scope: ReviewsScope) {
  const { userId, platform, apps, mode } = scope;
  return useInfiniteQuery({
    queryKey: [REVIEWS_KEY, userId, platform, apps.map(({ id }) => id), mode],
    queryFn: async ({ pageParam }) => {
      const limit = Math.min(MOST_OF_APP, Math.ceil(REVIEWS_AT_ONCE / apps.length));
      const access = { ...(await accessOf(mode)), limit };
      const { nextPages, due } = pageParam ?? { nextPages: {} as NextPages, due: null };
      const asked = apps.filter(({ id }) => !due || due.includes(id));
      const answers = await Promise.allSettled(
        asked.map((app) => fetchAppReviews(app, platform, access, nextPages[app.id])),
      );
      const page = mergeAppReviews(answers, pageParam !== null);
      // Whoever wasn't asked, or didn't answer, goes on from where it was.
      const answered = asked.filter((_, place) => answers[place]?.status === 'fulfilled');
      const others = Object.entries(nextPages).filter(([id]) =>
        answered.every((app) => app.id !== id),
      );
      return { ...page, nextPages: { ...page.nextPages, ...Object.fromEntries(others) } };
    },
    initialPageParam: null as OlderReviews | null,
    getNextPageParam: (_, pages) => olderReviews(pages),
    enabled: apps.length > 0,
    // The main process has tried again already.
    retry: false,
    select: joinedPages,
  });
}

type Pages = readonly ReviewsResult[];

/** All that were read, and of each app that has older ones the time of its last. */
function readSoFar(pages: Pages) {
  const reviews = newestFirst(pages.flatMap((page) => page.reviews));
  const oldest = new Map(reviews.map((review) => [review.app.id, timeOf(review)]));
  const unfinished = Object.keys(pages.at(-1)?.nextPages ?? {});
  return { reviews, ends: new Map(unfinished.map((id) => [id, oldest.get(id) ?? 0])) };
}

/**
 * Ends where an app's next page begins: further down its reviews would be missing among those of the others.
 * Reasons are those of the newest answer; the first one counts every app.
 */
export function joinedPages({ pages }: Pick<InfiniteData<ReviewsResult>, 'pages'>): ReviewsResult {
  const [first, last] = [pages[0], pages.at(-1)] as [ReviewsResult, ReviewsResult];
  const { reviews, ends } = readSoFar(pages);
  const { liveCount, bulkCount } = first;
  const known = reviews.filter((review) => timeOf(review) >= Math.max(0, ...ends.values()));
  return { ...last, liveCount, bulkCount, reviews: known };
}

type OlderReviews = { nextPages: NextPages; due: readonly string[] };

/** How many more are wanted at a time. */
const MORE = 100;

/** Only apps are asked that hold the list back: what was read of most reaches much further. */
export function olderReviews(pages: Pages): OlderReviews | null {
  const { reviews, ends } = readSoFar(pages);
  if (ends.size === 0) return null;
  const hidden = reviews.filter((review) => timeOf(review) < Math.max(...ends.values()));
  const goal = hidden[MORE - 1] ?? hidden.at(-1);
  const due = [...ends].filter(([, end]) => !goal || end >= timeOf(goal)).map(([id]) => id);
  return { nextPages: pages.at(-1)?.nextPages ?? {}, due };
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
    // The store isn't asked again: with many apps that would be hundreds of requests for one answer.
    onSuccess: (_, { review, text }) => {
      const reply = { hasReply: true, replyText: text.trim(), replyAt: new Date().toISOString() };
      const answered = (one: AppReview) =>
        one.id === review.id && one.app.id === review.app.id ? { ...one, ...reply } : one;
      queryClient.setQueriesData<InfiniteData<ReviewsResult>>(
        { queryKey: [REVIEWS_KEY] },
        (list) =>
          list && {
            ...list,
            pages: list.pages.map((page) => ({ ...page, reviews: page.reviews.map(answered) })),
          },
      );
    },
  });
}
