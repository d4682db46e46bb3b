/** Where installs and revenue come from, in as many views as the source and the store allow. */

import type { AnalyticsRange, SkanRow } from '#common/analytics.ts';
import { isServerAppKey } from '#common/api/analytics.ts';
import type { StorePlatform } from '#common/store-platform.ts';
import { formatNumber, formatUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Badge, EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { SignalsView } from './ad-signals/signals-view.tsx';
import { useAnalyticsSkan } from './data/views.ts';
import type { FilterListProps } from './filter-list.tsx';
import { OrganicView } from './organic/organic-view.tsx';
import { LtvPanel } from './revenue/ltv-panel.tsx';
import { ChannelRoasPanels, RoasPanel } from './revenue/roas-panels.tsx';
import type { LinkDefaults } from './smart-links/link-form.ts';
import { LinksView } from './smart-links/links-view.tsx';
import { Section, TableSection, ViewTabs } from './view-kit.tsx';

export type AcquisitionPart = 'links' | 'roas' | 'signals' | 'organic' | 'skan';

/** What isn't offered leads to the links. */
export function acquisitionParts(hosted: boolean, platform: StorePlatform) {
  const parts: { value: AcquisitionPart; label: string; isOffered: boolean }[] = [
    { value: 'links', label: 'Smart links', isOffered: true },
    { value: 'roas', label: hosted ? 'LTV & ROAS' : 'LTV', isOffered: true },
    { value: 'signals', label: 'Ad signals', isOffered: hosted },
    { value: 'organic', label: 'Organic', isOffered: hosted },
    { value: 'skan', label: 'SKAdNetwork', isOffered: platform === 'apple' },
  ];
  return parts.filter(({ isOffered }) => isOffered).map(({ value, label }) => ({ value, label }));
}

type AcquisitionViewProps = FilterListProps & {
  appId: string;
  range: AnalyticsRange;
  platform: StorePlatform;
  part: AcquisitionPart;
  onPartChange: (part: AcquisitionPart) => void;
  defaults: LinkDefaults;
  canManage: boolean;
  hosted: boolean;
  linkOrigin: string | null;
};

export function AcquisitionView(props: AcquisitionViewProps) {
  const { appId, range, platform, onPartChange, defaults, canManage, hosted } = props;
  const { filters, onFiltersChange } = props;
  const parts = acquisitionParts(hosted, platform);
  const part = parts.find(({ value }) => value === props.part)?.value ?? 'links';
  return (
    <div className="grid min-w-0 gap-4">
      {/* With room for what can be pressed above and below the tabs, or it would scroll there. */}
      <div className="-my-2 overflow-x-auto py-2">
        <ViewTabs
          aria-label="Acquisition view"
          value={part}
          onValueChange={onPartChange}
          options={parts}
        />
      </div>
      {part === 'links' && (
        <LinksView {...{ appId, range, defaults, canManage }} linkOrigin={props.linkOrigin} />
      )}
      {part === 'roas' && (
        <>
          <LtvPanel {...{ appId, range, filters, onFiltersChange }} />
          {hosted && platform === 'apple' && <RoasPanel {...{ appId, range }} />}
          {hosted && <ChannelRoasPanels {...{ appId, range }} />}
        </>
      )}
      {part === 'signals' && <SignalsView {...{ appId, canManage }} />}
      {part === 'organic' && <OrganicView {...{ appId, range, defaults, canManage }} />}
      {part === 'skan' && <SkanView {...{ appId, range }} />}
    </div>
  );
}

const laterText = ({ laterWindows }: SkanRow) =>
  laterWindows
    .map(
      ({ window, high, medium, low }) => `#${window}: ${high} high · ${medium} medium · ${low} low`,
    )
    .join('; ');

const outcomeText = ({ conversions }: SkanRow) =>
  conversions
    .slice(0, 3)
    .map(({ label, count }) => `${label} ×${formatNumber(count)}`)
    .join(' · ');

function SkanView({ appId, range }: { appId: string; range: AnalyticsRange }) {
  const query = useAnalyticsSkan(appId, range);
  const heading = {
    title: 'SKAdNetwork and AdAttributionKit',
    description:
      'Copies of winning postbacks from iOS for installs from ads on Meta, Google, TikTok and other networks. Postbacks arrive 1–2 days after the install and never identify a user.',
  };
  // With a server of one's own, the copies go there.
  const receiver = isServerAppKey(appId) ? '' : ' to Orvanta';
  return (
    <QueryView
      query={query}
      loading={<Skeleton className="h-40 w-full" />}
      isEmpty={({ rows }) => rows.length === 0}
      empty={
        <Section {...heading}>
          <EmptyState
            dense
            tone="plain"
            title="No postbacks in this period"
            description={`They appear after paid installs from ad networks once the app ships with the SDK's config plugin, which tells iOS to send copies${receiver}.`}
          />
        </Section>
      }
    >
      {({ rows }) => (
        <TableSection {...heading}>
          <DataTable
            columns={[
              {
                title: 'Network',
                cell: (row) => (
                  <span className="flex items-center gap-2">
                    {row.network ?? 'Unknown'}
                    {row.kind === 'aak' && (
                      <Badge size="sm" variant="muted">
                        AdAttributionKit
                      </Badge>
                    )}
                  </span>
                ),
              },
              {
                title: 'Campaign id',
                cell: (row) => <span className="font-mono">{row.sourceIdentifier ?? '—'}</span>,
              },
              { title: 'Installs', numeric: true, cell: (row) => formatNumber(row.installs) },
              { title: 'First-window outcome', cell: (row) => outcomeText(row) || '—' },
              {
                title: 'Est. revenue',
                numeric: true,
                cell: (row) => (row.estimatedRevenueUsd ? formatUsd(row.estimatedRevenueUsd) : '—'),
              },
              { title: 'Later windows', cell: (row) => laterText(row) || '—' },
            ]}
            rows={rows}
            keyOf={(row) => `${row.kind} ${row.networkId} ${row.sourceIdentifier}`}
          />
        </TableSection>
      )}
    </QueryView>
  );
}
