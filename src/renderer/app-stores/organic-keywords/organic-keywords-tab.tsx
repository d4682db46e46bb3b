/** Where an app stands in its store's search: what it ranks for, what the owner follows, what else there is. */

import { Search } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { resolveTrendsAppId } from '#renderer/data/hosted-api/store-data.ts';
import { normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button, SegmentedControl } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { EmptyState, Progress, Skeleton } from '#renderer/ui/states.tsx';
import { addTrackedKeyword, type KeywordRanking, type TrackedKeyword } from '../keyword-store.ts';
import { FindKeywordsLocal } from './find-keywords.tsx';
import {
  detailFromRanking,
  detailFromTracked,
  type KeywordTrackingDetail,
  KeywordTrackingDetailView,
} from './keyword-detail.tsx';
import {
  useDiscoverKeywords,
  useKeywordChange,
  useKeywordIdeas,
  useKeywordLists,
} from './queries.ts';
import { Rankings } from './rankings.tsx';
import { TrackForm } from './track-form.tsx';
import { AppTrackedKeywordsMatrix, buildOf } from './tracked-table.tsx';

type View = 'rankings' | 'tracked' | 'find';

type OrganicKeywordsTabProps = {
  userId: string;
  /** Whose competitors are watched. */
  app: UserApp;
  builds: readonly UserApp[];
  /** The build whose rankings are shown. */
  targetApp: UserApp;
  /** A storefront, in lower case. */
  country: string;
  countryPicker: ReactNode;
  /** What the co-founder would change, above the lists. */
  review: ReactNode;
  onPlatformChange: (platform: StorePlatform) => void;
};

export function OrganicKeywordsTab({
  userId,
  app,
  builds,
  targetApp,
  country,
  countryPicker,
  review,
  onPlatformChange,
}: OrganicKeywordsTabProps) {
  const platform = normalizePlatform(targetApp.platform);
  const storeAppId = resolveTrendsAppId(targetApp, platform);
  const [view, setView] = useState<View>('rankings');
  const [detail, setDetail] = useState<KeywordTrackingDetail | null>(null);
  const ideas = useKeywordIdeas(storeAppId, country);
  const discover = useDiscoverKeywords(storeAppId, country);
  const isDiscovering = discover.isPending || ideas.data?.discovering === true;
  const lists = useKeywordLists(
    {
      userId,
      appId: app.id,
      targetId: targetApp.id,
      buildIds: builds.map(({ id }) => id),
      country,
    },
    isDiscovering,
  );
  const tracking = useKeywordChange((keywords: readonly string[]) =>
    Promise.all(
      keywords.map((keyword) => addTrackedKeyword(userId, keyword, targetApp.id, country)),
    ),
  );
  const { rankings = [], tracked = [] } = lists.data ?? {};
  const visible = rankings.filter(({ is_dismissed: isHidden }) => !isHidden);
  const openRanking = (ranking: KeywordRanking) =>
    setDetail(detailFromRanking(ranking, buildOf(ranking, builds, targetApp), tracked));
  const openTracked = (row: TrackedKeyword) =>
    setDetail(detailFromTracked(row, buildOf(row, builds, targetApp), visible));
  const failure = discover.error?.message ?? ideas.data?.failure;
  usePageHeaderExtension({
    extraActions: (
      <>
        <PlatformSelect
          size="sm"
          value={platform}
          options={builds.map((build) => normalizePlatform(build.platform))}
          onChange={onPlatformChange}
        />
        {view !== 'tracked' && countryPicker}
        {view !== 'tracked' && storeAppId && (
          <Button
            variant="outline"
            size="sm"
            isBusy={isDiscovering}
            onClick={() => discover.mutate()}
          >
            <Search aria-hidden />
            {isDiscovering ? 'Searching…' : 'Find keywords'}
          </Button>
        )}
      </>
    ),
  });
  return (
    <div className="flex flex-col gap-4">
      {review}
      <SegmentedControl
        aria-label="Keywords"
        value={view}
        onValueChange={setView}
        options={[
          { value: 'rankings', label: withCount('Ranking', visible.length) },
          { value: 'tracked', label: withCount('Tracked', tracked.length) },
          { value: 'find', label: 'Find' },
        ]}
      />
      {isDiscovering && <DiscoveryProgress {...(ideas.data ?? { checked: 0, total: 0 })} />}
      <Failure error={!isDiscovering && failure} what="The search for keywords ended early" />
      <QueryView
        query={lists}
        loading={<Skeleton className="h-96" />}
        failure="Your keywords did not load"
      >
        {({ competitors }) => (
          <>
            {view === 'rankings' && (
              <Rankings
                key={`${targetApp.id} ${country}`}
                {...{ rankings, platform, country }}
                userAppId={targetApp.id}
                onOpen={openRanking}
                empty={
                  <NoKeywords
                    isDiscovering={isDiscovering}
                    onDiscover={storeAppId ? discover.mutate : null}
                  />
                }
              />
            )}
            {view === 'tracked' && (
              <>
                <TrackForm userId={userId} userAppId={targetApp.id} firstCountry={country} />
                <AppTrackedKeywordsMatrix
                  {...{ userId, tracked, builds }}
                  app={targetApp}
                  onOpenDetail={openTracked}
                />
              </>
            )}
            {view === 'find' && !storeAppId && (
              <NoKeywords isDiscovering={false} onDiscover={null} />
            )}
            {view === 'find' && storeAppId && (
              <QueryView
                query={ideas}
                loading={<Skeleton className="h-96" />}
                failure="The keyword ideas did not load"
                isEmpty={({ keywords }) => keywords.length === 0}
                empty={
                  <NoKeywords
                    isDiscovering={isDiscovering}
                    onDiscover={storeAppId ? discover.mutate : null}
                  />
                }
              >
                {({ keywords }) => (
                  <FindKeywordsLocal
                    ideas={keywords}
                    tracked={trackedIn(tracked, targetApp.id, country)}
                    competitors={competitors.filter(
                      (one) => normalizePlatform(one.competitor_platform) === platform,
                    )}
                    onAdd={tracking.mutateAsync}
                  />
                )}
              </QueryView>
            )}
          </>
        )}
      </QueryView>
      {detail && <KeywordTrackingDetailView detail={detail} onClose={() => setDetail(null)} />}
    </div>
  );
}

const withCount = (label: string, count: number) => (
  <>
    {label}
    {count > 0 && <span className="ml-1.5 text-muted tabular-nums">{count}</span>}
  </>
);

const trackedIn = (
  tracked: readonly TrackedKeyword[],
  userAppId: string,
  country: string,
): ReadonlySet<string> =>
  new Set(
    tracked
      .filter((row) => row.user_app_id === userAppId && row.country === country)
      .map(({ keyword }) => keyword),
  );

function DiscoveryProgress({ checked, total }: { checked: number; total: number }) {
  return (
    <div role="status" className="flex items-center gap-3 text-label text-muted">
      <Progress value={total > 0 ? (checked / total) * 100 : 0} className="w-40" />
      {total > 0
        ? `${checked} / ${total} terms searched. The store allows a few a minute, so this goes on for some minutes; you can leave.`
        : 'Gathering the terms that people could search for…'}
    </div>
  );
}

type NoKeywordsProps = { isDiscovering: boolean; onDiscover: (() => void) | null };

function NoKeywords({ isDiscovering, onDiscover }: NoKeywordsProps) {
  return (
    <EmptyState
      tone="plain"
      icon={Search}
      title={isDiscovering ? 'The first keywords are on their way' : 'No keywords yet'}
      description={
        onDiscover
          ? "The store's own search shows for which terms your app is found, and how hard they are."
          : 'They come with its page in the store, once it is published.'
      }
      action={
        !isDiscovering &&
        onDiscover && (
          <Button size="sm" onClick={() => onDiscover()}>
            Find keywords
          </Button>
        )
      }
    />
  );
}
