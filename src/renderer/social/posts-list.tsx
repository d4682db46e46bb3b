/** One page of the owner's posts, as cards. */

import { Ellipsis, PenLine, Send, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { SocialAccount, SocialPost } from '#common/social.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { formatDate } from '#renderer/ui/formatters.ts';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { Badge, type BadgeVariant, EmptyState } from '#renderer/ui/states.tsx';
import { accountName, accountNeedsReconnect, useSocialAccounts } from './api/accounts.ts';
import { SocialPlatformIcon } from './api/platforms.tsx';
import { POST_STATUS_LABELS, useDeleteSocialPost } from './api/posts.ts';
import { Picture } from './picture.tsx';
import { getSocialPostCover, getSocialPostDisplayDate } from './post-calendar/post-look.ts';

type SocialPostsListProps = {
  posts: readonly SocialPost[];
  /** From 1. */
  page: number;
  total: number;
  pageSize: number;
  onPageChange: (page: number) => void;
  onSelectPost: (post: SocialPost) => void;
  onEditPost: (post: SocialPost) => void;
  onCompose: () => void;
};

export function SocialPostsList({
  posts,
  page,
  total,
  pageSize,
  onPageChange,
  onSelectPost,
  onEditPost,
  onCompose,
}: SocialPostsListProps) {
  const accounts = useSocialAccounts();
  const deletion = useDeleteSocialPost();
  const [toDelete, setToDelete] = useState<SocialPost | null>(null);
  const pages = Math.max(1, Math.ceil(total / pageSize));
  if (posts.length === 0 && page <= 1) {
    return (
      <SocialEmptyState
        icon={Send}
        title="No posts yet"
        description="Compose a post or schedule one on the calendar. Connected accounts can publish immediately."
        action={
          <Button variant="outline" size="sm" onClick={onCompose}>
            New post
          </Button>
        }
      />
    );
  }
  const deletePost = async (id: string) => {
    await deletion.mutateAsync({ id });
    if (posts.length === 1 && page > 1) onPageChange(page - 1);
  };
  return (
    <div className="grid gap-4">
      <div
        key={page}
        ref={showFromTop}
        className="grid grid-cols-2 gap-3 lg:grid-cols-3 xl:grid-cols-4"
      >
        {posts.map((post) => (
          <PostCard
            key={post.id}
            post={post}
            accounts={accounts.data}
            deleting={deletion.isPending && deletion.variables?.id === post.id}
            onSelect={() => onSelectPost(post)}
            onEdit={() => onEditPost(post)}
            onDelete={() => setToDelete(post)}
          />
        ))}
      </div>
      <Pages {...{ page, pages, onPageChange }} />
      <ConfirmDialog
        isOpen={toDelete !== null}
        onClose={() => setToDelete(null)}
        title="Delete this post?"
        description="This removes it from Orvanta. Published posts stay live on the social network."
        cancelLabel="Keep post"
        run={() => toDelete && deletePost(toDelete.id)}
      />
    </div>
  );
}

/** Another page would open where the one before was left. */
export const showFromTop = (list: HTMLElement | null) =>
  list?.closest('.overflow-y-auto')?.scrollTo(0, 0);

type PagesProps = { page: number; pages: number; onPageChange: (page: number) => void };

/** Nothing for a single page. */
export function Pages({ page, pages, onPageChange }: PagesProps) {
  if (pages <= 1) return null;
  return (
    <div className="flex items-center justify-center gap-3">
      <Button
        size="sm"
        variant="outline"
        disabled={page <= 1}
        onClick={() => onPageChange(Math.max(1, page - 1))}
      >
        Previous
      </Button>
      <span className="text-label text-muted tabular-nums">
        Page {page} of {pages}
      </span>
      <Button
        size="sm"
        variant="outline"
        disabled={page >= pages}
        onClick={() => onPageChange(page + 1)}
      >
        Next
      </Button>
    </div>
  );
}

type PostCardProps = {
  post: SocialPost;
  accounts: DestinationsProps['accounts'];
  deleting: boolean;
  onSelect: () => void;
  onEdit: () => void;
  onDelete: () => void;
};

function PostCard({ post, accounts, deleting, onSelect, onEdit, onDelete }: PostCardProps) {
  const cover = getSocialPostCover(post);
  const isDraft = post.status === 'draft';
  const canDelete = post.status !== 'publishing';
  const errors = post.social_media_platform_posts.flatMap(({ error }) => error ?? []);
  return (
    <article className="relative flex min-w-0 flex-col overflow-hidden rounded-panel border border-border bg-card transition-colors hover:border-strong">
      <button
        type="button"
        onClick={onSelect}
        className="flex flex-1 flex-col text-left -outline-offset-2"
      >
        {cover && (
          <span className="block aspect-video w-full overflow-hidden bg-muted">
            <Picture {...cover} className="size-full" />
          </span>
        )}
        <span className="flex w-full flex-1 flex-col gap-3 p-3">
          <span className={cx('flex items-start gap-2', !cover && canDelete && 'pr-8')}>
            <span
              className={cx(
                'min-w-0 flex-1 break-words whitespace-pre-line',
                // A text alone has the room of the pictures beside it.
                cover ? 'line-clamp-3' : 'line-clamp-10',
              )}
            >
              {post.content}
            </span>
            <SocialStatusBadge status={post.status} />
          </span>
          {[...new Set(errors)].map((error) => (
            <span key={error} title={error} className="line-clamp-2 text-label text-destructive">
              {error}
            </span>
          ))}
          <Destinations post={post} accounts={accounts} />
          <span className="mt-auto border-t border-border pt-2 text-label text-muted tabular-nums">
            {formatDate(getSocialPostDisplayDate(post))}
          </span>
        </span>
      </button>
      {(isDraft || canDelete) && (
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <Button
              size="icon-xs"
              variant={cover ? 'secondary' : 'ghost'}
              aria-label="Post actions"
              isBusy={deleting}
              className="absolute top-2 right-2"
            >
              <Ellipsis aria-hidden />
            </Button>
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {isDraft && (
              <DropdownMenuItem onSelect={onEdit}>
                <PenLine aria-hidden />
                Edit draft
              </DropdownMenuItem>
            )}
            {isDraft && canDelete && <DropdownMenuSeparator />}
            {canDelete && (
              <DropdownMenuItem variant="destructive" onSelect={onDelete}>
                <Trash2 aria-hidden />
                Delete
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </article>
  );
}

type DestinationsProps = {
  post: SocialPost;
  /** Undefined until they are known. */
  accounts: readonly SocialAccount[] | undefined;
};

/** Where the post goes, and whether each of the accounts is connected. */
function Destinations({ post, accounts }: DestinationsProps) {
  const destinations = post.social_media_platform_posts;
  if (destinations.length === 0) {
    return <span className="text-label text-muted">No platforms selected</span>;
  }
  return (
    <span className="flex flex-wrap gap-1">
      {destinations.map(({ id, account_id, platform }) => {
        const account = accounts?.find((one) => one.id === account_id);
        const name = (account && accountName(account)) || socialPlatformName(platform);
        return (
          <span
            key={id}
            className="flex max-w-full items-center gap-1.5 rounded-control bg-muted px-1.5 py-0.5 text-label"
          >
            <SocialPlatformIcon platform={platform} className="size-3" />
            <span className="truncate">{name}</span>
            {accounts && <ConnectionDot account={account} />}
          </span>
        );
      })}
    </span>
  );
}

/** Undefined for an account that isn't there any more. */
export function ConnectionDot({ account }: { account: SocialAccount | undefined }) {
  const [label, tone] = !account
    ? ['Not connected', 'bg-strong']
    : accountNeedsReconnect(account)
      ? ['Reconnect needed', 'bg-warning']
      : ['Connected', 'bg-success'];
  return (
    <span
      role="img"
      title={label}
      aria-label={label}
      className={cx('size-1.5 shrink-0 rounded-full', tone)}
    />
  );
}

const STATUS_VARIANTS: Readonly<Record<string, BadgeVariant>> = {
  pending: 'info',
  publishing: 'info',
  published: 'success',
  failed: 'destructive',
  partial_failure: 'destructive',
  unknown: 'warning',
};

export function SocialStatusBadge({ status }: { status: string }) {
  return (
    <Badge variant={STATUS_VARIANTS[status] ?? 'outline'} size="sm" className="uppercase">
      {POST_STATUS_LABELS[status] ?? status}
    </Badge>
  );
}

export const SocialEmptyState = (
  props: Pick<Parameters<typeof EmptyState>[0], 'icon' | 'title' | 'description' | 'action'>,
) => <EmptyState tone="plain" {...props} />;
