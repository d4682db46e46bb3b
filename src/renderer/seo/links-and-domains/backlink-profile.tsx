/** Who links to a website, and how strongly. */

import type { BacklinkProfile } from '#bridge/seo.ts';
import { formatCompact, formatDateLong } from '#renderer/ui/formatters.ts';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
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
        <TableHeader>
          <TableRow>
            <TableHead>From</TableHead>
            <TableHead>Anchor</TableHead>
            <TableHead>Rel</TableHead>
            <TableHead numeric>Authority</TableHead>
            <TableHead>First seen</TableHead>
          </TableRow>
        </TableHeader>
        <TableBody>
          {backlinks.length === 0 && <TableEmpty colSpan={5}>Nobody links here yet.</TableEmpty>}
          {backlinks.map((link) => (
            <TableRow key={`${link.urlFrom} ${link.urlTo}`}>
              <TableCell className="w-2/3 max-w-0">
                <PageAddress url={link.urlFrom} />
              </TableCell>
              <TableCell className="w-1/3 max-w-0 truncate" title={link.anchor ?? undefined}>
                {link.anchor || '—'}
              </TableCell>
              <TableCell className="text-muted">{link.dofollow ? 'follow' : 'nofollow'}</TableCell>
              <TableCell numeric>{link.rank}</TableCell>
              <TableCell className="whitespace-nowrap text-muted">
                {formatDateLong(link.firstSeen)}
              </TableCell>
            </TableRow>
          ))}
        </TableBody>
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
