/** What ads on Meta and TikTok cost and brought: by campaign, ad group or ad. */

import { useState } from 'react';
import type { AdNetwork } from '#common/ad-connections.ts';
import { inAdsOrder } from '#common/ads-order.ts';
import { isNamed } from '#common/ads-payloads.ts';
import { fieldsOf } from '#common/loose-values.ts';
import { providerLabel } from '#common/providers.ts';
import { FIRST_RANGE, RangePills } from '#renderer/app-stores/date-ranges.tsx';
import {
  type DatasetPanelProps,
  LocalBadge,
  useLocalDataRefresh,
} from '#renderer/app-stores/local-data/panel-header.tsx';
import { ApiError } from '#renderer/data/api/error.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { Meta, TikTok } from '#renderer/ui/brand-marks.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { useNetworkAds } from '../intelligence-data.ts';
import { useAdsLevel, useAdsOrder } from '../levels.ts';
import { AdsBar, AdsReport } from './ads-report.tsx';

/** The network no longer takes the owner's token. */
const isRefused = (error: Error): boolean =>
  error instanceof ApiError && fieldsOf(error.details).kind === 'auth';

type NetworkViewProps = DatasetPanelProps & { network: AdNetwork };

export function NetworkAdsView({
  network,
  apps,
  isLive = false,
  headerSyncAction,
  emptyAction,
  onConnect,
  onRegisterRefresh,
}: NetworkViewProps) {
  const provider = network === 'meta_ads' ? 'meta' : 'tiktok';
  const [rangeDays, setRangeDays] = useKeptChoice('ads range', FIRST_RANGE);
  const [level, setLevel] = useAdsLevel(provider);
  const [order, setOrder] = useAdsOrder(provider, level);
  const [filter, setFilter] = useState('');
  const query = useNetworkAds(network, level, isLive ? rangeDays : null);
  const { data } = query;
  const rows = inAdsOrder((data?.rows ?? []).filter(isNamed(filter)), order, data?.currency);
  useLocalDataRefresh(onRegisterRefresh);
  usePageHeaderExtension({
    inlineMeta: !isLive && <LocalBadge />,
    extraActions: isLive ? (
      <RangePills value={rangeDays} onChange={setRangeDays} />
    ) : (
      headerSyncAction
    ),
  });
  return (
    <div className="ui-fill">
      <AdsBar
        {...{ provider, level }}
        days={data && rows.length > 0 ? data : null}
        readRows={async () => rows}
        onLevelChange={setLevel}
        onFilterChange={setFilter}
      />
      <div className="flex min-h-0 flex-1 flex-col">
        <QueryView
          query={query}
          loading={<LoadingState size="page" />}
          failure="Your ad figures did not load"
          className="m-6"
          failureAction={(error) =>
            isRefused(error) && (
              <Button variant="outline" size="sm" onClick={() => onConnect(network)}>
                Reconnect {providerLabel(network)}
              </Button>
            )
          }
          isEmpty={(payload) => payload === null}
          empty={
            <EmptyState
              tone="plain"
              icon={network === 'meta_ads' ? Meta : TikTok}
              title={`No ${providerLabel(network)} figures yet`}
              description="Spend, clicks and results of every campaign will be here."
              action={emptyAction}
              className="m-auto"
            />
          }
        >
          {(payload) =>
            payload && (
              <AdsReport
                key={level}
                {...{ provider, payload, isLive, rows, level, apps, order }}
                onOrder={setOrder}
              />
            )
          }
        </QueryView>
      </div>
    </div>
  );
}
