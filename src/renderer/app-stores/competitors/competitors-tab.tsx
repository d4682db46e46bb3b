/** The apps that compete with one of the owner's: which they are, and what they change in their store pages. */

import { Search, Telescope } from 'lucide-react';
import { type FormEvent, type ReactNode, useState } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { resolveTrendsAppId, useSubmittedSearch } from '#renderer/data/hosted-api/store-data.ts';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button, Input } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { ConfirmDialog } from '#renderer/ui/overlays/confirm-dialog.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { LoadFailure, QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, FeedbackBanner, Skeleton } from '#renderer/ui/states.tsx';
import { SearchResults, SimilarAppsTable } from './found-apps.tsx';
import {
  useCompetitors,
  useCompetitorTimeline,
  useNewsOfScans,
  useSimilarApps,
  useWatchListChange,
} from './queries.ts';
import { CompetitorTimelinePanel } from './timeline-panel.tsx';
import {
  addCompetitor,
  type Competitor,
  competitorFrom,
  type FoundApp,
  isWatched,
  removeCompetitor,
} from './watch-list.ts';

type CompetitorsTabProps = {
  userId: string;
  /** Whose watch list this is. */
  app: UserApp;
  builds: readonly UserApp[];
  /** The build in the store in which is searched. */
  targetApp: UserApp;
  /** A storefront, in lower case. */
  country: string;
  countryPicker: ReactNode;
  onPlatformChange: (platform: StorePlatform) => void;
  /** Has a competitor's store page read in the background. */
  onTrack: (competitorId: string, country: string) => Promise<unknown>;
};

export function CompetitorsTab({
  userId,
  app,
  builds,
  targetApp,
  country,
  countryPicker,
  onPlatformChange,
  onTrack,
}: CompetitorsTabProps) {
  const platform = normalizePlatform(targetApp.platform);
  const inStore = { platform, country };
  const [input, setInput] = useState('');
  const [asked, setAsked] = useState<Competitor | null>(null);
  const [unread, setUnread] = useState<string | null>(null);
  const list = useCompetitors({ userId, appId: app.id });
  const timeline = useCompetitorTimeline({ userId, appId: app.id });
  const ownStoreId = resolveTrendsAppId(targetApp, platform);
  const {
    submitted: term,
    submit,
    search: found,
  } = useSubmittedSearch(country, {
    platform,
    select: (hits) => hits.filter(({ storeAppId }) => storeAppId !== ownStoreId),
  });
  const similar = useSimilarApps(ownStoreId, inStore);
  useNewsOfScans();

  const adding = useWatchListChange(async (one: FoundApp) => {
    const added = await addCompetitor(userId, app.id, competitorFrom(one, platform));
    setUnread(null);
    // It is on the list all the same, and will be read before the next briefing.
    onTrack(added.id, country).catch((error: Error) => setUnread(error.message));
  });
  const removing = useWatchListChange((one: Competitor) => removeCompetitor(userId, one.id));
  const { data: competitors = [] } = list;
  const choice = {
    isAdded: (storeId: string) => isWatched(competitors, storeId),
    busyId: adding.isPending ? adding.variables.storeId : null,
    onAdd: (one: FoundApp) => one.storeId && adding.mutate(one),
  };
  const search = (event: FormEvent) => {
    event.preventDefault();
    const wanted = input.trim();
    if (wanted.length >= 2) submit(wanted);
  };
  usePageHeaderExtension({
    extraActions: (
      <>
        <PlatformSelect
          size="sm"
          value={platform}
          options={builds.map((build) => normalizePlatform(build.platform))}
          onChange={onPlatformChange}
        />
        {countryPicker}
      </>
    ),
  });
  return (
    <div className="flex flex-col gap-4">
      <form onSubmit={search} className="flex items-center gap-2">
        <Input
          aria-label="Find a competitor"
          placeholder={`Search ${platform === 'google' ? 'Google Play' : 'the App Store'}…`}
          value={input}
          onChange={(event) => setInput(event.target.value)}
          className="h-7 w-64"
        />
        <Button type="submit" variant="soft" size="sm" isBusy={found.isFetching}>
          <Search aria-hidden />
          Search
        </Button>
      </form>
      <Failure error={adding.error} otherwise="Failed to add competitor" />
      {unread && (
        <FeedbackBanner tone="warning">
          It is on the list, but its store page can't be read just now: {unread}
        </FeedbackBanner>
      )}
      {term && (
        <QueryView
          query={found}
          loading={<Skeleton className="h-40" />}
          failure="The store did not answer the search"
          dense
          isEmpty={(apps) => apps.length === 0}
          empty={<p className="text-muted">The store finds no app for “{term}”.</p>}
        >
          {(hits) => <SearchResults hits={hits} {...choice} />}
        </QueryView>
      )}
      <LoadFailure query={timeline} what="what they changed" />
      <QueryView
        query={list}
        loading={<Skeleton className="h-60" />}
        failure="Failed to load competitors"
        isEmpty={(rows) => rows.length === 0}
        empty={
          <EmptyState
            tone="plain"
            icon={Telescope}
            title="No competitors yet"
            description={`Search for an app${ownStoreId && ', or track a similar one below'}: its releases and every change of its store page will stand here.`}
          />
        }
      >
        {(rows) => (
          <CompetitorTimelinePanel
            competitors={rows}
            events={
              timeline.data && Map.groupBy(timeline.data, (event) => event.user_app_competitor_id)
            }
            onRemoveCompetitor={(id) => setAsked(rows.find((one) => one.id === id) ?? null)}
            isRemovingCompetitor={removing.isPending}
          />
        )}
      </QueryView>
      {ownStoreId && (
        <QueryView
          query={similar}
          loading={<Skeleton className="h-80" />}
          failure="The similar apps did not load"
          dense
        >
          {(apps) => <SimilarAppsTable apps={apps} {...choice} />}
        </QueryView>
      )}
      <ConfirmDialog
        isOpen={asked !== null}
        onClose={() => setAsked(null)}
        title={`Remove ${asked?.name}?`}
        description="What was noted of its store page goes with it."
        confirmLabel="Remove"
        run={() => asked && removing.mutateAsync(asked)}
      />
    </div>
  );
}
