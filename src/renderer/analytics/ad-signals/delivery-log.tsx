import { RotateCw } from 'lucide-react';
import { useState } from 'react';
import { DELIVERY_STATUSES, type SignalDelivery } from '#common/analytics.ts';
import { capitalized } from '#common/capitalized.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { formatDate, formatUsd } from '#renderer/ui/formatters.ts';
import {
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Badge, EmptyState, Skeleton, Status } from '#renderer/ui/states.tsx';
import { useRetrySignalDelivery, useSignalDeliveries } from '../data/signals.ts';
import { useTableState } from '../table-state.tsx';
import { DIMMED, TableSection, ViewTabs } from '../view-kit.tsx';
import { deliveryDetail, kindLabel, platformLabel, statusOf } from './signal-texts.ts';

const ALL = 'all';
const FILTERS = [ALL, ...DELIVERY_STATUSES].map((value) => ({ value, label: capitalized(value) }));

type DeliveryLogProps = { appId: string; canManage: boolean };

export function DeliveryLog({ appId, canManage }: DeliveryLogProps) {
  const [status, setStatus] = useState(ALL);
  const query = useSignalDeliveries(appId, status === ALL ? undefined : status);
  const retry = useRetrySignalDelivery(appId);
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
      <TableHeader>
        <TableRow>
          <TableHead>Time</TableHead>
          <TableHead>Platform</TableHead>
          <TableHead>Event</TableHead>
          <TableHead numeric>Value</TableHead>
          <TableHead>Campaign</TableHead>
          <TableHead>Status</TableHead>
          <TableHead>Details</TableHead>
          <TableHead aria-label="Actions" />
        </TableRow>
      </TableHeader>
      <TableBody>
        {state && <TableEmpty colSpan={8}>{state}</TableEmpty>}
        {deliveries.map((delivery) => (
          <DeliveryRow
            key={delivery.id}
            delivery={delivery}
            isRetrying={retry.isPending && retry.variables === delivery.id}
            onRetry={canManage ? () => retry.mutate(delivery.id) : undefined}
          />
        ))}
      </TableBody>
    </TableSection>
  );
}

type DeliveryRowProps = {
  delivery: SignalDelivery;
  isRetrying: boolean;
  onRetry?: () => void;
};

function DeliveryRow({ delivery, isRetrying, onRetry }: DeliveryRowProps) {
  const { occurredAt, platform, kind, eventName, isTest, valueUsd, campaign, attempts } = delivery;
  const status = statusOf(delivery.status);
  const detail = deliveryDetail(delivery) || '—';
  const canRetry = delivery.status === 'failed' || delivery.status === 'skipped';
  return (
    <TableRow>
      <TableCell className="whitespace-nowrap">{formatDate(occurredAt)}</TableCell>
      <TableCell>{platformLabel(platform)}</TableCell>
      <TableCell>
        <span className="flex items-center gap-2">
          {eventName || kindLabel(kind)}
          {isTest && (
            <Badge size="sm" variant="outline">
              Test
            </Badge>
          )}
        </span>
      </TableCell>
      <TableCell numeric>{formatUsd(valueUsd)}</TableCell>
      <TableCell>
        <span className="block max-w-32 truncate" title={campaign ?? undefined}>
          {campaign ?? '—'}
        </span>
      </TableCell>
      <TableCell>
        <span className="flex items-center gap-1.5">
          <Status tone={status.tone}>{status.text}</Status>
          {attempts > 1 && <span className="text-muted">×{attempts}</span>}
        </span>
      </TableCell>
      <TableCell>
        <span className="block max-w-48 truncate" title={detail}>
          {detail}
        </span>
      </TableCell>
      <TableCell numeric>
        {canRetry && onRetry && (
          <Button
            variant="ghost"
            size="icon-xs"
            aria-label="Retry delivery"
            title="Retry delivery"
            disabled={isRetrying}
            onClick={() => onRetry()}
          >
            <RotateCw aria-hidden />
          </Button>
        )}
      </TableCell>
    </TableRow>
  );
}
