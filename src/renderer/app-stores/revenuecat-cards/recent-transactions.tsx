import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useState } from 'react';
import type { RevenueCatTransaction } from '#bridge/revenue.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatDateLong, formatNumber, formatShortUsd } from '#renderer/ui/formatters.ts';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { ShortFigure } from '#renderer/ui/short-figure.tsx';
import { Badge, type BadgeVariant, Skeleton } from '#renderer/ui/states.tsx';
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
  const columns = showProject ? 8 : 7;
  return (
    <DashboardTablePanel
      title="Recent transactions"
      description={describe(transactions.length, loading)}
      // So that all columns fit into the smallest window.
      tableClassName="max-lg:[&_:is(td,th)]:px-2"
      footer={!loading && paging.count > 1 && <Paging total={transactions.length} {...paging} />}
    >
      <TableHeader>
        <TableRow>
          <TableHead>App User ID</TableHead>
          {showProject && <TableHead>Project</TableHead>}
          <TableHead>Store</TableHead>
          <TableHead>Product</TableHead>
          <TableHead className="text-right">Purchased</TableHead>
          <TableHead className="text-right">Expires</TableHead>
          <TableHead className="text-right">Revenue</TableHead>
          <TableHead>Type</TableHead>
        </TableRow>
      </TableHeader>
      <TableBody>
        {loading && (
          <TableRow>
            <TableCell colSpan={columns}>
              <Skeleton className="my-2 h-40" />
            </TableCell>
          </TableRow>
        )}
        {!loading && shown.length === 0 && (
          <TableEmpty colSpan={columns}>No transactions in this period</TableEmpty>
        )}
        {!loading &&
          shown.map((transaction) => (
            <TransactionRow
              key={keyOf(transaction)}
              transaction={transaction}
              project={showProject ? (projectNameById.get(transaction.projectId) ?? '—') : null}
            />
          ))}
      </TableBody>
    </DashboardTablePanel>
  );
}

function describe(count: number, loading: boolean): string {
  if (loading) return 'Loading…';
  return count > 0 ? `${formatNumber(count)} in this period` : 'Subscriptions and purchases';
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

type TransactionRowProps = {
  transaction: RevenueCatTransaction;
  /** Null without a column for it. */
  project: string | null;
};

function TransactionRow({ transaction, project }: TransactionRowProps) {
  const { country, customerId, store, purchasedAt, expiresAt, periodRevenue, type } = transaction;
  const product = transaction.productName || transaction.productId || '—';
  const badge = TYPE_BADGE[transactionTypeKey(transaction)];
  return (
    <TableRow>
      <TableCell>
        <span className="flex items-center gap-2">
          {country && <CountryFlag code={country} />}
          <span className="font-mono whitespace-nowrap">{maskCustomerId(customerId)}</span>
        </span>
      </TableCell>
      {project !== null && (
        <TableCell className="max-w-40 truncate" title={project}>
          {project}
        </TableCell>
      )}
      <TableCell className="whitespace-nowrap">{storeLabel(store)}</TableCell>
      <TableCell className="max-w-48 truncate max-lg:whitespace-normal" title={product}>
        {product}
      </TableCell>
      <TableCell className="text-right whitespace-nowrap" title={formatDateLong(purchasedAt)}>
        {epochRelative(purchasedAt)}
      </TableCell>
      <TableCell className="text-right whitespace-nowrap" title={formatDateLong(expiresAt)}>
        {epochRelative(expiresAt)}
      </TableCell>
      <TableCell className="text-right">
        <ShortFigure value={periodRevenue} format={formatShortUsd} />
      </TableCell>
      <TableCell>
        <Badge size="sm" variant={badge?.variant ?? 'muted'}>
          {badge?.label ?? type}
        </Badge>
      </TableCell>
    </TableRow>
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
