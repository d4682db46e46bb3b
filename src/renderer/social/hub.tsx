/** The first page of the social area, with its tabs. */

import { Plus } from 'lucide-react';
import { useCallback, useState } from 'react';
import type { SocialPost } from '#common/social.ts';
import { hostedService } from '#renderer/data/bridge.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { PageBar } from '#renderer/ui/layout/bar.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { SearchInput } from '#renderer/ui/search-input.tsx';
import { EmptyState, ErrorState } from '#renderer/ui/states.tsx';
import { AccountsTab, ConnectedAccountsStrip } from './accounts-tab.tsx';
import { useSocialAccounts } from './api/accounts.ts';
import { useSocialAgenda, useSocialPosts, useSocialPostsCalendar } from './api/posts.ts';
import { SocialAutomationsTab } from './automations/automations-tab.tsx';
import { SocialMediaLibraryTab } from './media-library-tab.tsx';
import { useSocialMediaNav } from './navigation/context.tsx';
import { SOCIAL_MEDIA_HREF, socialComposeHref } from './navigation/paths.ts';
import { firstAnchor, SocialPostCalendar } from './post-calendar/calendar.tsx';
import { PostDetailDialog } from './post-detail.tsx';
import { SocialPostsList } from './posts-list.tsx';

const TABS = [
  { id: 'posts', label: 'Posts' },
  { id: 'calendar', label: 'Calendar' },
  { id: 'library', label: 'Library' },
  { id: 'automations', label: 'Automations' },
  { id: 'accounts', label: 'Accounts' },
];

/** Automations run in the hosted service alone. */
const offeredTabs = () =>
  hostedService().isLocal ? TABS.filter(({ id }) => id !== 'automations') : TABS;

const PAGE_SIZE = 12;
/** What isn't there yet is said in the middle. */
const PANEL = 'min-h-0 flex-1 flex-col overflow-y-auto p-6 has-[>.ui-state-plain]:flex';
const FULL_PANEL = 'flex min-h-0 flex-1 flex-col';

export function SocialMediaClient() {
  const { nav, navigateHref } = useSocialMediaNav();
  const accounts = useSocialAccounts();
  const [opened, setOpened] = useState<SocialPost | null>(null);
  const tabs = offeredTabs();
  const tab = tabs.find(({ id }) => id === nav.search?.tab)?.id ?? 'posts';
  const showTab = (id: string) => navigateHref(`${SOCIAL_MEDIA_HREF}?tab=${id}`);
  const compose = () => navigateHref(socialComposeHref());
  usePageHeaderExtension({
    extraActions: (
      <>
        <ConnectedAccountsStrip
          accounts={accounts.data ?? []}
          onOpen={navigateHref}
          onManage={() => showTab('accounts')}
        />
        {tab === 'posts' && (
          <Button size="sm" onClick={compose}>
            <Plus aria-hidden />
            New post
          </Button>
        )}
      </>
    ),
  });
  return (
    <Tabs value={tab} onValueChange={showTab} className="ui-fill gap-0">
      <TabsList variant="line" aria-label="Social media">
        {tabs.map(({ id, label }) => (
          <TabsTrigger key={id} value={id}>
            {label}
          </TabsTrigger>
        ))}
      </TabsList>
      <TabsContent value="posts" className={FULL_PANEL}>
        <PostsTab onCompose={compose} onSelectPost={setOpened} />
      </TabsContent>
      <TabsContent value="calendar" className={FULL_PANEL}>
        <CalendarTab onSelectPost={setOpened} />
      </TabsContent>
      <TabsContent value="library" className={FULL_PANEL}>
        <SocialMediaLibraryTab />
      </TabsContent>
      <TabsContent value="automations" className={PANEL}>
        <SocialAutomationsTab onSelectPost={setOpened} />
      </TabsContent>
      <TabsContent value="accounts" className={PANEL}>
        <AccountsTab />
      </TabsContent>
      {opened && <PostDetailDialog post={opened} onClose={() => setOpened(null)} />}
    </Tabs>
  );
}

type PostsProps = { onSelectPost: (post: SocialPost) => void };

const STATUSES = [
  { value: '', label: 'All' },
  { value: 'pending,publishing', label: 'Scheduled' },
  { value: 'published', label: 'Published' },
  { value: 'draft', label: 'Drafts' },
  { value: 'failed,partial_failure,unknown', label: 'Failed' },
];

function PostsTab({ onCompose, onSelectPost }: PostsProps & { onCompose: () => void }) {
  const { navigateHref } = useSocialMediaNav();
  const [filter, setFilter] = useState({ page: 1, status: '', search: '' });
  const { page, status, search } = filter;
  const posts = useSocialPosts({
    page,
    limit: PAGE_SIZE,
    status: status || undefined,
    search: search || undefined,
  });
  // Posts leave a list by being sent, too, and its last page with them.
  const last = Math.max(1, Math.ceil((posts.data?.meta.total ?? Infinity) / PAGE_SIZE));
  if (!posts.isPlaceholderData && page > last) setFilter({ ...filter, page: last });
  const isFiltered = Boolean(status || search);
  const isLong = isFiltered || (posts.data?.meta.total ?? 0) > PAGE_SIZE;
  const searchPosts = useCallback(
    (text: string) =>
      setFilter((now) => (now.search === text ? now : { ...now, search: text, page: 1 })),
    [],
  );
  return (
    <>
      {isLong && (
        <PageBar
          actions={
            <SearchInput
              aria-label="Search posts"
              placeholder="Search…"
              onSearch={searchPosts}
              className="h-7 w-44"
            />
          }
        >
          <SegmentedControl
            aria-label="Status"
            options={STATUSES}
            value={status}
            onValueChange={(next) => setFilter({ ...filter, status: next, page: 1 })}
          />
        </PageBar>
      )}
      <div className={PANEL}>
        <QueryView
          query={posts}
          failure="Couldn't load your posts"
          isEmpty={({ meta }) => isFiltered && meta.total === 0}
          empty={<EmptyState tone="plain" title="No posts match" className="m-auto" />}
        >
          {({ data, meta }) => (
            <SocialPostsList
              posts={data}
              page={page}
              total={meta.total}
              pageSize={PAGE_SIZE}
              onPageChange={(next) => setFilter({ ...filter, page: next })}
              onSelectPost={onSelectPost}
              onEditPost={({ id }) => navigateHref(socialComposeHref({ postId: id }))}
              onCompose={onCompose}
            />
          )}
        </QueryView>
      </div>
    </>
  );
}

function CalendarTab({ onSelectPost }: PostsProps) {
  const { navigateHref } = useSocialMediaNav();
  const [anchor, setAnchor] = useState(firstAnchor);
  const posts = useSocialPostsCalendar(anchor);
  const agenda = useSocialAgenda();
  if (posts.isError && !posts.data) {
    return (
      <ErrorState
        title="Couldn't load your posts"
        description={null}
        error={posts.error}
        onRetry={posts.refetch}
        retrying={posts.isFetching}
        className="m-6"
      />
    );
  }
  return (
    <SocialPostCalendar
      posts={posts.data ?? NO_POSTS}
      agenda={agenda}
      isLoading={posts.isLoading}
      onSelectPost={onSelectPost}
      onComposeForDay={(day) => navigateHref(socialComposeHref({ day }))}
      onComposeAt={(at) => navigateHref(socialComposeHref({ at }))}
      onMonthChange={setAnchor}
    />
  );
}

const NO_POSTS: SocialPost[] = [];
