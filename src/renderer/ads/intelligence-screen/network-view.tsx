/** What ads on Meta and TikTok cost and brought: by campaign, ad group or ad. */

import { useState } from 'react';
import type { AdNetwork } from '#common/ad-connections.ts';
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
import { formatNumber } from '#renderer/ui/formatters.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, LoadingState } from '#renderer/ui/states.tsx';
import { readAllSyncedRows, useLiveAds, useSyncedAds } from '../intelligence-data.ts';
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
  const [search, setSearch] = useState('');
  const wanted = { level, search, order };
  const live = useLiveAds(network, wanted, rangeDays, isLive);
  const synced = useSyncedAds(network, wanted, !isLive);
  const query = isLive ? live : synced;
  const { data, isPlaceholderData } = query;
  // Thousands of ads take a network minutes: what was shown before would pass for them.
  const isLong = live.isFetching && live.read > 0 && (!data || isPlaceholderData);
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
        days={data?.rowCount && !isPlaceholderData ? data : null}
        readRows={async () =>
          isLive ? (live.data?.rows ?? []) : readAllSyncedRows(network, wanted)
        }
        onLevelChange={setLevel}
        onFilterChange={setSearch}
      />
      <div
        aria-busy={isPlaceholderData && !isLong}
        className="ui-reloading flex min-h-0 flex-1 flex-col"
      >
        {isLong ? (
          <LoadingState
            size="page"
            label={`Reading ${providerLabel(network)}: ${formatNumber(live.read)} so far…`}
          />
        ) : (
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
                  {...{ provider, payload, isLive, level, apps, order }}
                  rows={payload.rows}
                  rowCount={payload.rowCount}
                  onMore={isLive ? undefined : synced.fetchNextPage}
                  onOrder={setOrder}
                />
              )
            }
          </QueryView>
        )}
      </div>
    </div>
  );
}
