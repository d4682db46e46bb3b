/** Writes one post, for one account or several, to be sent at once or at a chosen time. */

import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import type { SocialAccount, SocialPost } from '#common/social.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { useSession } from '#renderer/data/session.ts';
import { useUserApps } from '#renderer/data/user-apps.ts';
import { Button, Input, SegmentedControl, Textarea } from '#renderer/ui/controls.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { Failure } from '#renderer/ui/failure.tsx';
import { Field } from '#renderer/ui/field.tsx';
import { PageBar, Pane } from '#renderer/ui/layout/bar.tsx';
import { SectionTitle } from '#renderer/ui/layout/panel.tsx';
import { LoadFailure, QueryView } from '#renderer/ui/query-view.tsx';
import { FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import {
  PinterestBoardPicker,
  useDefaultBoardId,
} from '../account-connection/pinterest-boards.tsx';
import { accountNeedsReconnect, useSocialAccounts } from '../api/accounts.ts';
import {
  useCreateSocialPost,
  usePublishSocialPostNow,
  useSocialPost,
  useUpdateSocialPost,
} from '../api/posts.ts';
import { SocialMediaLink, useSocialMediaNav } from '../navigation/context.tsx';
import { setComposeHandoff, takeComposeHandoff } from '../navigation/handoff.ts';
import { SOCIAL_MEDIA_HREF } from '../navigation/paths.ts';
import { useSocialTrail } from '../navigation/trail.ts';
import { drawOpenSlides } from '../slideshow/publishing.ts';
import { isSlideshow } from '../slideshow/slides.ts';
import { AttachedMedia } from './attached-media.tsx';
import { AttachedSlides } from './attached-slides.tsx';
import { AccountChoices, AppChoices } from './choices.tsx';
import {
  type ComposeForm,
  EMPTY_FORM,
  formFromPost,
  needsOf,
  payloadOf,
  refusalOf,
  type Submit,
  scheduleDefaultForDay,
} from './form.ts';
import { mediaSupportWarnings, TWITTER_LIMIT, tweetLength } from './media-rules.ts';

export function ComposePostPage() {
  const { nav } = useSocialMediaNav();
  const postId = nav.search?.postId;
  const post = useSocialPost(postId);
  const accounts = useSocialAccounts();
  useSocialTrail(postId ? 'Edit post' : 'New post');
  return (
    <QueryView
      query={accounts}
      loading={<LoadingState size="page" />}
      failure="Couldn't load your accounts"
      className="m-6"
    >
      {(connected) =>
        postId ? (
          <QueryView query={post} failure="Couldn't load this post" className="m-6">
            {(loaded) => (
              <ComposeFormPage
                key={loaded.id}
                post={loaded}
                accounts={connected}
                first={() => formFromPost(loaded)}
              />
            )}
          </QueryView>
        ) : (
          <ComposeFormPage accounts={connected} first={() => firstForm(nav.search, connected)} />
        )
      }
    </QueryView>
  );
}

/** What the address and another area bring along. */
function firstForm(
  { account, platform, at, day }: Record<string, string> = {},
  accounts: readonly SocialAccount[],
): ComposeForm {
  const handoff = takeComposeHandoff();
  const ofPlatform = accounts.find(
    (one) => one.platform === platform && !accountNeedsReconnect(one),
  );
  const accountId = account ?? ofPlatform?.id;
  const scheduledFor = at ?? (day ? scheduleDefaultForDay(day) : '');
  return {
    ...EMPTY_FORM,
    content: handoff?.caption ?? '',
    mediaAssets: handoff?.media ?? [],
    selectedAccountIds: accountId ? [accountId] : [],
    timing: scheduledFor || handoff?.isPlanned ? 'schedule' : 'now',
    scheduledFor,
  };
}

type ComposeFormPageProps = {
  /** The one that is being edited. */
  post?: SocialPost;
  accounts: readonly SocialAccount[];
  first: () => ComposeForm;
};

function ComposeFormPage({ post, accounts, first }: ComposeFormPageProps) {
  const { userId } = useSession();
  const apps = useUserApps(userId);
  const [form, setForm] = useState(first);
  const change = (changes: Partial<ComposeForm>) => setForm((now) => ({ ...now, ...changes }));

  const selected = accounts.filter(({ id }) => form.selectedAccountIds.includes(id));
  // An account that was disconnected since can be neither seen nor unselected.
  const selectedAccountIds = form.selectedAccountIds.filter((id) =>
    selected.some((account) => account.id === id),
  );
  const platforms = selected.map(({ platform }) => platform);
  const needs = needsOf(platforms);
  const pinterestId = selected.find(({ platform }) => platform === 'pinterest')?.id;
  const defaultBoardId = useDefaultBoardId(pinterestId, needs.pinterestBoard);

  const submit = useSubmit(post);
  const save = (intent: Submit['intent']) =>
    submit.mutate({
      form: { ...form, selectedAccountIds },
      platforms,
      intent,
      defaultBoardId,
      linkedApp: apps.data?.find(({ id }) => id === form.linkedAppId),
    });
  /** Nobody writes a first post twice because it had no account to go to. */
  const keepForNextPage = () => {
    const isPlanned = form.timing === 'schedule';
    const media = [...form.mediaAssets];
    if (!post) setComposeHandoff({ media, caption: form.content, isPlanned });
  };
  const toggleAccount = (id: string) => {
    const isOnPinterest = accounts.find((one) => one.id === id)?.platform === 'pinterest';
    change({
      selectedAccountIds: toggled(form.selectedAccountIds, id),
      // Each account has boards of its own.
      ...(isOnPinterest && { pinterestBoard: '' }),
    });
  };
  return (
    <div className="ui-fill">
      <ComposeBar
        form={form}
        onChange={change}
        running={submit.isPending ? submit.variables.intent : null}
        onSave={save}
      />
      <div className="flex min-h-0 flex-1">
        <div className="flex min-w-0 flex-1 flex-col gap-4 overflow-y-auto p-6">
          <Failure error={submit.error} otherwise="Failed to save post" />
          <Field label="Post" action={needs.isOnX && <Length text={form.content} />}>
            {(described) => (
              <Textarea
                {...described}
                rows={8}
                placeholder="What's new?"
                value={form.content}
                onChange={({ target }) => change({ content: target.value })}
              />
            )}
          </Field>
          <section className="grid gap-2">
            <SectionTitle>{post && isSlideshow(post) ? 'Slides' : 'Media'}</SectionTitle>
            {post && isSlideshow(post) ? (
              <AttachedSlides post={post} />
            ) : (
              <AttachedMedia
                assets={form.mediaAssets}
                onChange={(edit) =>
                  setForm((now) => ({ ...now, mediaAssets: edit(now.mediaAssets) }))
                }
              />
            )}
            {mediaSupportWarnings(platforms, form.mediaAssets).map(({ platform, message }) => (
              <FeedbackBanner key={platform} tone="warning">
                {message}
              </FeedbackBanner>
            ))}
          </section>
          {needs.subreddit && (
            <section className="grid gap-4 sm:grid-cols-2">
              <Field label="Subreddit">
                {(described) => (
                  <Input
                    {...described}
                    placeholder="r/apps"
                    value={form.subreddit}
                    onChange={({ target }) => change({ subreddit: target.value })}
                  />
                )}
              </Field>
              <Field label="Title on Reddit">
                {(described) => (
                  <Input
                    {...described}
                    value={form.redditTitle}
                    onChange={({ target }) => change({ redditTitle: target.value })}
                  />
                )}
              </Field>
            </section>
          )}
          {needs.pinterestBoard && (
            <section className="grid items-start gap-4 sm:grid-cols-2">
              <div className="grid gap-2">
                <SectionTitle>Pinterest board</SectionTitle>
                <PinterestBoardPicker
                  accountId={pinterestId}
                  value={form.pinterestBoard}
                  onChange={(pinterestBoard) => change({ pinterestBoard })}
                  defaultBoardId={defaultBoardId}
                />
              </div>
              <Field label="Link of the pin">
                {(described) => (
                  <Input
                    {...described}
                    type="url"
                    placeholder="https://"
                    value={form.pinterestLink}
                    onChange={({ target }) => change({ pinterestLink: target.value })}
                  />
                )}
              </Field>
            </section>
          )}
        </div>
        <Pane side="right" title="Accounts">
          {accounts.length === 0 ? (
            <div className="grid justify-items-start gap-3 px-4 py-3">
              <p className="text-muted">Connect an account to publish to.</p>
              <Button asChild size="sm" variant="outline">
                <SocialMediaLink
                  href={`${SOCIAL_MEDIA_HREF}?tab=accounts`}
                  onClick={keepForNextPage}
                >
                  Connect an account
                </SocialMediaLink>
              </Button>
            </div>
          ) : (
            <AccountChoices
              accounts={accounts}
              selectedIds={form.selectedAccountIds}
              onToggle={toggleAccount}
            />
          )}
          <LoadFailure query={apps} what="your apps" className="border-t border-border px-4 py-3" />
          {apps.data && apps.data.length > 0 && (
            <>
              <SectionTitle className="border-t border-border px-4 pt-4 pb-2">
                Promotes
              </SectionTitle>
              <AppChoices
                apps={apps.data}
                linkedAppId={form.linkedAppId}
                onChange={(linkedAppId) => change({ linkedAppId })}
              />
            </>
          )}
        </Pane>
      </div>
    </div>
  );
}

type ComposeBarProps = {
  form: ComposeForm;
  onChange: (changes: Partial<ComposeForm>) => void;
  /** What the post is being saved for. */
  running: Submit['intent'] | null;
  onSave: (intent: Submit['intent']) => void;
};

function ComposeBar({ form, onChange, running, onSave }: ComposeBarProps) {
  const isPlanned = form.timing === 'schedule';
  return (
    <PageBar
      actions={
        <>
          <Button
            size="sm"
            variant="ghost"
            disabled={running !== null}
            isBusy={running === 'draft'}
            onClick={() => onSave('draft')}
          >
            Save draft
          </Button>
          <Button
            size="sm"
            disabled={running !== null}
            isBusy={running === 'publish'}
            onClick={() => onSave('publish')}
          >
            {isPlanned ? 'Schedule' : 'Publish now'}
          </Button>
        </>
      }
    >
      <SegmentedControl
        aria-label="When"
        value={form.timing}
        onValueChange={(timing) => onChange({ timing })}
        options={[
          { value: 'now', label: 'Now' },
          { value: 'schedule', label: 'At a time' },
        ]}
      />
      {isPlanned && (
        <>
          <Input
            type="datetime-local"
            aria-label="Date and time"
            className="h-7 w-52"
            value={form.scheduledFor}
            onChange={({ target }) => onChange({ scheduledFor: target.value })}
          />
          {hostedService().isLocal && (
            <span className="text-label text-muted">Orvanta must be running then.</span>
          )}
        </>
      )}
    </PageBar>
  );
}

const toggled = (ids: readonly string[], id: string) =>
  ids.includes(id) ? ids.filter((one) => one !== id) : [...ids, id];

function Length({ text }: { text: string }) {
  const length = tweetLength(text.trim());
  return (
    <span
      className={cx(
        'text-label tabular-nums',
        length > TWITTER_LIMIT ? 'text-destructive' : 'text-muted',
      )}
    >
      {length} / {TWITTER_LIMIT} on X
    </span>
  );
}

/** Saves, sends where it is to be sent, and leads back to the posts. */
function useSubmit(post: SocialPost | undefined) {
  const { navigateHref } = useSocialMediaNav();
  const create = useCreateSocialPost();
  const update = useUpdateSocialPost();
  const publish = usePublishSocialPostNow();
  // Another try is for the same post.
  const [newId] = useState(() => crypto.randomUUID());
  return useMutation({
    mutationFn: async ({
      linkedApp,
      ...submit
    }: Submit & { linkedApp: Parameters<typeof payloadOf>[1] }) => {
      const refusal = refusalOf(submit);
      if (refusal) throw new Error(refusal);
      const isPublish = submit.intent === 'publish';
      const isPlanned = isPublish && submit.form.timing === 'schedule';
      if (!post) {
        const intent = isPlanned ? 'schedule' : submit.intent;
        return create.mutateAsync({ ...payloadOf(submit, linkedApp), id: newId, intent });
      }
      // Before anything else: what fails leaves a planned post as it was.
      if (isPublish) await drawOpenSlides(post);
      const saved = await update.mutateAsync({
        id: post.id,
        intent: isPlanned ? 'schedule' : 'draft',
        ...payloadOf(submit, linkedApp, post),
      });
      return isPublish && !isPlanned ? publish.mutateAsync({ id: post.id }) : saved;
    },
    onSuccess: () => navigateHref(`${SOCIAL_MEDIA_HREF}?tab=posts`),
  });
}
