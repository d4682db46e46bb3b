/** What paid campaigns cost beside what their installs bring. */

import { type ReactNode, useState } from 'react';
import type { AnalyticsRange, ChannelRoasSection, RoasRow, RoasTotals } from '#common/analytics.ts';
import { formatNumber, formatUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, FeedbackBanner, Skeleton } from '#renderer/ui/states.tsx';
import { useAnalyticsRoas } from '../data/views.ts';
import { formatRoas } from '../figures.ts';
import { channelLabel } from '../labels.ts';
import {
  DIMMED,
  EmptyNote,
  SECTION_TABLE,
  Section,
  StatCell,
  StatStrip,
  ViewTabs,
} from '../view-kit.tsx';
import { WindowCell } from './ltv-panel.tsx';
import {
  appleNotice,
  channelNotice,
  isShownChannel,
  type RoasNotice,
  spendFormat,
  unlinkedText,
} from './roas-notices.ts';

type Money = (amount: number) => string;

const LEVELS = [
  { value: 'campaign', label: 'Campaigns' },
  { value: 'keyword', label: 'Keywords' },
] as const;

const loading = <Skeleton className="mx-4 mb-4 h-32" />;

type PanelProps = { appId: string; range: AnalyticsRange };

export function RoasPanel({ appId, range }: PanelProps) {
  const [level, setLevel] = useState<'campaign' | 'keyword'>('campaign');
  const query = useAnalyticsRoas(appId, range, level);
  return (
    <Section
      title="Apple Search Ads ROAS"
      description="Spend from your Apple Search Ads account next to the revenue the SDK attributed to each campaign or keyword."
      actions={
        <ViewTabs aria-label="Level" value={level} onValueChange={setLevel} options={LEVELS} />
      }
      className="h-auto!"
      bodyClassName={query.isPlaceholderData ? DIMMED : undefined}
    >
      <QueryView query={query} dense loading={loading} className="mx-4 mb-4">
        {(report) => {
          const { currency, totals, rows } = report;
          const money = spendFormat(currency && currency !== 'MIXED' ? currency : 'USD');
          return (
            <RoasBody notice={appleNotice(report)}>
              {totals && <Totals {...{ totals, money }} installs="SDK installs" reporter="Apple" />}
              {rows.length === 0 ? (
                <EmptyNote title="No Apple Search Ads activity in this period." />
              ) : (
                <RoasTable
                  {...{ rows, money }}
                  head={report.level === 'campaign' ? 'Campaign' : 'Keyword'}
                  reporter="Apple"
                  hasWindow
                />
              )}
            </RoasBody>
          );
        }}
      </QueryView>
    </Section>
  );
}

/** TikTok's and Meta's campaigns, told by the smart links that carry their ids. */
export function ChannelRoasPanels({ appId, range }: PanelProps) {
  const query = useAnalyticsRoas(appId, range, 'campaign');
  return (
    <QueryView
      query={query}
      loading={<Skeleton className="h-32 w-full" />}
      failure="Couldn't load TikTok Ads and Meta Ads"
    >
      {({ channels }) =>
        channels
          .filter(isShownChannel)
          .map((section) => <ChannelRoasPanel key={section.channel} section={section} />)
      }
    </QueryView>
  );
}

function ChannelRoasPanel({ section }: { section: ChannelRoasSection }) {
  const { channel, accountName, currency, totals, rows } = section;
  const label = channelLabel(channel) ?? channel;
  const money = spendFormat(currency);
  const unlinked = unlinkedText(section, label);
  return (
    <Section
      title={`${label} ROAS`}
      description={`Spend per campaign from ${label}${accountName ? ` (${accountName})` : ''}, next to installs and revenue from smart links whose channel is ${label} and whose external id is the campaign id.`}
      className="h-auto!"
    >
      <RoasBody notice={channelNotice(section, label)}>
        {totals && <Totals {...{ totals, money }} installs="Link installs" reporter={label} />}
        {unlinked && <p className="px-4 pb-3 text-label text-muted">{unlinked}</p>}
        {rows.length === 0 ? (
          <EmptyState
            dense
            tone="plain"
            title={`No ${label} campaigns linked yet`}
            description={`Create a smart link with channel ${label} and the campaign id as external id, and use it as the ad's destination.`}
          />
        ) : (
          <RoasTable {...{ rows, money }} head="Campaign" reporter={label} />
        )}
      </RoasBody>
    </Section>
  );
}

function RoasBody({ notice, children }: { notice: RoasNotice; children: ReactNode }) {
  return (
    <>
      {notice && (
        <div className="px-4 pb-3">
          {notice.isWarning ? (
            <FeedbackBanner tone="warning">{notice.text}</FeedbackBanner>
          ) : (
            <p className="text-label text-muted">{notice.text}</p>
          )}
        </div>
      )}
      {children}
    </>
  );
}

type TotalsProps = { totals: RoasTotals; money: Money; installs: string; reporter: string };

const Totals = ({ totals, money, installs, reporter }: TotalsProps) => (
  <div className="pb-3">
    <StatStrip isInside>
      <StatCell label="Spend" value={money(totals.spend)} />
      <StatCell label="Revenue" value={formatUsd(totals.revenueUsd)} />
      <StatCell label="ROAS" value={formatRoas(totals.roas)} />
      <StatCell
        label={installs}
        value={formatNumber(totals.sdkInstalls)}
        sub={`${formatNumber(totals.adInstalls)} reported by ${reporter}`}
      />
    </StatStrip>
  </div>
);

type RoasTableProps = {
  rows: readonly RoasRow[];
  money: Money;
  head: string;
  reporter: string;
  /** What an install brings in its first week. */
  hasWindow?: boolean;
};

function RoasTable({ rows, money, head, reporter, hasWindow = false }: RoasTableProps) {
  return (
    <Table className={SECTION_TABLE}>
      <DataTable
        columns={[
          {
            title: head,
            cell: (row) => (
              <span
                className="block max-w-64 truncate"
                title={hasWindow ? row.name : `${row.name} (${row.id})`}
              >
                {row.name}
              </span>
            ),
          },
          {
            title: 'Spend',
            numeric: true,
            cell: (row) => (row.spend ? money(row.spend) : '—'),
          },
          {
            title: 'Installs',
            numeric: true,
            cell: (row) => (
              <span title={`${formatNumber(row.adInstalls)} reported by ${reporter}`}>
                {formatNumber(row.sdkInstalls)}
              </span>
            ),
          },
          {
            title: 'CPI',
            numeric: true,
            cell: (row) => (row.cpi === null ? '—' : money(row.cpi)),
          },
          hasWindow && {
            title: 'D7 / install',
            numeric: true,
            cell: (row) => <WindowCell windows={row.windows} days={7} />,
          },
          {
            title: 'Revenue',
            numeric: true,
            cell: (row) => formatUsd(row.revenueUsd),
          },
          {
            title: 'ROAS',
            numeric: true,
            cell: (row) => formatRoas(row.roas),
          },
        ]}
        rows={rows}
        keyOf={({ id }) => id}
      />
    </Table>
  );
}
