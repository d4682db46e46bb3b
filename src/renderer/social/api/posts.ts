/** The owner's posts. */

import { keepPreviousData, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { InputOf, Page, Route } from '#common/api/route.ts';
import { socialPostRoutes as routes } from '#common/api/social.ts';
import { addDays } from '#common/days.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import type { SocialPost, SocialPostExtra } from '#common/social.ts';
import { HOUR_MS, MINUTE_MS } from '#common/times.ts';
import { dayKey, monthDays } from '#renderer/app-stores/calendar-days.ts';
import { callApi } from '#renderer/data/api/call.ts';
import { apiKey, reload, useApiQuery } from '#renderer/data/api/hooks.ts';
import { normalizeMediaAsset } from './media.ts';
import { pageOf } from './pages.ts';

const LOOK_AGAIN_MS = 2000;

export const POST_STATUS_LABELS: Readonly<Record<string, string>> = {
  draft: 'Draft',
  pending: 'Scheduled',
  publishing: 'Publishing',
  published: 'Published',
  failed: 'Failed',
  partial_failure: 'Partly failed',
  unknown: 'Not known',
  cancelled: 'Cancelled',
};

function postOf(post: SocialPost): SocialPost {
  return {
    ...post,
    content: post.content ?? '',
    media_assets: asArray(post.media_assets).map(normalizeMediaAsset),
    social_media_platform_posts: post.social_media_platform_posts ?? [],
  };
}

/** While a post is being sent, and again when the next one's hour has come. */
export function lookAgainIn(posts: readonly SocialPost[] = [], now = Date.now()): number | false {
  if (posts.some(({ status }) => status === 'publishing')) return LOOK_AGAIN_MS;
  const hours = posts.flatMap(({ status, scheduled_for: time }) =>
    status === 'pending' && time ? Date.parse(time) : [],
  );
  if (hours.length === 0) return false;
  // No timer can wait for weeks.
  return Math.min(Math.max(Math.min(...hours) - now, LOOK_AGAIN_MS), HOUR_MS);
}

type PostsOptions = {
  page?: number;
  limit: number;
  status?: string | undefined;
  search?: string | undefined;
  enabled?: boolean;
};

const pageOfPosts = (reply: Page<SocialPost>) => pageOf(reply, postOf);

export const useSocialPosts = ({ page = 1, enabled = true, ...asked }: PostsOptions) =>
  useApiQuery(routes.listPosts, enabled ? { page, ...asked } : null, {
    staleTime: MINUTE_MS / 2,
    placeholderData: keepPreviousData,
    select: pageOfPosts,
    refetchInterval: ({ state }) => lookAgainIn(state.data?.data),
  });

/** Of the whole weeks that cover the month; `day` is any of its days. */
export function useSocialPostsCalendar(day: string) {
  const days = monthDays(day);
  return useSocialPostsBetween(days[0] ?? day, days.at(-1) ?? day);
}

const PLANNED_DAYS = 365;
const DRAFTS_AT_ONCE = 100;

/** What is still to come, and what nobody has planned yet, whatever month one looks at. */
export function useSocialAgenda() {
  const today = dayKey(new Date());
  const planned = useSocialPostsBetween(today, addDays(today, PLANNED_DAYS));
  const drafts = useQuery({
    queryKey: [...apiKey(routes.listPosts), 'drafts'],
    queryFn: readDrafts,
    staleTime: MINUTE_MS / 2,
  });
  const posts = useMemo(() => {
    const unplanned = drafts.data?.filter((post) => !post.scheduled_for) ?? [];
    const ids = new Set(unplanned.map(({ id }) => id));
    return [...(planned.data ?? []).filter(({ id }) => !ids.has(id)), ...unplanned];
  }, [planned.data, drafts.data]);
  return { posts, planned, drafts };
}

export type SocialAgenda = ReturnType<typeof useSocialAgenda>;

async function readDrafts(): Promise<SocialPost[]> {
  const drafts: SocialPost[] = [];
  for (let page = 1; ; page += 1) {
    const asked = { page, limit: DRAFTS_AT_ONCE, status: 'draft' };
    const { data, meta } = pageOfPosts(await callApi(routes.listPosts, asked));
    drafts.push(...data);
    if (page * meta.limit >= meta.total) return drafts;
  }
}

/** Both days are local ones, and included. */
function useSocialPostsBetween(first: string, last: string) {
  const from = new Date(`${first}T00:00`).toISOString();
  const to = new Date(`${last}T23:59:59.999`).toISOString();
  return useApiQuery(
    routes.listPosts,
    { from, to },
    {
      staleTime: MINUTE_MS / 2,
      select: (reply) => pageOfPosts(reply).data,
      refetchInterval: ({ state }) => lookAgainIn(state.data && pageOfPosts(state.data).data),
    },
  );
}

export const useSocialPost = (
  id: string | null | undefined,
  { pollWhilePublishing = false }: { pollWhilePublishing?: boolean } = {},
) =>
  useApiQuery(routes.getPost, id ? { id } : null, {
    staleTime: MINUTE_MS / 4,
    select: postOf,
    refetchInterval: ({ state: { data } }) =>
      pollWhilePublishing && data?.status === 'pending'
        ? LOOK_AGAIN_MS
        : lookAgainIn(data && [data]),
  });

/** Lists and calendar show it next, and so does whoever has opened the post. */
export function usePostChange<Input, Answer>(change: (input: Input) => Promise<Answer>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    // Also after a failure, which the service may have written down.
    onSettled: () => void reload(queryClient, routes),
  });
}

const usePostRoute = <Input extends object>(route: Route<Input, SocialPost>) =>
  usePostChange(async (input: Input) => postOf(await callApi(route, input)));

export const useCreateSocialPost = () => usePostRoute(routes.createPost);
export const useUpdateSocialPost = () => usePostRoute(routes.updatePost);
export const usePublishSocialPostNow = () => usePostRoute(routes.publishPost);
export const useConfirmSocialPost = () => usePostRoute(routes.confirmPost);

export const updateSocialPostMedia = async (
  change: InputOf<typeof routes.updatePostMedia>,
): Promise<SocialPost> => postOf(await callApi(routes.updatePostMedia, change));

export const useUpdateSocialPostMedia = () => usePostChange(updateSocialPostMedia);

export const useDeleteSocialPost = () =>
  usePostChange((post: { id: string }) => callApi(routes.deletePost, post));

/** What only some posts have, always a record. */
export const extraOf = ({ extra_data: extra }: Pick<SocialPost, 'extra_data'>): SocialPostExtra =>
  fieldsOf(extra);
