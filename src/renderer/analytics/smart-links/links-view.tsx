/** One link for each campaign, with what it brought. */

import { Link2, Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { AnalyticsRange, SmartLink } from '#common/analytics.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { formatNumber, formatUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { useDeleteSmartLink } from '../data/changes.ts';
import { useAnalyticsLinks } from '../data/views.ts';
import { channelLabel } from '../labels.ts';
import { Section, TableSection } from '../view-kit.tsx';
import { LinkDialog } from './link-dialog.tsx';
import type { LinkDefaults } from './link-form.ts';

type LinksViewProps = {
  appId: string;
  range: AnalyticsRange;
  defaults: LinkDefaults;
  canManage: boolean;
  /** Where the addresses begin. */
  linkOrigin: string | null;
};

const HEADING = {
  title: 'Smart links',
  description:
    'Clicks by platform, installs and revenue from each link in the period. Clicks keep the platform and country only.',
};

export function LinksView({ appId, range, defaults, canManage, linkOrigin }: LinksViewProps) {
  const query = useAnalyticsLinks(appId, range);
  const [isAdding, setAdding] = useState(false);
  const [editing, setEditing] = useState<SmartLink | null>(null);
  const [deleting, setDeleting] = useState<SmartLink | null>(null);
  const removal = useDeleteSmartLink();
  const add = canManage && (
    <Button size="sm" onClick={() => setAdding(true)}>
      <Plus aria-hidden />
      New link
    </Button>
  );
  return (
    <>
      <QueryView
        query={query}
        loading={<Skeleton className="h-48 w-full" />}
        failure="Couldn't load the smart links"
        isEmpty={({ links }) => links.length === 0}
        empty={
          <Section {...HEADING}>
            <EmptyState
              tone="plain"
              icon={Link2}
              title="No smart links yet"
              description="Create one link per campaign and share it anywhere: posts, ads, emails, QR codes."
              action={add}
            />
          </Section>
        }
      >
        {({ links }) => (
          <TableSection {...HEADING} actions={add}>
            <DataTable
              columns={[
                {
                  title: 'Link',
                  cell: ({ link }) => (
                    <LinkName
                      name={link.name}
                      address={linkOrigin && `${linkOrigin}/l/${link.slug}`}
                    />
                  ),
                },
                { title: 'Campaign', cell: ({ link }) => <Campaign link={link} /> },
                {
                  title: 'Clicks',
                  numeric: true,
                  cell: ({ clicks }) => formatNumber(clicks.total),
                },
                {
                  title: 'iOS / Android',
                  numeric: true,
                  cell: ({ clicks }) =>
                    `${formatNumber(clicks.ios)} / ${formatNumber(clicks.android)}`,
                },
                {
                  title: 'Installs',
                  numeric: true,
                  cell: ({ installs }) => formatNumber(installs),
                },
                {
                  title: 'Revenue',
                  numeric: true,
                  cell: ({ revenueUsd }) => (revenueUsd ? formatUsd(revenueUsd) : '—'),
                },
                canManage && {
                  title: 'Actions',
                  isTitleHidden: true,
                  numeric: true,
                  cell: ({ link }) => (
                    <>
                      <Button
                        variant="ghost"
                        size="icon-xs"
                        aria-label={`Edit ${link.name}`}
                        title="Edit"
                        onClick={() => setEditing(link)}
                      >
                        <Pencil aria-hidden />
                      </Button>
                      <Button
                        variant="ghost"
                        size="icon-xs"
                        aria-label={`Delete ${link.name}`}
                        title="Delete"
                        onClick={() => setDeleting(link)}
                      >
                        <Trash2 aria-hidden />
                      </Button>
                    </>
                  ),
                },
              ]}
              rows={links}
              keyOf={({ link }) => link.id}
            />
          </TableSection>
        )}
      </QueryView>
      <LinkDialog
        {...{ appId, defaults }}
        open={isAdding}
        onOpenChange={setAdding}
        editing={null}
      />
      {editing && (
        <LinkDialog
          key={editing.id}
          {...{ appId, defaults, editing }}
          open
          onOpenChange={() => setEditing(null)}
        />
      )}
      <ConfirmDialog
        isOpen={deleting !== null}
        onClose={() => setDeleting(null)}
        title={`Delete ${deleting?.name}?`}
        description="The link stops working and its click history is deleted. Installs it already brought keep their campaign."
        confirmLabel="Delete link"
        run={() => deleting && removal.mutateAsync({ appId, id: deleting.id })}
      />
    </>
  );
}

const LinkName = ({ name, address }: { name: string; address: string | null }) => (
  <>
    <p className="text-body font-medium">{name}</p>
    {address && (
      <p className="flex items-center gap-1 font-mono text-caption text-muted">
        <span className="max-w-64 truncate" title={address}>
          {address}
        </span>
        <CopyButton text={address} label="link" />
      </p>
    )}
  </>
);

function Campaign({ link: { campaign, channel, externalId } }: { link: SmartLink }) {
  const source = [channel && (channelLabel(channel) ?? channel), channel && externalId]
    .filter(Boolean)
    .join(' · ');
  return (
    <>
      <p>{campaign}</p>
      {source && (
        <p className="max-w-48 truncate text-caption text-muted" title={source}>
          {source}
        </p>
      )}
    </>
  );
}
