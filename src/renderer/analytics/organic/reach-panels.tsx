/** How far the company's accounts and posts reach. */

import type { UseQueryResult } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import type { OrganicAccount, OrganicPost, OrganicReport } from '#common/analytics.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { formatCompact, formatDay, formatNumber } from '#renderer/ui/formatters.ts';
import { type Column, DataTable } from '#renderer/ui/layout/data-table.tsx';
import { channelLabel } from '../labels.ts';
import { useTableState } from '../table-state.tsx';
import { TableSection } from '../view-kit.tsx';
import { ChannelIcon } from './channel-icon.tsx';
import { postsSince } from './figures.ts';
import { postKey, postTitle } from './post-texts.ts';

type OrganicQuery = UseQueryResult<OrganicReport>;

const SHOWN = 6;
/** Two of these tables may stand side by side. */
const SM = 'hidden @sm:table-cell';
const MD = 'hidden @2xl:table-cell';

type Reach = { likes: number; comments: number; shares: number };

/** What people did with it: null until the platform has told. */
export const reachColumns = <Row,>(reachOf: (row: Row) => Reach | null): readonly Column<Row>[] => [
  {
    title: 'Likes',
    numeric: true,
    className: SM,
    cell: (row) => formatCompact(reachOf(row)?.likes),
  },
  {
    title: 'Comments',
    numeric: true,
    className: MD,
    cell: (row) => formatCompact(reachOf(row)?.comments),
  },
  {
    title: 'Shares',
    numeric: true,
    className: MD,
    cell: (row) => formatCompact(reachOf(row)?.shares),
  },
];

export function AccountsPanel({ query }: { query: OrganicQuery }) {
  const accounts = query.data?.accounts;
  const state = useTableState(
    query,
    !accounts?.length &&
      (accounts ? 'No posts in this period.' : "Account totals aren't available yet."),
  );
  return (
    <TableSection
      title="Accounts"
      description="Your social accounts' posts published in this period."
    >
      <DataTable
        columns={[
          { title: 'Account', cell: (account) => <AccountName account={account} /> },
          { title: 'Views', numeric: true, cell: ({ views }) => formatCompact(views) },
          { title: 'Posts', numeric: true, cell: ({ posts }) => formatNumber(posts) },
          ...reachColumns<OrganicAccount>((account) => account),
        ]}
        rows={accounts?.slice(0, SHOWN) ?? []}
        keyOf={({ accountId }) => accountId}
        empty={state}
      />
    </TableSection>
  );
}

/** The platforms let the addresses of their pictures run out; what stands in the place of one is `children`. */
function PlatformPicture({ src, children }: { src: string | null; children: ReactNode }) {
  const [failed, setFailed] = useState<string | null>(null);
  if (!src || src === failed) return children;
  return (
    <img
      src={src}
      alt=""
      loading="lazy"
      className="size-full object-cover"
      onError={() => setFailed(src)}
    />
  );
}

const initialsOf = (name: string) =>
  name
    .replace(/^@/, '')
    .split(/[\s._-]+/)
    .slice(0, 2)
    .map((word) => word.charAt(0).toUpperCase())
    .join('');

function AccountName({ account }: { account: OrganicAccount }) {
  const { handle, name, avatarUrl, platform, followers } = account;
  const shown = handle || name || 'Account';
  return (
    <span className="flex min-w-0 items-center gap-2.5">
      <span className="grid size-7 shrink-0 place-items-center overflow-hidden rounded-full bg-muted text-caption">
        <PlatformPicture src={avatarUrl}>
          <span aria-hidden>{initialsOf(shown)}</span>
        </PlatformPicture>
      </span>
      <span className="min-w-0">
        <span className="block max-w-40 truncate font-medium" title={shown}>
          {shown}
        </span>
        <span className="flex items-center gap-1 text-caption whitespace-nowrap text-muted">
          <ChannelIcon platform={platform} />
          {channelLabel(platform) ?? platform}
          {followers !== null && ` · ${formatCompact(followers)} followers`}
        </span>
      </span>
    </span>
  );
}

type ContentPanelProps = { query: OrganicQuery; sinceMs: number; onSeeAll: () => void };

export function ContentPanel({ query, sinceMs, onSeeAll }: ContentPanelProps) {
  const posts = query.data ? postsSince(query.data, sinceMs) : [];
  const state = useTableState(query, posts.length === 0 && 'No posts in this period.');
  return (
    <TableSection
      title="Content"
      description="Tracked posts published in this period, most viewed first."
      actions={
        <Button variant="ghost" size="xs" onClick={() => onSeeAll()}>
          See all
        </Button>
      }
    >
      <DataTable
        columns={[
          { title: 'Post', cell: (post) => <PostName post={post} /> },
          {
            title: 'Views',
            numeric: true,
            cell: ({ metrics }) => formatCompact(metrics?.views ?? 0),
          },
          ...reachColumns<OrganicPost>(({ metrics }) => metrics),
        ]}
        rows={posts.slice(0, SHOWN)}
        keyOf={postKey}
        empty={state}
      />
    </TableSection>
  );
}

function PostName({ post }: { post: OrganicPost }) {
  const { url, thumbnailUrl, handle, publishedAt } = post;
  const title = postTitle(post);
  const platform = post.platform ?? post.channel;
  const details = [handle, publishedAt && formatDay(publishedAt)].filter(Boolean).join(' · ');
  return (
    <span className="flex min-w-0 items-center gap-2.5">
      <span className="grid size-8 shrink-0 place-items-center overflow-hidden rounded-control bg-muted">
        <PlatformPicture src={thumbnailUrl}>
          <ChannelIcon platform={platform} />
        </PlatformPicture>
      </span>
      <span className="min-w-0">
        <PostTitle title={title} url={url} className="max-w-44 font-medium @2xl:max-w-80" />
        <span className="flex items-center gap-1 text-caption text-muted">
          <ChannelIcon platform={platform} />
          {details}
        </span>
      </span>
    </span>
  );
}

/** Links leave for the system's browser. */
export function PostTitle({
  title,
  url,
  className,
}: {
  title: string;
  url: string | null;
  className: string;
}) {
  const look = { title, className: `block truncate ${className}` };
  return url ? (
    <a href={url} {...look}>
      {title}
    </a>
  ) : (
    <span {...look}>{title}</span>
  );
}
