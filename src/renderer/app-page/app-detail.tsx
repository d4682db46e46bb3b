/** One product of the user: its builds, its store listing, and a tab for each thing to know of it. */

import { useQueryClient } from '@tanstack/react-query';
import { Ellipsis, RefreshCw, Trash2 } from 'lucide-react';
import { Suspense, useEffect, useState } from 'react';
import type { LocalConnection } from '#bridge/connections.ts';
import type { SyncRun } from '#bridge/sync.ts';
import { getLocalDataset } from '#common/datasets.ts';
import type { SyncTarget } from '#common/providers.ts';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { LinkPlatformDialog } from '#renderer/app-stores/app-settings/link-platform-dialog.tsx';
import { FIRST_RANGE } from '#renderer/app-stores/date-ranges.tsx';
import { FillDatasetAction } from '#renderer/app-stores/local-data/sync-action.tsx';
import { StorefrontCombobox } from '#renderer/app-stores/storefront-picker.tsx';
import type { CofounderNav } from '#renderer/cofounder/navigation.tsx';
import { CountryCombobox } from '#renderer/data/countries.tsx';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { appTitle, normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import type { SeoPlace } from '#renderer/seo/workspace/context.tsx';
import { Button } from '#renderer/ui/controls.tsx';
import { formatBytes, formatRelativeTime } from '#renderer/ui/formatters.ts';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { Tabs, TabsContent } from '#renderer/ui/layout/tabs.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '#renderer/ui/overlays/menu.tsx';
import { EmptyState, FeedbackBanner, LoadingState } from '#renderer/ui/states.tsx';
import { OverflowTabsList } from './overflow-tabs.tsx';
import { OVERVIEW_PARTS } from './overview-tab.tsx';
import { RemovalDialog, type RemovalTarget } from './removal.tsx';
import {
  formatStoreListingSyncCooldown,
  type StoreListingState,
  useStoreListing,
} from './store-listing.ts';
import { APP_TABS, resolveAppDetailTab } from './tabs.tsx';

type AppDetailProps = {
  userId: string;
  /** The row that the page stands for; null once it isn't in the list any more. */
  app: UserApp | null;
  allApps: readonly UserApp[];
  /** As links name it. */
  tab: string | null;
  onTabChange: (tab: string) => void;
  /** Loads the apps again; done when they are there. */
  onAppsChanged: () => Promise<void>;
  /** The page's app is gone; with a row id another build of it remains. */
  onAppRemoved: (rowId?: string) => void;
  /** Answers an `error` run when the sync was refused. */
  onSync: (target: SyncTarget) => Promise<SyncRun>;
  /** Null while they aren't known. */
  connections: readonly LocalConnection[] | null;
  onConnect: (provider: string) => void;
  onOpenCofounder: (nav: CofounderNav) => void;
  onOpenSeo: (place: SeoPlace) => void;
};

export function AppDetail({ app, ...page }: AppDetailProps) {
  // It stays when the user goes from one app to the next, to compare them.
  const [rangeDays, setRangeDays] = useKeptChoice('app range', FIRST_RANGE);
  if (!app) {
    return (
      <EmptyState
        title="This app isn't in your list any more"
        action={
          <Button variant="outline" onClick={() => page.onAppRemoved()}>
            Back to the overview
          </Button>
        }
        className="m-6"
      />
    );
  }
  return (
    <ProductPage
      key={app.product_group_id ?? app.id}
      app={app}
      rangeDays={rangeDays}
      onRangeDaysChange={setRangeDays}
      {...page}
    />
  );
}

type ProductPageProps = AppDetailProps & {
  app: UserApp;
  rangeDays: number;
  onRangeDaysChange: (days: number) => void;
};

function ProductPage({
  userId,
  app,
  allApps,
  tab,
  onTabChange,
  onAppsChanged,
  onAppRemoved,
  onSync,
  connections,
  onConnect,
  onOpenCofounder,
  onOpenSeo,
  rangeDays,
  onRangeDaysChange,
}: ProductPageProps) {
  const siblings = app.product_group_id
    ? allApps.filter((other) => other.product_group_id === app.product_group_id)
    : [];
  const [activePlatform, setActivePlatform] = useState<StorePlatform>(() =>
    normalizePlatform(app.platform),
  );
  /** The store whose build the user looks for. */
  const [missingPlatform, setMissingPlatform] = useState<StorePlatform | null>(null);
  const buildIn = (platform: StorePlatform) =>
    siblings.findLast((other) => normalizePlatform(other.platform) === platform) ?? app;
  const { page, sub } = resolveAppDetailTab(tab);
  const open =
    OVERVIEW_PARTS.find(({ id }) => id === sub) ?? APP_TABS.find((entry) => entry.page === page);
  const build = buildIn(open?.platform ?? activePlatform);
  const listing = useStoreListing(build.id, onAppsChanged);
  const [toRemove, askRemoval] = useState<RemovalTarget | null>(null);
  usePageHeader({ app, siblings, listing, askRemoval, onAppsChanged });

  const openPage = (name: string) => {
    const entry = APP_TABS.find((one) => one.page === name);
    if (entry) onTabChange(entry.id);
  };
  return (
    <Tabs value={page} onValueChange={openPage} className="gap-0">
      <OverflowTabsList
        tabs={APP_TABS.map((entry) => ({ value: entry.page, label: entry.page, text: entry.page }))}
        value={page}
        onValueChange={openPage}
      />
      {listing.syncError && (
        <FeedbackBanner className="mx-6 mt-4">
          The store listing did not refresh: {listing.syncError}{' '}
          <Button variant="link" size="xs" onClick={listing.dismissSyncError}>
            Dismiss
          </Button>
        </FeedbackBanner>
      )}
      {APP_TABS.map((entry) => (
        <TabsContent key={entry.page} value={entry.page} className="p-6 -outline-offset-2">
          <Suspense fallback={<LoadingState />}>
            {entry.content({
              userId,
              app,
              build,
              listing: listing.listing,
              siblings,
              activePlatform,
              onPlatformChange: setActivePlatform,
              onLinkPlatform: app.product_group_id ? setMissingPlatform : undefined,
              storeCountry: listing.storeCountry,
              countryPicker: <ReviewCountry {...listing} />,
              rangeDays,
              onRangeDaysChange,
              sub,
              onTabChange,
              onOpenCofounder,
              onOpenSeo,
              onConnect,
              syncAction: (datasetId) => (
                <FillDatasetAction
                  dataset={getLocalDataset(datasetId)}
                  {...{ connections, onSync, onConnect }}
                />
              ),
              onAppsChanged,
              onAppMerged: onAppRemoved,
              onRemoveBuild: (one) => askRemoval(siblings.length > 1 ? one : 'app'),
            })}
          </Suspense>
        </TabsContent>
      ))}
      <RemovalDialog
        product={{
          userId,
          app,
          siblings,
          onAppsChanged,
          onAppRemoved,
          onPlatformRemoved: (platform) => {
            if (platform === activePlatform) setActivePlatform(normalizePlatform(app.platform));
          },
        }}
        target={toRemove}
        onClose={() => askRemoval(null)}
      />
      {app.product_group_id && missingPlatform && (
        <LinkPlatformDialog
          open
          onOpenChange={() => setMissingPlatform(null)}
          targetPlatform={missingPlatform}
          productGroupId={app.product_group_id}
          userId={userId}
          defaultCountry={listing.storeCountry}
          onLinked={async () => {
            await onAppsChanged();
            setActivePlatform(missingPlatform);
            setMissingPlatform(null);
          }}
        />
      )}
    </Tabs>
  );
}

/** Offers where the app is translated for; of an app whose listing isn't known, every country. */
function ReviewCountry({
  storeCountry,
  setStoreCountry,
  syncedCountries,
  languageCodes,
}: StoreListingState) {
  const picked = { value: storeCountry, onValueChange: setStoreCountry };
  if (syncedCountries.length + languageCodes.length === 0) return <CountryCombobox {...picked} />;
  return <StorefrontCombobox {...picked} {...{ syncedCountries, languageCodes }} size="sm" />;
}

type PageHeaderProps = {
  app: UserApp;
  siblings: readonly UserApp[];
  listing: StoreListingState;
  askRemoval: (target: RemovalTarget) => void;
  onAppsChanged: () => Promise<void>;
};

/** The window's own bar names the app and holds what belongs to all tabs; the open one adds its own. */
function usePageHeader({ app, siblings, listing, askRemoval, onAppsChanged }: PageHeaderProps) {
  const queryClient = useQueryClient();
  const setBreadcrumb = useSetBreadcrumb();
  const title = appTitle(app);
  useEffect(() => {
    setBreadcrumb([{ label: title }]);
    return () => setBreadcrumb(null);
  }, [title, setBreadcrumb]);

  usePageHeaderExtension({
    inlineMeta: (
      <>
        <ListingFacts {...listing} />
        <AppMenu siblings={siblings} listing={listing} askRemoval={askRemoval} />
      </>
    ),
    onRefresh: async () => {
      // Whatever the open tab shows.
      await Promise.all([queryClient.invalidateQueries(), onAppsChanged()]);
    },
  });
}

function ListingFacts({ listing, isUnread }: Pick<StoreListingState, 'listing' | 'isUnread'>) {
  if (isUnread) {
    return <span className="truncate text-label text-warning">The store listing didn't load.</span>;
  }
  if (!listing) return null;
  const { version, lastUpdateDate, fileSizeBytes } = listing;
  const age = lastUpdateDate && formatRelativeTime(lastUpdateDate);
  const facts = [
    version && `Version ${version}`,
    age && `updated ${age}`,
    fileSizeBytes && formatBytes(Number(fileSizeBytes)),
  ].filter(Boolean);
  // Those that don't fit beside the tab's controls are left out whole.
  return (
    <span className="flex h-4 max-w-max flex-1 flex-wrap overflow-hidden text-label text-muted">
      {facts.map((fact, place) => (
        <span key={fact} className="whitespace-pre">
          {place > 0 && ' · '}
          {fact}
        </span>
      ))}
    </span>
  );
}

type AppMenuProps = Pick<PageHeaderProps, 'siblings' | 'listing' | 'askRemoval'>;

function AppMenu({ siblings, listing, askRemoval }: AppMenuProps) {
  const { cooldownMs, isSyncing } = listing;
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button isBusy={isSyncing} variant="ghost" size="icon-sm" aria-label="App actions">
          <Ellipsis aria-hidden />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        <DropdownMenuItem
          disabled={isSyncing || cooldownMs !== null}
          onSelect={listing.syncFromStore}
        >
          <RefreshCw aria-hidden />
          Refresh store listing
          {cooldownMs !== null && (
            <span className="ml-auto pl-4 text-caption text-muted">
              in {formatStoreListingSyncCooldown(cooldownMs)}
            </span>
          )}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        {siblings.length > 1 &&
          siblings.map((build) => (
            <DropdownMenuItem key={build.id} onSelect={() => askRemoval(build)}>
              <Trash2 aria-hidden />
              Remove {platformLabel(normalizePlatform(build.platform))} build…
            </DropdownMenuItem>
          ))}
        <DropdownMenuItem variant="destructive" onSelect={() => askRemoval('app')}>
          <Trash2 aria-hidden />
          Remove app…
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
