import { keepPreviousData } from '@tanstack/react-query';
import { RotateCw } from 'lucide-react';
import { useState } from 'react';
import { DELIVERY_STATUSES, type SignalDelivery } from '#common/analytics.ts';
import { adSignalRoutes } from '#common/api/analytics.ts';
import { capitalized } from '#common/capitalized.ts';
import { MINUTE_MS } from '#common/times.ts';
import { useApiQuery } from '#renderer/data/api/hooks.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate, formatUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { Badge, EmptyState, Skeleton, Status } from '#renderer/ui/states.tsx';
import { useRetrySignalDelivery } from '../data/changes.ts';
import { useTableState } from '../table-state.tsx';
import { DIMMED, TableSection, ViewTabs } from '../view-kit.tsx';
import { deliveryDetail, kindLabel, platformLabel, statusOf } from './signal-texts.ts';

const ALL = 'all';
const FILTERS = [ALL, ...DELIVERY_STATUSES].map((value) => ({ value, label: capitalized(value) }));

type DeliveryLogProps = { appId: string; canManage: boolean };

export function DeliveryLog({ appId, canManage }: DeliveryLogProps) {
  const [status, setStatus] = useState(ALL);
  const query = useApiQuery(
    adSignalRoutes.listDeliveries,
    { appId, ...(status !== ALL && { status }) },
    { staleTime: MINUTE_MS / 4, retries: 2, placeholderData: keepPreviousData },
  );
  const retry = useRetrySignalDelivery();
  const deliveries = query.data?.deliveries ?? [];
  const state = useTableState(
    query,
    deliveries.length === 0 && (
      <EmptyState
        dense
        tone="plain"
        title="No deliveries yet"
        description="Turn on a platform above. Conversions from installs that came through an ad smart link show up here."
      />
    ),
    <Skeleton className="h-24 w-full" />,
  );
  return (
    <TableSection
      title="Delivery log"
      description="Every conversion Orvanta received for this app and what happened with each enabled platform."
      actions={
        <ViewTabs aria-label="Status" value={status} onValueChange={setStatus} options={FILTERS} />
      }
      tableClassName={query.isPlaceholderData ? DIMMED : undefined}
      footer={<Failure error={retry.error} />}
    >
      <DataTable
        columns={[
          {
            title: 'Time',
            className: 'whitespace-nowrap',
            cell: ({ occurredAt }) => formatDate(occurredAt),
          },
          { title: 'Platform', cell: ({ platform }) => platformLabel(platform) },
          {
            title: 'Event',
            cell: ({ eventName, kind, isTest }) => (
              <span className="flex items-center gap-2">
                {eventName || kindLabel(kind)}
                {isTest && (
                  <Badge size="sm" variant="outline">
                    Test
                  </Badge>
                )}
              </span>
            ),
          },
          { title: 'Value', numeric: true, cell: ({ valueUsd }) => formatUsd(valueUsd) },
          {
            title: 'Campaign',
            cell: ({ campaign }) => (
              <span className="block max-w-32 truncate" title={campaign ?? undefined}>
                {campaign ?? '—'}
              </span>
            ),
          },
          { title: 'Status', cell: (delivery) => <DeliveryStatus delivery={delivery} /> },
          { title: 'Details', cell: (delivery) => <Detail text={deliveryDetail(delivery)} /> },
          canManage && {
            title: 'Actions',
            isTitleHidden: true,
            cell: ({ id, status }) =>
              (status === 'failed' || status === 'skipped') && (
                <Button
                  variant="ghost"
                  size="icon-xs"
                  aria-label="Retry delivery"
                  title="Retry delivery"
                  isBusy={retry.isPending && retry.variables.id === id}
                  onClick={() => retry.mutate({ appId, id })}
                >
                  <RotateCw aria-hidden />
                </Button>
              ),
          },
        ]}
        rows={deliveries}
        keyOf={({ id }) => id}
        empty={state}
      />
    </TableSection>
  );
}

function DeliveryStatus({ delivery: { status, attempts } }: { delivery: SignalDelivery }) {
  const { tone, text } = statusOf(status);
  return (
    <span className="flex items-center gap-1.5">
      <Status tone={tone}>{text}</Status>
      {attempts > 1 && <span className="text-muted">×{attempts}</span>}
    </span>
  );
}

const Detail = ({ text }: { text: string }) => (
  <span className="block max-w-48 truncate" title={text}>
    {text || '—'}
  </span>
);
