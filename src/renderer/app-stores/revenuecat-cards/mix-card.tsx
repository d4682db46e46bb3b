import { useMemo } from 'react';
import type { RevenueCatTransaction } from '#bridge/revenue.ts';
import { EmptyNote } from '#renderer/ui/card-primitives.tsx';
import { Skeleton } from '#renderer/ui/states.tsx';
import { Donut } from '../donut.tsx';
import { CARD_HEIGHT, TabbedCard } from '../store-cards.tsx';
import { type AmountRow, productRows, storeRows } from './figures.ts';

type MixCardProps = { transactions: readonly RevenueCatTransaction[]; loading: boolean };

export function MixCard({ transactions, loading }: MixCardProps) {
  const stores = useMemo(() => storeRows(transactions), [transactions]);
  const products = useMemo(() => productRows(transactions), [transactions]);
  const tab = (value: string, label: string, rows: readonly AmountRow[]) => ({
    value,
    label,
    content: <MixBody rows={rows} loading={loading} />,
  });
  return (
    <TabbedCard
      name="Revenue mix"
      className={CARD_HEIGHT}
      tabs={[tab('store', 'Store', stores), tab('product', 'Product', products)]}
    />
  );
}

function MixBody({ rows, loading }: { rows: readonly AmountRow[]; loading: boolean }) {
  if (loading) {
    return (
      <div className="flex flex-1 items-center px-2">
        <Skeleton className="m-4 size-42 rounded-full" />
      </div>
    );
  }
  const [largest] = rows;
  if (!largest) return <EmptyNote>No paid transactions in this period.</EmptyNote>;
  return (
    <Donut rows={rows.map((row) => ({ ...row, share: row.display }))} figure={largest.display} />
  );
}
