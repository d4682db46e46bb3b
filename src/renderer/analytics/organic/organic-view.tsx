/** Every post that promotes the app, with its reach and what its smart link brought. */

import { useState } from 'react';
import type { AnalyticsRange, OrganicPost } from '#common/analytics.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { formatCompact, formatUsd } from '#renderer/ui/formatters.ts';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import {
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { useOrganicPosts } from '../data/views.ts';
import { formatCount, timeAgo } from '../figures.ts';
import { channelLabel } from '../labels.ts';
import type { LinkDefaults } from '../smart-links/link-form.ts';
import { Section, TableSection } from '../view-kit.tsx';
import { PostLinkDialog } from './post-link-dialog.tsx';
import { AccountsPanel, PostTitle, ReachCells, ReachHeads } from './reach-panels.tsx';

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

const MD = 'hidden md:table-cell';

const keyOf = ({ id, link, url, externalId }: OrganicPost) => id ?? link?.id ?? url ?? externalId;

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
            <TableHeader>
              <TableRow>
                <TableHead>Post</TableHead>
                <TableHead numeric className={MD}>
                  Views
                </TableHead>
                <ReachHeads />
                <TableHead>Smart link</TableHead>
                <TableHead numeric>Clicks</TableHead>
                <TableHead numeric>Installs</TableHead>
                <TableHead numeric>Revenue</TableHead>
              </TableRow>
            </TableHeader>
            <TableBody>
              {posts.map((post) => (
                <PostRow
                  key={keyOf(post)}
                  post={post}
                  onCreateLink={canManage ? setChosen : undefined}
                />
              ))}
            </TableBody>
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
          key={keyOf(chosen)}
          {...{ appId, defaults }}
          post={chosen}
          onClose={() => setChosen(null)}
        />
      )}
    </>
  );
}

type PostRowProps = { post: OrganicPost; onCreateLink?: (post: OrganicPost) => void };

function PostRow({ post, onCreateLink }: PostRowProps) {
  const { id, channel, publishedAt, text, url, externalId, metrics, link } = post;
  const isFromElsewhere = !id && !publishedAt;
  return (
    <TableRow>
      <TableCell>
        <span className="flex items-center gap-2 text-caption text-muted">
          <Badge size="sm" variant="outline">
            {channelLabel(channel) ?? channel}
          </Badge>
          {isFromElsewhere ? 'Posted outside Orvanta' : timeAgo(publishedAt)}
        </span>
        <PostTitle title={text || url || externalId || '—'} url={url} className="mt-0.5 max-w-64" />
      </TableCell>
      <TableCell numeric className={MD}>
        {formatCompact(metrics?.views)}
      </TableCell>
      <ReachCells reach={metrics} />
      <TableCell>
        {link ? (
          <span className="flex items-center gap-1">
            <span className="max-w-32 truncate" title={link.name}>
              {link.name}
            </span>
            <CopyButton text={link.url} label="link" />
          </span>
        ) : onCreateLink ? (
          <Button variant="outline" size="xs" onClick={() => onCreateLink(post)}>
            Create link
          </Button>
        ) : (
          <span className="text-muted">No link</span>
        )}
      </TableCell>
      <TableCell numeric>{link ? formatCount(post.clicks) : '—'}</TableCell>
      <TableCell numeric>{link ? formatCount(post.installs) : '—'}</TableCell>
      <TableCell numeric>{post.revenueUsd ? formatUsd(post.revenueUsd) : '—'}</TableCell>
    </TableRow>
  );
}
