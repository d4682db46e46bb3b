/** What customers write of the owner's apps, newest first, and the owner's answers. */

import { MessageSquareText } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { DesktopOverview } from '#bridge/sync.ts';
import { providerLabel } from '#common/providers.ts';
import { accountOfStore, platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { AddAppButton } from '#renderer/data/add-app-button.tsx';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import { type AppsQuery, normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { HeaderAppSelect } from '#renderer/ui/layout/header-pickers.tsx';
import { DashboardPageContent, PageMeta } from '#renderer/ui/layout/page.tsx';
import { type RefreshHandler, usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { VirtualList } from '#renderer/ui/layout/virtual-list.tsx';
import { PlatformSelect } from '#renderer/ui/platform-select.tsx';
import { QueryView, useLoadError } from '#renderer/ui/query-view.tsx';
import { EmptyState, InlineError, Skeleton } from '#renderer/ui/states.tsx';
import { isConnected } from '../local-data/sync-action.tsx';
import {
  type AppReview,
  type ReviewsResult,
  type ReviewsScope,
  reviewsRoute,
  useOwnedReviews,
} from './owned-reviews.ts';
import { ReviewReplyDialog } from './reply-dialog.tsx';
import { ReviewRow } from './review-row.tsx';
import { buildReviewsSourceDetail } from './review-rules.ts';

const ALL = 'all';

type ReviewsViewProps = {
  userId: string;
  overview: DesktopOverview;
  /** One row a store build. */
  apps: readonly UserApp[];
  appsQuery: AppsQuery;
  onConnect: (provider: string) => void;
  registerRefresh: (handler: RefreshHandler | null) => void;
};

export function ReviewsView({ appsQuery, apps: allApps, ...offered }: ReviewsViewProps) {
  const apps = allApps.filter((app) => app.store_app_id?.trim());
  return (
    <DashboardPageContent maxWidth="5xl" className="py-0">
      <QueryView
        query={appsQuery}
        loading={<FeedSkeleton />}
        failure="Your apps did not load"
        className="mt-6"
        isEmpty={() => apps.length === 0}
        empty={
          <EmptyState
            tone="plain"
            className="mt-6"
            icon={MessageSquareText}
            title="No apps in a store yet"
            description="Add an app that is in the App Store or on Google Play to read and answer its reviews here."
            action={<AddAppButton />}
          />
        }
      >
        {() => <StoreReviews apps={apps} {...offered} />}
      </QueryView>
    </DashboardPageContent>
  );
}

type StoreReviewsProps = Omit<ReviewsViewProps, 'appsQuery'>;

function StoreReviews({ userId, overview, apps, onConnect, registerRefresh }: StoreReviewsProps) {
  const stores = (['apple', 'google'] as const).filter((store) => apps.some(isIn(store)));
  const [chosenStore, setStore] = useKeptChoice<StorePlatform>('reviews store', 'apple');
  const platform = stores.includes(chosenStore) ? chosenStore : (stores[0] ?? 'apple');
  const ofStore = apps.filter(isIn(platform));
  const [chosenApp, setApp] = useKeptChoice(`reviews app ${platform}`, ALL);
  const app = ofStore.find(({ id }) => id === chosenApp);
  const scope: ReviewsScope = {
    userId,
    platform,
    apps: app ? [app] : ofStore,
    mode: reviewsRoute(overview, platform),
  };
  const query = useOwnedReviews(scope);
  const { data, refetch } = query;
  usePageHeaderExtension({
    inlineMeta: data && <PageMeta>{buildReviewsSourceDetail(platform, data)}</PageMeta>,
    extraActions: (
      <>
        <PlatformSelect size="sm" value={platform} options={stores} onChange={setStore} />
        {ofStore.length > 1 && (
          <HeaderAppSelect apps={ofStore} value={app?.id ?? ALL} onChange={setApp} />
        )}
      </>
    ),
  });
  useEffect(() => {
    registerRefresh(async () => {
      await refetch();
    });
    return () => registerRefresh(null);
  }, [registerRefresh, refetch]);

  const provider = accountOfStore(platform);
  const loadError = useLoadError(query);
  if (loadError && scope.mode === 'local' && !isConnected(provider, overview.connections)) {
    return (
      <EmptyState
        tone="plain"
        className="mt-6"
        icon={MessageSquareText}
        title="No reviews yet"
        description={`With your key of ${providerLabel(provider)}, what customers write appears here, and you can answer it.`}
        action={
          <Button size="sm" onClick={() => onConnect(provider)}>
            Connect {providerLabel(provider)}
          </Button>
        }
      />
    );
  }
  return (
    <QueryView
      query={query}
      loading={<FeedSkeleton />}
      failure="Your reviews did not load"
      className="mt-6"
      failureAction={() => (
        <Button variant="outline" size="sm" onClick={() => onConnect(provider)}>
          Check the connection
        </Button>
      )}
      isEmpty={({ reviews }) => reviews.length === 0}
      empty={
        <EmptyState
          tone="plain"
          className="mt-6"
          icon={MessageSquareText}
          title="No reviews yet"
          description={`What customers write on the ${platformLabel(platform)} appears here.`}
        />
      }
    >
      {(result) => (
        <ReviewFeed
          {...{ result, scope }}
          showApp={scope.apps.length > 1}
          isLoadingMore={query.isFetchingNextPage}
          onLoadMore={query.hasNextPage ? () => query.fetchNextPage() : null}
        />
      )}
    </QueryView>
  );
}

const isIn = (store: StorePlatform) => (app: UserApp) => normalizePlatform(app.platform) === store;

type ReviewFeedProps = {
  result: ReviewsResult;
  scope: ReviewsScope;
  showApp: boolean;
  isLoadingMore: boolean;
  /** Null at the end of the list. */
  onLoadMore: (() => void) | null;
};

function ReviewFeed({ result, scope, showApp, isLoadingMore, onLoadMore }: ReviewFeedProps) {
  const [answered, setAnswered] = useState<AppReview | null>(null);
  const { failedAppLoads, liveError } = result;
  const scopeId = scope.apps.map(({ id }) => id).join(' ');
  return (
    <>
      {liveError && (
        <InlineError className="justify-start pt-5">
          {failedAppLoads > 0
            ? `The reviews of ${failedAppLoads} of ${scope.apps.length} apps did not load: ${liveError}`
            : `The newest reviews are missing: ${liveError}`}
        </InlineError>
      )}
      <div key={scopeId} ref={showFromTop}>
        <VirtualList
          aria-label="Reviews"
          items={result.reviews}
          keyOf={({ app, id }) => `${app.id} ${id}`}
          estimatedHeight={128}
        >
          {(review) => <ReviewRow review={review} showApp={showApp} onReply={setAnswered} />}
        </VirtualList>
      </div>
      {onLoadMore && (
        <Button
          variant="outline"
          size="sm"
          disabled={isLoadingMore}
          onClick={onLoadMore}
          className="mx-auto mt-2 mb-8"
        >
          {isLoadingMore ? 'Loading…' : 'Older reviews'}
        </Button>
      )}
      <ReviewReplyDialog review={answered} scope={scope} onClose={() => setAnswered(null)} />
    </>
  );
}

/** Another app's or store's list would open where the one before was left. */
const showFromTop = (list: HTMLElement | null) => list?.closest('main')?.scrollTo(0, 0);

function FeedSkeleton() {
  return (
    <div role="status" aria-label="Loading…" className="divide-y divide-border">
      {[1, 2, 3, 4, 5].map((row) => (
        <div key={row} className="grid gap-2 py-5">
          <Skeleton className="h-4 w-56" />
          <Skeleton className="h-4 w-120 max-w-full" />
          <Skeleton className="h-3 w-40" />
        </div>
      ))}
    </div>
  );
}
