/** The apps that a store's search shows first for a keyword. */

import type { LocalKeywordDetails, RankedApp } from '#bridge/keyword-tracker.ts';
import { platformLabel } from '#common/store-platform.ts';
import { formatNumber } from '#renderer/ui/formatters.ts';
import {
  DashboardTablePanel,
  TableBody,
  TableCell,
  TableEmpty,
  TableHead,
  TableHeader,
  TableRow,
} from '#renderer/ui/layout/table.tsx';
import { Badge, FeedbackBanner } from '#renderer/ui/states.tsx';
import { AppPicture, RankSquare } from './marks.tsx';

type RankedAppsListProps = {
  row: Pick<LocalKeywordDetails, 'keyword' | 'rankedApps' | 'appStoreId' | 'appName' | 'platform'>;
};

export function RankedAppsList({ row }: RankedAppsListProps) {
  const { keyword, rankedApps, appStoreId, appName, platform } = row;
  const isMissing =
    rankedApps.length > 0 &&
    appStoreId !== '' &&
    rankedApps.every(({ storeAppId }) => storeAppId !== appStoreId);
  return (
    <>
      {isMissing && (
        <FeedbackBanner tone="warning">
          {appName ?? 'Your app'} isn’t in the top {rankedApps.length} for “{keyword}”. These are
          the apps that currently rank.
        </FeedbackBanner>
      )}
      <DashboardTablePanel
        title="Ranked apps"
        description={`Apps currently ranking for “${keyword}” in the ${platformLabel(platform)}`}
      >
        {rankedApps.length > 0 && (
          <TableHeader>
            <TableRow>
              <TableHead className="w-0">#</TableHead>
              <TableHead>App</TableHead>
              <TableHead numeric className="max-sm:hidden">
                Rating
              </TableHead>
              <TableHead numeric className="max-md:hidden">
                Reviews
              </TableHead>
            </TableRow>
          </TableHeader>
        )}
        <TableBody>
          {rankedApps.length === 0 && (
            <TableEmpty colSpan={4}>Refresh to load the apps ranking for “{keyword}”.</TableEmpty>
          )}
          {rankedApps.map((app) => (
            <RankedAppRow key={app.rank} app={app} isOwn={app.storeAppId === appStoreId} />
          ))}
        </TableBody>
      </DashboardTablePanel>
    </>
  );
}

function RankedAppRow({ app, isOwn }: { app: RankedApp; isOwn: boolean }) {
  return (
    <TableRow className={isOwn ? 'bg-success/5' : undefined}>
      <TableCell>
        <RankSquare rank={app.rank} />
      </TableCell>
      <TableCell>
        <span className="flex items-center gap-2.5">
          <AppPicture src={app.iconUrl} className="size-7" />
          <span className="min-w-0">
            <span className="flex items-center gap-2 text-body font-medium">
              {app.title ?? app.storeAppId}
              {isOwn && (
                <Badge variant="success" size="sm">
                  You
                </Badge>
              )}
            </span>
            {app.developer && <span className="block text-muted">{app.developer}</span>}
          </span>
        </span>
      </TableCell>
      <TableCell numeric className="max-sm:hidden">
        {!app.rating ? <Unknown /> : `★ ${formatNumber(app.rating, 1)}`}
      </TableCell>
      <TableCell numeric className="max-md:hidden">
        {app.reviews === null ? <Unknown /> : formatNumber(app.reviews)}
      </TableCell>
    </TableRow>
  );
}

const Unknown = () => <span className="text-muted">—</span>;
