/** Apps that could be watched: what a search of the store shows, and what stands beside the own app there. */

import type { StoreSearchHit } from '#common/api/store-apps.ts';
import { StoreHitRow } from '#renderer/data/store-hits.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatCompact, formatNumber } from '#renderer/ui/formatters.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardTablePanel } from '#renderer/ui/layout/table.tsx';
import { AppPicture } from '../local-keyword-tracker/marks.tsx';
import type { SimilarApp } from './similar-apps.ts';
import { Stars } from './stars.tsx';
import type { FoundApp } from './watch-list.ts';

type Adding = {
  isAdded: (storeId: string) => boolean;
  /** The store id of the app that is being added. */
  busyId: string | null;
  onAdd: (app: FoundApp) => void;
};

function AppName({ app }: { app: FoundApp }) {
  return (
    <span className="flex min-w-0 items-center gap-2.5">
      <AppPicture src={app.iconUrl} className="size-7" />
      <span className="grid min-w-0">
        <span className="truncate text-body font-medium" title={app.title}>
          {app.title}
        </span>
        <span className="truncate text-muted" title={app.developer}>
          {app.developer}
        </span>
      </span>
    </span>
  );
}

const foundApp = ({ id, storeAppId, title, developer, iconUrl }: StoreSearchHit): FoundApp => ({
  storeId: String(storeAppId ?? id).trim(),
  title,
  developer,
  iconUrl,
});

export function SearchResults({
  hits,
  isAdded,
  busyId,
  onAdd,
}: Adding & { hits: readonly StoreSearchHit[] }) {
  return (
    <ul
      aria-label="Search results"
      className="max-h-80 overflow-y-auto rounded-panel border border-border px-4"
    >
      {hits.map((hit) => {
        const app = foundApp(hit);
        const isBusy = busyId === app.storeId;
        const label = isAdded(app.storeId) ? 'Added' : isBusy ? 'Adding…' : 'Add';
        const add = (
          <Button variant="outline" size="sm" disabled={label !== 'Add'} onClick={() => onAdd(app)}>
            {label}
          </Button>
        );
        return <StoreHitRow key={app.storeId} hit={hit} action={add} />;
      })}
    </ul>
  );
}

export function SimilarAppsTable({
  apps,
  isAdded,
  busyId,
  onAdd,
}: Adding & { apps: readonly SimilarApp[] }) {
  return (
    <DashboardTablePanel title="Similar apps" description="What the store shows beside yours">
      <DataTable
        columns={[
          { title: '#', className: 'w-0 text-muted', cell: (app) => apps.indexOf(app) + 1 },
          { title: 'App', className: 'w-full max-w-0', cell: (app) => <AppName app={app} /> },
          {
            title: 'Rating',
            numeric: true,
            cell: ({ rating }) =>
              rating === null ? (
                '—'
              ) : (
                <span className="inline-flex items-center gap-2">
                  <Stars rating={rating} />
                  {formatNumber(rating, 1)}
                </span>
              ),
          },
          {
            title: 'Reviews',
            numeric: true,
            cell: ({ reviewsCount }) => formatCompact(reviewsCount),
          },
          {
            title: 'Track',
            isTitleHidden: true,
            className: 'w-0',
            cell: (app) => (
              <Button
                variant="ghost"
                size="sm"
                disabled={isAdded(app.storeId) || busyId === app.storeId}
                onClick={() => onAdd(app)}
              >
                {isAdded(app.storeId) ? 'Tracked' : 'Track'}
              </Button>
            ),
          },
        ]}
        rows={apps}
        keyOf={({ storeId }) => storeId}
        empty="The store shows none just now."
      />
    </DashboardTablePanel>
  );
}
