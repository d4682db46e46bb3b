import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import type { RevenueCatTransaction } from '#bridge/revenue.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDateLong, formatNumber, formatShortUsd } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Badge, type BadgeVariant } from '#renderer/ui/states.tsx';
import { epochRelative, maskCustomerId, storeLabel, transactionTypeKey } from './figures.ts';

const TRANSACTIONS_PER_PAGE = 25;

const TYPE_BADGE: Readonly<Record<string, { label: string; variant: BadgeVariant }>> = {
  trial: { label: 'Trial', variant: 'info' },
  trial_ended: { label: 'Trial ended', variant: 'muted' },
  new: { label: 'New', variant: 'success' },
  renewal: { label: 'Renewal', variant: 'secondary' },
  purchase: { label: 'Purchase', variant: 'highlight' },
  granted: { label: 'Granted', variant: 'warning' },
};

type RecentTransactionsProps = {
  /** Newest first. */
  transactions: readonly RevenueCatTransaction[];
  loading: boolean;
  projectNameById: ReadonlyMap<string, string>;
  showProject: boolean;
};

export function RecentTransactions({
  transactions,
  loading,
  projectNameById,
  showProject,
}: RecentTransactionsProps) {
  const { shown, ...paging } = usePages(transactions);
  return (
    <DashboardTablePanel
      title="Recent transactions"
      description={describe(transactions.length, loading)}
      // So that all columns fit into the smallest window.
      tableClassName="max-lg:[&_:is(td,th)]:px-2"
      footer={!loading && paging.count > 1 && <Paging total={transactions.length} {...paging} />}
    >
      <DataTable
        columns={[
          {
            title: 'App User ID',
            cell: ({ country, customerId }) => (
              <span className="flex items-center gap-2">
                {country && <CountryFlag code={country} />}
                <span className="font-mono whitespace-nowrap">{maskCustomerId(customerId)}</span>
              </span>
            ),
          },
          showProject && {
            title: 'Project',
            className: 'max-w-40 truncate',
            cell: ({ projectId }) => {
              const project = projectNameById.get(projectId) ?? '—';
              return <span title={project}>{project}</span>;
            },
          },
          {
            title: 'Store',
            className: 'whitespace-nowrap',
            cell: ({ store }) => storeLabel(store),
          },
          {
            title: 'Product',
            className: 'max-w-48 truncate max-lg:whitespace-normal',
            cell: ({ productName, productId }) => {
              const product = productName || productId || '—';
              return <span title={product}>{product}</span>;
            },
          },
          {
            title: 'Purchased',
            numeric: true,
            cell: ({ purchasedAt }) => <Age of={purchasedAt} />,
          },
          { title: 'Expires', numeric: true, cell: ({ expiresAt }) => <Age of={expiresAt} /> },
          {
            title: 'Proceeds',
            numeric: true,
            cell: ({ periodRevenue }) => (
              <ShortFigure value={periodRevenue} format={formatShortUsd} />
            ),
          },
          { title: 'Type', cell: (transaction) => <TypeBadge transaction={transaction} /> },
        ]}
        rows={loading ? undefined : shown}
        keyOf={keyOf}
        empty="No transactions in this period"
      />
    </DashboardTablePanel>
  );
}

function describe(count: number, loading: boolean): string {
  if (loading) return 'Loading…';
  return count > 0
    ? `${formatNumber(count)} of the customers seen last`
    : 'Subscriptions and purchases';
}

const keyOf = ({ projectId, transactionId }: RevenueCatTransaction) =>
  `${projectId}:${transactionId}`;

/** A new first transaction brings back the first page; a list that shrinks shows its last one. */
function usePages(transactions: readonly RevenueCatTransaction[]) {
  const [chosen, setChosen] = useState({ page: 0, of: '' });
  const [first] = transactions;
  const of = first ? keyOf(first) : '';
  const count = Math.max(1, Math.ceil(transactions.length / TRANSACTIONS_PER_PAGE));
  const page = chosen.of === of ? Math.min(chosen.page, count - 1) : 0;
  const start = page * TRANSACTIONS_PER_PAGE;
  return {
    shown: transactions.slice(start, start + TRANSACTIONS_PER_PAGE),
    page,
    count,
    onPage: (next: number) => setChosen({ page: next, of }),
  };
}

const Age = ({ of: time }: { of: number | null }) => (
  <span title={formatDateLong(time)}>{epochRelative(time)}</span>
);

function TypeBadge({ transaction }: { transaction: RevenueCatTransaction }) {
  const badge = TYPE_BADGE[transactionTypeKey(transaction)];
  return (
    <Badge size="sm" variant={badge?.variant ?? 'muted'}>
      {badge?.label ?? transaction.type}
    </Badge>
  );
}

type PagingProps = {
  total: number;
  page: number;
  count: number;
  onPage: (page: number) => void;
};

function Paging({ total, page, count, onPage }: PagingProps) {
  const first = page * TRANSACTIONS_PER_PAGE + 1;
  const last = Math.min((page + 1) * TRANSACTIONS_PER_PAGE, total);
  return (
    <div className="flex items-center justify-end gap-2 text-label text-muted tabular-nums">
      <span className="mr-auto">
        {first}–{last} of {formatNumber(total)}
      </span>
      <Button
        variant="outline"
        size="icon-sm"
        aria-label="Previous page"
        disabled={page === 0}
        onClick={() => onPage(page - 1)}
      >
        <ChevronLeft aria-hidden />
      </Button>
      <span>
        {page + 1} / {count}
      </span>
      <Button
        variant="outline"
        size="icon-sm"
        aria-label="Next page"
        disabled={page === count - 1}
        onClick={() => onPage(page + 1)}
      >
        <ChevronRight aria-hidden />
      </Button>
    </div>
  );
}
