/** The chat's tools for reviews. They cover both stores, and each review names its own. */

import { tool } from 'ai';
import { z } from 'zod';
import { DAY_MS } from '#common/times.ts';
import { loadAppsOfUser } from '#server/owner-apps.ts';
import { storeBuildsIn } from '#server/store-builds.ts';
import { anyAppInput, resolveUser } from './store-app.ts';
import { countStoreReviews, listStoreReviews, type ReviewFilter } from './store-reviews.ts';
import { rights } from './tool-rights.ts';

type Context = { ownerEmail: string; appId: string };

const limitInput = z.number().min(1).max(20).default(5);
const ratingInput = z.number().min(1).max(5);

export function buildReviewReadTools({ ownerEmail, appId: currentAppId }: Context) {
  const appOf = async (appId: string) => {
    const user = await resolveUser(ownerEmail);
    if ('error' in user) return user;
    const builds = storeBuildsIn(await loadAppsOfUser(user.userId), appId);
    return { ownerEmail, ...user, builds };
  };
  const listed = async (appId: string, filter: ReviewFilter) => {
    const app = await appOf(appId);
    if ('error' in app) return app;
    const { found, total, notes } = await listStoreReviews(app, filter);
    return { appId, count: total, reviews: found, ...noted(notes) };
  };
  return {
    get_recent_reviews: tool({
      metadata: rights({ autonomous: true }),
      description:
        "An app's newest reviews from the App Store and Google Play together; each names its store. `count` is of all that match.",
      inputSchema: z.object({
        appId: anyAppInput,
        limit: limitInput,
        ratingMax: ratingInput
          .optional()
          .describe('Only reviews with at most so many stars: 2 for the negative ones.'),
        hasResponse: z
          .boolean()
          .optional()
          .describe('true: answered ones, false: unanswered ones; leave it out for both.'),
        territory: z
          .string()
          .length(3)
          .optional()
          .describe('A storefront of the App Store, such as USA or DEU. Google Play has none.'),
      }),
      execute: ({ appId = currentAppId, hasResponse, ...filter }) =>
        listed(appId, { ...filter, answered: hasResponse }),
    }),

    get_unanswered_reviews: tool({
      metadata: rights({ autonomous: true }),
      description:
        'Reviews of both stores that still wait for an answer, by default the negative ones of the last 90 days. Use it for what to reply to.',
      inputSchema: z.object({
        appId: anyAppInput,
        limit: limitInput,
        days: z.number().min(1).max(365).default(90),
        ratingMax: ratingInput.default(3),
      }),
      execute: ({ appId = currentAppId, days, ...filter }) =>
        listed(appId, { ...filter, answered: false, since: new Date(Date.now() - days * DAY_MS) }),
    }),

    get_review_summary: tool({
      metadata: rights({ autonomous: true }),
      description:
        "An app's reviews in figures, for each store: how many, average rating, stars, and how many have an answer.",
      inputSchema: z.object({
        appId: anyAppInput,
        days: z.number().min(1).max(365).optional().describe('Leave it out for all time.'),
      }),
      execute: async ({ appId = currentAppId, days }) => {
        const app = await appOf(appId);
        if ('error' in app) return app;
        const since = days ? new Date(Date.now() - days * DAY_MS) : undefined;
        const { found, notes } = await countStoreReviews(app, since);
        return { appId, window: days ? `${days}d` : 'all_time', stores: found, ...noted(notes) };
      },
    }),
  };
}

const noted = (notes: readonly string[]) => (notes.length > 0 ? { note: notes.join(' ') } : {});
