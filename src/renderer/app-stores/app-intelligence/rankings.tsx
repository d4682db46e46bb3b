/** Where an app stands in the App Store's charts. */

import { useQuery } from '@tanstack/react-query';
import { useState } from 'react';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { getCountryRankings } from '#renderer/data/hosted-api/store-data.ts';
import { SegmentedControl } from '#renderer/ui/controls.tsx';
import { formatList } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { PageMeta } from '#renderer/ui/layout/page.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { LoadingState } from '#renderer/ui/states.tsx';

const CHARTS = [
  { value: 'top-free', label: 'Free apps' },
  { value: 'top-paid', label: 'Paid apps' },
] as const;

export function Rankings({ storeAppId }: { storeAppId: string }) {
  const [chart, setChart] = useState<(typeof CHARTS)[number]['value']>('top-free');
  const charts = useQuery({
    queryKey: ['country-rankings', storeAppId, chart],
    queryFn: () => getCountryRankings(storeAppId, chart),
  });
  return (
    <DashboardTablePanel
      title="Top 100 by country"
      action={
        <SegmentedControl
          aria-label="Chart"
          value={chart}
          options={CHARTS}
          onValueChange={setChart}
        />
      }
      footer={<Unread countries={charts.data?.unreadCountries ?? []} />}
    >
      <DataTable
        columns={[
          {
            title: 'Country',
            cell: ({ countryCode, country }) => (
              <span className="flex items-center gap-2">
                <CountryFlag code={countryCode} />
                {country}
              </span>
            ),
          },
          { title: 'Rank', numeric: true, cell: ({ rank }) => rank },
        ]}
        rows={charts.data?.rankings ?? []}
        keyOf={({ countryCode }) => countryCode}
        empty={
          <QueryView
            query={charts}
            loading={<LoadingState size="sm" label="Reading the charts of every country…" />}
            failure="The charts could not be read"
            dense
          >
            {({ unreadCountries }) =>
              unreadCountries.length === 0
                ? 'In no country among the first 100.'
                : 'Among the first 100 in none of the countries whose charts could be read.'
            }
          </QueryView>
        }
      />
    </DashboardTablePanel>
  );
}

function Unread({ countries }: { countries: readonly string[] }) {
  if (countries.length === 0) return null;
  return (
    <PageMeta className="text-warning">
      The charts of {formatList(countries)} could not be read.
    </PageMeta>
  );
}
