/** One platform: its accounts, the boards of Pinterest, and what Orvanta does there. */

import { Check } from 'lucide-react';
import { useState } from 'react';
import { socialAccountRoutes } from '#common/api/social.ts';
import type { SocialPost } from '#common/social.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { formatDate } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { HeaderActionsSlot } from '#renderer/ui/layout/page-header.tsx';
import { DashboardPanel, DashboardPanelBody } from '#renderer/ui/layout/panel.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge } from '#renderer/ui/states.tsx';
import { ConnectionPanel } from './account-connection/connection-panel.tsx';
import { PinterestBoardsPanel } from './account-connection/pinterest-boards.tsx';
import { accountNeedsReconnect, useSocialAccounts } from './api/accounts.ts';
import type { SocialPlatform } from './api/platforms.tsx';
import { useSocialPosts } from './api/posts.ts';
import { SOCIAL_MEDIA_HREF } from './navigation/paths.ts';
import { useSocialTrail } from './navigation/trail.ts';
import { getSocialPostDisplayDate } from './post-calendar/post-look.ts';
import { PostDetailDialog } from './post-detail.tsx';

/** Of all platforms together. */
const READ = 100;

/** An account that is connected anew doesn't send what failed before. */
function UnsentPosts({ platform }: { platform: string }) {
  const [opened, setOpened] = useState<SocialPost | null>(null);
  const { data } = useSocialPosts({ status: 'failed,partial_failure', limit: READ });
  const posts = (data?.data ?? []).filter(({ social_media_platform_posts: destinations }) =>
    destinations.some((one) => one.platform === platform && one.status === 'failed'),
  );
  if (posts.length === 0) return null;
  return (
    <DashboardPanel title="Posts that didn't go out">
      <ul className="divide-y divide-border">
        {posts.map((post) => (
          <li key={post.id}>
            <button
              type="button"
              onClick={() => setOpened(post)}
              className="flex w-full items-center gap-3 px-4 py-2 text-left -outline-offset-2 hover:bg-muted"
            >
              <span className="min-w-0 flex-1 truncate">{post.content}</span>
              <span className="text-label text-muted tabular-nums">
                {formatDate(getSocialPostDisplayDate(post))}
              </span>
            </button>
          </li>
        ))}
      </ul>
      {opened && <PostDetailDialog post={opened} onClose={() => setOpened(null)} />}
    </DashboardPanel>
  );
}

type SocialPlatformDetailProps = {
  platform: SocialPlatform;
  backHref?: string;
  backLabel?: string;
  onCreatePin?: (accountId: string) => void;
};

export function SocialPlatformDetail({
  platform,
  backHref = `${SOCIAL_MEDIA_HREF}?tab=accounts`,
  backLabel = 'Social Media',
  onCreatePin,
}: SocialPlatformDetailProps) {
  const accounts = useSocialAccounts();
  const platforms = useApiQuery(socialAccountRoutes.listPlatforms, {});
  useSocialTrail(platform.name, backHref, backLabel);
  const own = (accounts.data ?? []).filter((account) => account.platform === platform.id);
  const [first] = own;
  const needsReconnect = own.some(accountNeedsReconnect);
  const meta = platforms.data?.platforms.find((one) => one.platform === platform.id);
  return (
    <DashboardPageContent maxWidth="3xl">
      <HeaderActionsSlot updateKey={`${first !== undefined} ${needsReconnect}`}>
        {first && (
          <Badge variant={needsReconnect ? 'warning' : 'success'}>
            {needsReconnect ? (
              'Reconnect needed'
            ) : (
              <>
                <Check aria-hidden />
                Connected
              </>
            )}
          </Badge>
        )}
      </HeaderActionsSlot>
      <DashboardPanel title={accounts.data && !first ? 'Get connected' : 'Connection'}>
        <DashboardPanelBody>
          <QueryView query={accounts} failure="Couldn't load your accounts" dense>
            {() => (
              <ConnectionPanel
                platform={platform}
                accounts={own}
                comingSoon={meta?.comingSoon ?? false}
                configured={meta?.configured ?? true}
                isLoading={platforms.isLoading}
                onChange={accounts.refetch}
              />
            )}
          </QueryView>
        </DashboardPanelBody>
      </DashboardPanel>
      <UnsentPosts platform={platform.id} />
      {platform.id === 'pinterest' && first && (
        <DashboardPanel title="Boards">
          <DashboardPanelBody>
            <PinterestBoardsPanel account={first} onCreatePin={onCreatePin} />
          </DashboardPanelBody>
        </DashboardPanel>
      )}
      <DashboardPanel title="What it does">
        <ul className="grid gap-2 p-4">
          {platform.features.map((feature) => (
            <li key={feature} className="flex items-center gap-2">
              <Check aria-hidden className="size-4 shrink-0 text-success" />
              {feature}
            </li>
          ))}
        </ul>
      </DashboardPanel>
    </DashboardPageContent>
  );
}
