import { X } from 'lucide-react';
import { type SocialPost, socialPostTime } from '#common/social.ts';
import type { PublicClip } from '#common/ugc.ts';
import { useDeleteSocialPost } from '#renderer/social/api/posts.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { useUgcMutations } from '../data/mutations.ts';

type RejectClipButtonProps = {
  clip: PublicClip;
  /** The clip's post that hasn't gone out yet: it would go out all the same. */
  post: SocialPost | null;
  disabled: boolean;
};

export function RejectClipButton({ clip, post, disabled }: RejectClipButtonProps) {
  const { updateClip } = useUgcMutations();
  const deletePost = useDeleteSocialPost();
  const rejection = { clip, status: 'rejected' } as const;
  const button = (
    <Button
      variant={clip.status === 'approved' ? 'outline' : 'ghost'}
      size="sm"
      disabled={disabled || updateClip.isPending}
      onClick={post ? undefined : () => updateClip.mutate(rejection)}
    >
      <X aria-hidden />
      Reject
    </Button>
  );
  if (!post) {
    return (
      <div className="grid gap-1.5">
        {button}
        <Failure error={updateClip.error} />
      </div>
    );
  }
  return (
    <ConfirmDialog
      trigger={button}
      title="Reject this clip and delete its post?"
      description={
        post.status === 'pending'
          ? `The post is planned for ${formatDate(socialPostTime(post))}. Without it, nothing goes out.`
          : "The post hasn't gone out yet."
      }
      confirmLabel="Reject and delete the post"
      run={async () => {
        await deletePost.mutateAsync({ id: post.id });
        await updateClip.mutateAsync(rejection);
      }}
    />
  );
}
