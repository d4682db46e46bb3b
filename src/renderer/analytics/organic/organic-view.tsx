/** Every post that promotes the app, with its reach and what its smart link brought. */

import { useState } from 'react';
import type { AnalyticsRange, OrganicPost } from '#common/analytics.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import {
  formatCompact,
  formatNumber,
  formatRelativeTime,
  formatUsd,
} from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { useOrganicPosts } from '../data/views.ts';
import { channelLabel } from '../labels.ts';
import type { LinkDefaults } from '../smart-links/link-form.ts';
import { Section, TableSection } from '../view-kit.tsx';
import { PostLinkDialog } from './post-link-dialog.tsx';
import { postKey } from './post-texts.ts';
import { AccountsPanel, PostTitle, reachColumns } from './reach-panels.tsx';

type OrganicViewProps = {
  appId: string;
  range: AnalyticsRange;
  defaults: LinkDefaults;
  canManage: boolean;
};

const HEADING = {
  title: 'Organic posts',
  description:
    'Posts published from Orvanta in the last 90 days, with their reach and what the smart link in each one brought in this period.',
};

export function OrganicView({ appId, range, defaults, canManage }: OrganicViewProps) {
  const query = useOrganicPosts(appId, range);
  const [chosen, setChosen] = useState<OrganicPost | null>(null);
  return (
    <>
      <AccountsPanel query={query} />
      <QueryView
        query={query}
        loading={<Skeleton className="h-48 w-full" />}
        failure="Couldn't load organic posts"
        isEmpty={({ posts }) => posts.length === 0}
        empty={
          <Section {...HEADING}>
            <EmptyState
              tone="plain"
              title="No organic posts yet"
              description="Publish to TikTok, Instagram, X or Reddit from Social, or create a smart link with an organic channel and the post URL."
            />
          </Section>
        }
      >
        {({ posts }) => (
          <TableSection {...HEADING}>
            <DataTable
              columns={[
                { title: 'Post', cell: (post) => <Post post={post} /> },
                {
                  title: 'Views',
                  numeric: true,
                  className: 'hidden md:table-cell',
                  cell: ({ metrics }) => formatCompact(metrics?.views),
                },
                ...reachColumns<OrganicPost>(({ metrics }) => metrics),
                {
                  title: 'Smart link',
                  cell: (post) => (
                    <PostLink post={post} onCreate={canManage ? setChosen : undefined} />
                  ),
                },
                {
                  title: 'Clicks',
                  numeric: true,
                  cell: ({ link, clicks }) => (link ? formatNumber(clicks) : '—'),
                },
                {
                  title: 'Installs',
                  numeric: true,
                  cell: ({ link, installs }) => (link ? formatNumber(installs) : '—'),
                },
                {
                  title: 'Revenue',
                  numeric: true,
                  cell: ({ revenueUsd }) => (revenueUsd ? formatUsd(revenueUsd) : '—'),
                },
              ]}
              rows={posts}
              keyOf={postKey}
            />
          </TableSection>
        )}
      </QueryView>
      <PageMeta>
        A link belongs to a post when its channel is TikTok, Instagram, Facebook, YouTube, X or
        Reddit and its external id is the post URL or id. Post metrics come from the platform and
        refresh a few times a day.
      </PageMeta>
      {chosen && (
        <PostLinkDialog
          key={postKey(chosen)}
          {...{ appId, defaults }}
          post={chosen}
          onClose={() => setChosen(null)}
        />
      )}
    </>
  );
}

function Post({ post }: { post: OrganicPost }) {
  const { id, channel, publishedAt, text, url, externalId } = post;
  return (
    <>
      <span className="flex items-center gap-2 text-caption text-muted">
        <Badge size="sm" variant="outline">
          {channelLabel(channel) ?? channel}
        </Badge>
        {id || publishedAt ? formatRelativeTime(publishedAt) : 'Posted outside Orvanta'}
      </span>
      <PostTitle title={text || url || externalId || '—'} url={url} className="mt-0.5 max-w-64" />
    </>
  );
}

type PostLinkProps = { post: OrganicPost; onCreate?: (post: OrganicPost) => void };

function PostLink({ post, onCreate }: PostLinkProps) {
  const { link } = post;
  if (link) {
    return (
      <span className="flex items-center gap-1">
        <span className="max-w-32 truncate" title={link.name}>
          {link.name}
        </span>
        <CopyButton text={link.url} label="link" />
      </span>
    );
  }
  if (!onCreate) return <span className="text-muted">No link</span>;
  return (
    <Button variant="outline" size="xs" onClick={() => onCreate(post)}>
      Create link
    </Button>
  );
}
