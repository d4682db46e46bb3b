/** One post, to be looked at, corrected and sent. */

import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { trimmedText } from '#common/loose-values.ts';
import type { SocialPost } from '#common/social.ts';
import { socialPlatformName } from '#common/social-platforms.ts';
import { useSession } from '#renderer/data/session.ts';
import { useUserApps } from '#renderer/data/user-apps.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { formatDate } from '#renderer/ui/formatters.ts';
import { SectionTitle } from '#renderer/ui/layout/panel.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '#renderer/ui/overlays/dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { PinterestBoardPicker, useDefaultBoardId } from './account-connection/pinterest-boards.tsx';
import { accountName, useSocialAccounts } from './api/accounts.ts';
import { SocialPlatformIcon } from './api/platforms.tsx';
import {
  extraOf,
  POST_STATUS_LABELS,
  useConfirmSocialPost,
  usePostChange,
  usePublishSocialPostNow,
  useSocialPost,
  useUpdateSocialPostMedia,
} from './api/posts.ts';
import { getSocialPostLinkedApp } from './compose/linked-app.ts';
import { SocialMediaLink } from './navigation/context.tsx';
import { slideEditorHref, socialComposeHref } from './navigation/paths.ts';
import { getSocialPostDisplayDate } from './post-calendar/post-look.ts';
import { PostMediaPreview } from './post-media-preview.tsx';
import { SocialStatusBadge } from './posts-list.tsx';
import { saveSlides, storeDrawnSlides } from './slideshow/publishing.ts';
import { SlideActions } from './slideshow/slide-actions.tsx';
import { SlideFields } from './slideshow/slide-fields.tsx';
import { isDrawn, isSlideshow } from './slideshow/slides.ts';
import { useSlideshowEditor } from './slideshow/use-editor.ts';

type PostDetailDialogProps = { post: SocialPost; onClose: () => void };

export function PostDetailDialog({ post, onClose }: PostDetailDialogProps) {
  const latest = useSocialPost(post.id, { pollWhilePublishing: true });
  // An automation tells only half of its post.
  const current = latest.data ?? (post.media_assets && post);
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent className="max-h-[90vh] max-w-4xl overflow-y-auto">
        {current ? (
          <PostDetail key={post.id} post={current} onClose={onClose} />
        ) : (
          <>
            <DialogTitle className="sr-only">Post</DialogTitle>
            <QueryView query={latest} failure="Couldn't load this post">
              {() => null}
            </QueryView>
          </>
        )}
      </DialogContent>
    </Dialog>
  );
}

function PostDetail({ post, onClose }: PostDetailDialogProps) {
  const extra = extraOf(post);
  const editor = useSlideshowEditor(post);
  const [boardId, setBoardId] = useState(() => textOf(extra.boardId) || textOf(extra.board));
  const [link, setLink] = useState(() => textOf(extra.link));
  const update = useUpdateSocialPostMedia();
  const publishNow = usePublishSocialPostNow();
  const { slideshow, selectedIndex } = editor;
  const hasSlides = isSlideshow(post);
  const isOpen = !['published', 'publishing'].includes(post.status);
  const destinations = post.social_media_platform_posts;
  const pinterest = destinations.find(({ platform }) => platform === 'pinterest');
  const defaultBoardId = useDefaultBoardId(pinterest?.account_id, isOpen && Boolean(pinterest));

  const save = usePostChange(saveSlides);
  const publish = useMutation({
    mutationFn: async () => {
      if (pinterest) {
        const board = trimmedText(boardId) ?? defaultBoardId;
        const address = trimmedText(link);
        await update.mutateAsync({
          id: post.id,
          media_ids: post.media_ids ?? [],
          extra: {
            ...(board && { boardId: board }),
            // What is left out stays as it was, also a link that was taken away here.
            ...((address || textOf(extra.link)) && { link: address }),
          },
        });
      }
      if (hasSlides && (editor.isChanged || !isDrawn(post))) {
        await storeDrawnSlides(post, slideshow);
      }
      return publishNow.mutateAsync({ id: post.id });
    },
    onSuccess: ({ status }) => {
      if (status === 'published') onClose();
    },
  });
  const failure = publish.error ?? save.error ?? editor.upload.error;
  const isBusy = publish.isPending || save.isPending;
  const slide = slideshow.slides[selectedIndex];
  const isOnlyPictures =
    slideshow.items.length > 0 &&
    slideshow.items.every(({ mimeType }) => mimeType.startsWith('image/'));
  return (
    <>
      <DialogHeader>
        <DialogTitle className="flex items-center gap-3">
          {hasSlides ? 'Slideshow' : 'Post'}
          <SocialStatusBadge status={post.status} />
        </DialogTitle>
        <DialogDescription>{formatDate(getSocialPostDisplayDate(post))}</DialogDescription>
      </DialogHeader>
      <div className={cx('grid gap-6', slideshow.items.length > 0 && 'md:grid-cols-2')}>
        {slideshow.items.length > 0 && (
          <PostMediaPreview
            items={slideshow.items}
            slides={hasSlides ? slideshow.slides : []}
            selectedIndex={selectedIndex}
            onSelectedIndexChange={editor.select}
          />
        )}
        <div className="flex min-w-0 flex-col gap-4">
          <p className="max-h-48 overflow-y-auto break-words whitespace-pre-line">{post.content}</p>
          <Outcomes post={post} />
          <PromotedApp post={post} />
          {pinterest && isOpen && (
            <>
              <PinterestBoardPicker
                accountId={pinterest.account_id}
                value={boardId}
                onChange={setBoardId}
              />
              <Field label="Link of the pin">
                {(described) => (
                  <Input
                    {...described}
                    type="url"
                    value={link}
                    onChange={({ target }) => setLink(target.value)}
                  />
                )}
              </Field>
            </>
          )}
          {hasSlides && isOpen && slide && (
            <section className="grid gap-3 border-t border-border pt-4">
              <div className="flex items-center gap-2">
                <SectionTitle>Slideshow canvas</SectionTitle>
                <span className="text-label text-muted tabular-nums">
                  Slide {selectedIndex + 1} / {slideshow.items.length}
                </span>
                {post.status === 'draft' && (
                  <Badge variant="outline" size="sm" className="ml-auto">
                    Draft mode
                  </Badge>
                )}
              </div>
              <SlideFields slide={slide} index={selectedIndex} onChange={editor.change} />
              <SlideActions editor={editor} />
            </section>
          )}
          <Failure error={failure} otherwise="This did not work." />
        </div>
      </div>
      {isOpen && (
        <DialogFooter>
          <Button asChild variant="ghost">
            <SocialMediaLink href={socialComposeHref({ postId: post.id })}>
              Edit post
            </SocialMediaLink>
          </Button>
          {isOnlyPictures && (
            <Button asChild variant="ghost">
              <SocialMediaLink href={slideEditorHref(post.id)}>Edit slides</SocialMediaLink>
            </Button>
          )}
          {hasSlides && (
            <Button
              variant="outline"
              disabled={isBusy}
              isBusy={save.isPending}
              onClick={() => save.mutate({ post, slideshow })}
            >
              {post.status === 'draft' ? 'Save draft' : 'Save'}
            </Button>
          )}
          {destinations.some(isToBeSent) && (
            <Button disabled={isBusy} isBusy={publish.isPending} onClick={() => publish.mutate()}>
              Publish now
            </Button>
          )}
        </DialogFooter>
      )}
    </>
  );
}

const isToBeSent = ({ status = '' }) => !['published', 'unknown'].includes(status);

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

function PromotedApp({ post }: { post: SocialPost }) {
  const { userId } = useSession();
  const apps = useUserApps(userId);
  const app = getSocialPostLinkedApp(post, apps.data ?? []);
  if (!app?.name) return null;
  return (
    <p className="flex min-w-0 items-center gap-1.5 text-label text-muted">
      Promotes
      {app.iconUrl && <img src={app.iconUrl} alt="" className="size-4 shrink-0 rounded-[3px]" />}
      <span title={app.name} className="truncate text-foreground">
        {app.name}
      </span>
    </p>
  );
}

/** For the owner who has looked whether the post is there. */
function WhatWasFound({ postId, accountId }: { postId: string; accountId: string }) {
  const confirm = useConfirmSocialPost();
  const publish = usePublishSocialPostNow();
  const isBusy = confirm.isPending || publish.isPending;
  return (
    <span className="grid justify-items-start gap-1">
      <span className="flex flex-wrap gap-2">
        <Button
          size="xs"
          variant="outline"
          disabled={isBusy}
          isBusy={confirm.isPending}
          onClick={() => confirm.mutate({ id: postId, account_id: accountId })}
        >
          It's there
        </Button>
        <Button
          size="xs"
          variant="outline"
          disabled={isBusy}
          isBusy={publish.isPending}
          onClick={() => publish.mutate({ id: postId, account_ids: [accountId] })}
        >
          It isn't there: send it again
        </Button>
      </span>
      <Failure error={confirm.error ?? publish.error} />
    </span>
  );
}

/** What became of the post on each of its accounts. */
function Outcomes({ post }: { post: SocialPost }) {
  const accounts = useSocialAccounts();
  const destinations = post.social_media_platform_posts;
  if (destinations.length === 0) {
    return <p className="text-label text-muted">No platforms selected</p>;
  }
  return (
    <ul className="divide-y divide-border border-y border-border">
      {destinations.map(({ id, account_id, platform, status, platform_post_url: url, error }) => {
        const account = accounts.data?.find((one) => one.id === account_id);
        return (
          <li key={id} className="grid gap-1 py-2">
            <span className="flex items-center gap-2">
              <SocialPlatformIcon platform={platform} />
              <span className="min-w-0 flex-1 truncate">
                {(account && accountName(account)) || socialPlatformName(platform)}
              </span>
              {url ? (
                <Button asChild size="xs" variant="link">
                  <a href={url} target="_blank" rel="noopener noreferrer">
                    View post
                  </a>
                </Button>
              ) : (
                <span className="text-label text-muted">
                  {post.status === 'draft' ? '' : (POST_STATUS_LABELS[status ?? ''] ?? status)}
                </span>
              )}
            </span>
            <Failure error={error} />
            {status === 'unknown' && post.status !== 'pending' && (
              <WhatWasFound postId={post.id} accountId={account_id} />
            )}
          </li>
        );
      })}
    </ul>
  );
}
