import { useMemo } from 'react';
import type { RevenueCatTransaction } from '#bridge/revenue.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { BarMeterList, Card, CardHeader } from '#renderer/ui/card-primitives.tsx';
import { colourOf } from '../metric-colours.ts';
import { CARD_HEIGHT } from '../store-cards.tsx';
import { countryRows, NO_COUNTRY } from './figures.ts';

type CountryCardProps = { transactions: readonly RevenueCatTransaction[]; loading: boolean };

export function CountryCard({ transactions, loading }: CountryCardProps) {
  const rows = useMemo(
    () =>
      countryRows(transactions).map((row) => ({
        ...row,
        label:
          row.key === NO_COUNTRY ? (
            row.label
          ) : (
            <>
              <CountryFlag code={row.key} />
              <span title={row.label}>{row.label}</span>
            </>
          ),
      })),
    [transactions],
  );
  return (
    <Card className={CARD_HEIGHT}>
      <CardHeader tabs="Country" />
      <BarMeterList rows={rows} loading={loading} colour={colourOf('revenue')} />
    </Card>
  );
}
