/** One link for each campaign, with what it brought. */

import { Link2, Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import type { AnalyticsRange, SmartLink, SmartLinkStats } from '#common/analytics.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { CopyButton } from '#renderer/ui/copy-button.tsx';
import { formatUsd } from '#renderer/ui/formatters.ts';
import {
  TableBody,
  TableCell,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { useDeleteSmartLink } from '../data/links.ts';
import { useAnalyticsLinks } from '../data/views.ts';
import { formatCount } from '../figures.ts';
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
  const removal = useDeleteSmartLink(appId);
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
            <TableHeader>
              <TableRow>
                <TableHead>Link</TableHead>
                <TableHead>Campaign</TableHead>
                <TableHead numeric>Clicks</TableHead>
                <TableHead numeric>iOS / Android</TableHead>
                <TableHead numeric>Installs</TableHead>
                <TableHead numeric>Revenue</TableHead>
                {canManage && <TableHead aria-label="Actions" />}
              </TableRow>
            </TableHeader>
            <TableBody>
              {links.map((stats) => (
                <LinkRow
                  key={stats.link.id}
                  stats={stats}
                  address={linkOrigin && `${linkOrigin}/l/${stats.link.slug}`}
                  {...(canManage && { onEdit: setEditing, onDelete: setDeleting })}
                />
              ))}
            </TableBody>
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
        run={() => deleting && removal.mutateAsync(deleting.id)}
      />
    </>
  );
}

type LinkRowProps = {
  stats: SmartLinkStats;
  address: string | null;
  onEdit?: (link: SmartLink) => void;
  onDelete?: (link: SmartLink) => void;
};

function LinkRow({ stats, address, onEdit, onDelete }: LinkRowProps) {
  const { link, clicks, installs, revenueUsd } = stats;
  const { name, campaign, channel, externalId } = link;
  const channelText = [channel && (channelLabel(channel) ?? channel), channel && externalId]
    .filter(Boolean)
    .join(' · ');
  return (
    <TableRow>
      <TableCell>
        <p className="text-body font-medium">{name}</p>
        {address && (
          <p className="flex items-center gap-1 font-mono text-caption text-muted">
            <span className="max-w-64 truncate" title={address}>
              {address}
            </span>
            <CopyButton text={address} label="link" />
          </p>
        )}
      </TableCell>
      <TableCell>
        <p>{campaign}</p>
        {channelText && (
          <p className="max-w-48 truncate text-caption text-muted" title={channelText}>
            {channelText}
          </p>
        )}
      </TableCell>
      <TableCell numeric>{formatCount(clicks.total)}</TableCell>
      <TableCell numeric>
        {formatCount(clicks.ios)} / {formatCount(clicks.android)}
      </TableCell>
      <TableCell numeric>{formatCount(installs)}</TableCell>
      <TableCell numeric>{revenueUsd ? formatUsd(revenueUsd) : '—'}</TableCell>
      {onEdit && onDelete && (
        <TableCell numeric>
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label={`Edit ${name}`}
            title="Edit"
            onClick={() => onEdit(link)}
          >
            <Pencil aria-hidden />
          </Button>
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label={`Delete ${name}`}
            title="Delete"
            onClick={() => onDelete(link)}
          >
            <Trash2 aria-hidden />
          </Button>
        </TableCell>
      )}
    </TableRow>
  );
}
