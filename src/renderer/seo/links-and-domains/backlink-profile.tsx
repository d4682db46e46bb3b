/** Who links to a website, and how strongly. */

import type { BacklinkProfile } from '#common/seo.ts';
import { formatCompact, formatDateLong } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { DashboardTablePanel, TableBody, TableCell, TableRow } from '#renderer/ui/layout/table.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { DomainsPanel, FiguresPanel } from './figures-panel.tsx';
import { PageAddress } from './page-address.tsx';

const SPAM = 30;

type ProfileReportProps = { profile: BacklinkProfile; onOpenDomain: (domain: string) => void };

export function ProfileReport({ profile, onOpenDomain }: ProfileReportProps) {
  const { summary, referringDomains, anchors, backlinks, tlds } = profile;
  return (
    <DashboardPageContent>
      <MetricStrip>
        <KpiTile label="Authority" value={summary.rank} meta="of 1,000" />
        <KpiTile
          label="Referring domains"
          value={formatCompact(summary.referringDomains)}
          meta={`${formatCompact(summary.nofollowDomains)} nofollow`}
        />
        <KpiTile
          label="Backlinks"
          value={formatCompact(summary.backlinks)}
          meta={`${formatCompact(summary.brokenBacklinks)} broken`}
        />
        <KpiTile
          label="Spam score"
          value={summary.spamScore}
          tone={summary.spamScore >= SPAM ? 'warning' : 'default'}
          meta={summary.firstSeen ? `since ${formatDateLong(summary.firstSeen)}` : 'of 100'}
        />
      </MetricStrip>
      <DashboardTablePanel title="Strongest links">
        <DataTable
          columns={[
            {
              title: 'From',
              className: 'w-2/3 max-w-0',
              cell: (link) => <PageAddress url={link.urlFrom} />,
            },
            {
              title: 'Anchor',
              className: 'w-1/3 max-w-0 truncate',
              cell: (link) => <span title={link.anchor ?? undefined}>{link.anchor || '—'}</span>,
            },
            {
              title: 'Rel',
              className: 'text-muted',
              cell: (link) => (link.dofollow ? 'follow' : 'nofollow'),
            },
            { title: 'Authority', numeric: true, cell: (link) => link.rank },
            {
              title: 'First seen',
              className: 'whitespace-nowrap text-muted',
              cell: (link) => formatDateLong(link.firstSeen),
            },
          ]}
          rows={backlinks}
          keyOf={(link) => `${link.urlFrom} ${link.urlTo}`}
          empty="Nobody links here yet."
        />
      </DashboardTablePanel>
      <div className="grid grid-cols-2 items-start gap-4">
        <DomainsPanel
          title="Referring domains"
          heads={['Domain', 'Authority', 'Links']}
          entries={referringDomains}
          empty="None yet."
          figuresOf={({ rank, backlinks: links }) => [
            rank,
            <ShortFigure key="links" value={links} />,
          ]}
          onOpenDomain={onOpenDomain}
        />
        <div className="grid gap-4">
          <FiguresPanel
            title="Anchors"
            heads={['Text', 'Domains', 'Links']}
            entries={anchors}
            empty="None yet."
            nameOf={({ anchor }) => <span title={anchor}>{anchor || '—'}</span>}
            figuresOf={(one) => [
              <ShortFigure key="domains" value={one.referringDomains} />,
              <ShortFigure key="links" value={one.backlinks} />,
            ]}
          />
          {tlds.length > 0 && (
            <DashboardTablePanel title="Top-level domains">
              <TableBody>
                {tlds.map(({ tld, count }) => (
                  <TableRow key={tld}>
                    <TableCell>.{tld}</TableCell>
                    <TableCell numeric>
                      <ShortFigure value={count} />
                    </TableCell>
                  </TableRow>
                ))}
              </TableBody>
            </DashboardTablePanel>
          )}
        </div>
      </div>
    </DashboardPageContent>
  );
}
