/** The owner's posts. */

import { keepPreviousData, useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import type { SocialPost, SocialPostExtra, SocialPostInput } from '#bridge/social.ts';
import { asArray, fieldsOf } from '#common/loose-values.ts';
import { HOUR_MS } from '#common/times.ts';
import { monthDays } from '#renderer/app-stores/calendar-days.ts';
import { callSocial, readSocialPage } from './calls.ts';
import { normalizeMediaAsset } from './media.ts';

const POSTS = 'social-posts';
const CALENDAR = 'social-posts-calendar';
const POST = 'social-post';

const LOOK_AGAIN_MS = 2000;

export const POST_STATUS_LABELS: Readonly<Record<string, string>> = {
  draft: 'Draft',
  pending: 'Scheduled',
  publishing: 'Publishing',
  published: 'Published',
  failed: 'Failed',
  partial_failure: 'Partly failed',
  cancelled: 'Cancelled',
};

function postOf(value: unknown): SocialPost {
  const post = value as SocialPost;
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

type PostsOptions = { page?: number; limit: number; status?: string; enabled?: boolean };

export const useSocialPosts = ({ page = 1, limit, status, enabled = true }: PostsOptions) =>
  useQuery({
    queryKey: [POSTS, page, limit, status],
    queryFn: () => readSocialPage('/posts', { page, limit, status }, postOf),
    staleTime: 30_000,
    placeholderData: keepPreviousData,
    refetchInterval: ({ state }) => lookAgainIn(state.data?.data),
    enabled,
  });

/** Of the whole weeks that cover the month; `day` is any of its days. */
export function useSocialPostsCalendar(day: string) {
  const days = monthDays(day);
  const from = new Date(`${days[0]}T00:00`).toISOString();
  const to = new Date(`${days.at(-1)}T23:59:59.999`).toISOString();
  return useQuery({
    queryKey: [CALENDAR, from, to],
    queryFn: async () => {
      const query = new URLSearchParams({ from, to });
      return asArray(await callSocial('GET', `/posts?${query}`)).map(postOf);
    },
    staleTime: 30_000,
    refetchInterval: ({ state }) => lookAgainIn(state.data),
  });
}

const postPath = (id: string) => `/posts/${encodeURIComponent(id)}`;

export const useSocialPost = (
  postId: string | null | undefined,
  { pollWhilePublishing = false }: { pollWhilePublishing?: boolean } = {},
) =>
  useQuery({
    queryKey: [POST, postId],
    queryFn: async () => postOf(await callSocial('GET', postPath(postId ?? ''))),
    staleTime: 15_000,
    enabled: Boolean(postId),
    refetchInterval: ({ state }) =>
      pollWhilePublishing &&
      ['publishing', 'pending'].includes(state.data?.status ?? '') &&
      LOOK_AGAIN_MS,
  });

/** Lists and calendar show it next, and so does whoever has opened the post. */
export function usePostChange<Input, Answer>(change: (input: Input) => Promise<Answer>) {
  const queryClient = useQueryClient();
  return useMutation({
    mutationFn: change,
    // Also after a failure, which the service may have written down.
    onSettled: () => {
      for (const family of [POSTS, CALENDAR, POST]) {
        void queryClient.invalidateQueries({ queryKey: [family] });
      }
    },
  });
}

const createSocialPost = async (input: Partial<SocialPostInput>): Promise<SocialPost> =>
  postOf(await callSocial('POST', '/posts', input));

export const useCreateSocialPost = () => usePostChange(createSocialPost);

export const useUpdateSocialPost = () =>
  usePostChange(async ({ postId, ...input }: { postId: string } & Partial<SocialPostInput>) =>
    postOf(await callSocial('PATCH', postPath(postId), input)),
  );

export const useDeleteSocialPost = () =>
  usePostChange((postId: string) => callSocial('DELETE', postPath(postId)));

export const usePublishSocialPostNow = () =>
  usePostChange(async (postId: string) =>
    postOf(await callSocial('POST', `${postPath(postId)}/publish`)),
  );

type MediaUpdate = { postId: string; mediaIds?: readonly string[]; extra: SocialPostExtra };

export const updateSocialPostMedia = async ({
  postId,
  mediaIds,
  extra,
}: MediaUpdate): Promise<SocialPost> =>
  postOf(await callSocial('PATCH', `${postPath(postId)}/media`, { media_ids: mediaIds, extra }));

export const useUpdateSocialPostMedia = () => usePostChange(updateSocialPostMedia);

/** What only some posts have, always a record. */
export const extraOf = ({ extra_data: extra }: Pick<SocialPost, 'extra_data'>): SocialPostExtra =>
  fieldsOf(extra);
