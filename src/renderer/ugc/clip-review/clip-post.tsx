/** The post that the hosted service has made of a clip. */

import { type SocialPost, socialPostTime } from '#common/social.ts';
import type { PublicClip } from '#common/ugc.ts';
import { isRefusal } from '#renderer/data/api/error.ts';
import { useSocialPost } from '#renderer/social/api/posts.ts';
import { socialComposeHref } from '#renderer/social/navigation/paths.ts';
import { SocialStatusBadge } from '#renderer/social/posts-list.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { UgcLink } from '../navigation.tsx';

/** Null also for a post that was deleted since. */
export function useClipPost({ socialPostId }: Pick<PublicClip, 'socialPostId'>) {
  const { data, error } = useSocialPost(socialPostId);
  const isGone = isRefusal(error, 'NOT_FOUND');
  return {
    post: (!isGone && data) || null,
    /** Whoever doesn't know of it would make a second one. */
    isUnknown: socialPostId !== null && !isGone && !data,
    error: isGone ? null : error,
  };
}

/** It can still be changed and taken back. */
export const isPostOpen = ({ status }: SocialPost): boolean =>
  !['publishing', 'published', 'partial_failure', 'unknown'].includes(status);

export function ClipPost({ post }: { post: SocialPost }) {
  const address = post.social_media_platform_posts.find((one) => one.platform_post_url);
  return (
    <p className="flex items-center gap-2 text-label">
      <SocialStatusBadge status={post.status} />
      <span className="text-muted tabular-nums">{formatDate(socialPostTime(post))}</span>
      {isPostOpen(post) ? (
        <Button asChild size="xs" variant="link">
          <UgcLink href={socialComposeHref({ postId: post.id })}>Edit post</UgcLink>
        </Button>
      ) : (
        address?.platform_post_url && (
          <Button asChild size="xs" variant="link">
            <a href={address.platform_post_url} target="_blank" rel="noopener noreferrer">
              View post
            </a>
          </Button>
        )
      )}
    </p>
  );
}
