import { useMemo } from 'react';
import type { RevenueCatPage } from '#bridge/revenue.ts';
import { countryDisplayName } from '#renderer/data/countries.tsx';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { BarMeterList, Card, CardHeader } from '#renderer/ui/card-primitives.tsx';
import { formatPercent } from '#renderer/ui/formatters.ts';
import { colourOf } from '../metric-colours.ts';
import { CARD_HEIGHT } from '../store-cards.tsx';

type CountryCardProps = Pick<RevenueCatPage, 'countries'>;

/** The App Store tells all its sales by country; Google Play's aren't among them. */
export function CountryCard({ countries }: CountryCardProps) {
  const rows = useMemo(() => {
    const total = countries.reduce((sum, { proceeds }) => sum + proceeds, 0);
    return countries.map(({ country, proceeds }) => {
      const name = countryDisplayName(country);
      return {
        key: country,
        label: (
          <>
            <CountryFlag code={country} />
            <span title={name}>{name}</span>
          </>
        ),
        value: proceeds,
        display: formatPercent(proceeds / total, 0),
      };
    });
  }, [countries]);
  return (
    <Card className={CARD_HEIGHT}>
      <CardHeader tabs="App Store proceeds by country" />
      <BarMeterList rows={rows} loading={false} colour={colourOf('revenue')} />
    </Card>
  );
}
