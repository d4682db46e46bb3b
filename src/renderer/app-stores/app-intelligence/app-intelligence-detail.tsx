/** One app of a store, anybody's: its page there, its keywords, ranks and reviews, and the apps beside it. */

import { ExternalLink } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { rounded } from '#common/rounded.ts';
import { CountryCombobox, countryDisplayName } from '#renderer/data/countries.tsx';
import { saveReport } from '#renderer/data/hosted-api/reports.ts';
import { appExplorerPlatform } from '#renderer/data/hosted-api/store-data.ts';
import { LanguageChipsPreview } from '#renderer/data/language-chips.tsx';
import { sizedStoreImageUrl } from '#renderer/data/store-links.ts';
import type { UserApp } from '#renderer/data/user-apps.ts';
import { Button } from '#renderer/ui/controls.tsx';
import { Failure } from '#renderer/ui/failure.tsx';
import {
  formatBytes,
  formatCompact,
  formatDateLong,
  formatNumber,
  formatShortUsd,
} from '#renderer/ui/formatters.ts';
import { Properties } from '#renderer/ui/layout/bar.tsx';
import { useSetBreadcrumb } from '#renderer/ui/layout/breadcrumb.ts';
import { DataTable } from '#renderer/ui/layout/data-table.tsx';
import { DashboardPageContent } from '#renderer/ui/layout/page.tsx';
import { usePageHeaderExtension } from '#renderer/ui/layout/page-header.tsx';
import { DashboardSection } from '#renderer/ui/layout/panel.tsx';
import { Table } from '#renderer/ui/layout/table.tsx';
import { Tabs, TabsContent, TabsList, TabsTrigger } from '#renderer/ui/layout/tabs.tsx';
import { KpiTile, MetricStrip } from '#renderer/ui/layout/tiles.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { Spinner } from '#renderer/ui/spinner.tsx';
import { EmptyState, Skeleton } from '#renderer/ui/states.tsx';
import { AppGlobe } from '../app-globe.tsx';
import { useSimilarApps } from '../competitors/queries.ts';
import type { SimilarApp } from '../competitors/similar-apps.ts';
import { Stars } from '../competitors/stars.tsx';
import { AppPicture, RankSquare } from '../local-keyword-tracker/marks.tsx';
import { difficultyTone, POPULARITY, ScoreBar } from '../organic-keywords/score-bar.tsx';
import {
  useAppIntelligence,
  useAppKeywords,
  useChartRanks,
  useRecordedVisit,
  useReportChange,
  useSavedReports,
} from './queries.ts';
import { Rankings } from './rankings.tsx';
import { Reviews } from './reviews.tsx';
import { isReportOf, type ShownApp, shownApp, summaryOfRanks } from './shown-app.ts';

/** What the app advertises. */
export type AppAds = {
  inShort: (app: { appId: string; country: string; onViewAds: () => void }) => ReactNode;
  all: (app: { appId: string; country: string }) => ReactNode;
};

type AppIntelligenceDetailProps = {
  /** The store's. */
  appId: string;
  userId: string;
  /** All builds of the user's own apps. */
  apps: readonly UserApp[];
  ads: AppAds;
  onBack: () => void;
  onOpenApp: (appId: string) => void;
};

export function AppIntelligenceDetail({
  appId,
  userId,
  apps,
  ads,
  onBack,
  onOpenApp,
}: AppIntelligenceDetailProps) {
  const [country, setCountry] = useState('us');
  const query = useAppIntelligence(appId, country);
  const reports = useSavedReports(userId);
  const app = query.data ? shownApp(query.data.intelligence, query.data.metadata) : null;
  const platform = appExplorerPlatform(appId);
  useRecordedVisit(
    app?.title
      ? {
          appId,
          platform,
          title: app.title,
          developer: app.developer,
          iconUrl: app.icon,
          country,
        }
      : null,
  );
  const save = useReportChange(async () => {
    if (!query.data || !app?.title) return;
    const { title, developer, icon } = app;
    await saveReport(
      userId,
      'app_intelligence',
      title,
      { appId, country },
      {
        appId,
        savedAt: new Date().toISOString(),
        app: { id: appId, title, developer, iconUrl: icon, icon },
        market: query.data.intelligence.market ?? null,
        metadata: query.data.metadata?.metadata ?? null,
      },
      apps.find(({ app_id, store_app_id }) => String(app_id) === appId || store_app_id === appId)
        ?.id ?? null,
    );
  });
  const isSaved = reports.data?.some((report) => isReportOf(report, appId)) ?? true;
  useTrail(app?.title ?? 'Loading…', onBack);
  usePageHeaderExtension({
    onRefresh: async () => {
      await query.refetch();
    },
    extraActions: (
      <>
        <CountryCombobox value={country} onValueChange={(code) => setCountry(code || 'us')} />
        {!isSaved && (
          <Button
            variant="outline"
            size="sm"
            disabled={!app}
            isBusy={save.isPending}
            onClick={() => save.mutate(undefined)}
          >
            {save.isPending ? 'Saving…' : 'Save Report'}
          </Button>
        )}
      </>
    ),
  });
  return (
    <>
      <Failure error={save.error} what="The report wasn't saved" className="mx-6 mt-4" />
      <QueryView
        query={query}
        loading={<ListingPlaceholder />}
        failure="The store did not show this app"
        className="m-6"
      >
        {() =>
          app && (
            <Detail
              key={country}
              {...{ app, appId, country, ads, onOpenApp }}
              isApple={platform === 'apple'}
            />
          )
        }
      </QueryView>
    </>
  );
}

function useTrail(title: string, onBack: () => void): void {
  const setBreadcrumb = useSetBreadcrumb();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the way back is always the same
  useEffect(() => {
    setBreadcrumb([{ label: 'App Intelligence', onClick: onBack }, { label: title }]);
    return () => setBreadcrumb(null);
  }, [title, setBreadcrumb]);
}

const ListingPlaceholder = () => (
  <DashboardPageContent maxWidth="5xl">
    <Skeleton className="h-14" />
    <Skeleton className="h-20" />
    <Skeleton className="h-60" />
  </DashboardPageContent>
);

type DetailProps = {
  app: ShownApp;
  appId: string;
  country: string;
  ads: AppAds;
  /** Google Play shows nobody its charts by country, or its reviews. */
  isApple: boolean;
  onOpenApp: (appId: string) => void;
};

function Detail({ app, appId, country, ads, isApple, onOpenApp }: DetailProps) {
  const [tab, setTab] = useState('overview');
  return (
    <Tabs value={tab} onValueChange={setTab} className="gap-0">
      <TabsList variant="line" className="w-full">
        <TabsTrigger value="overview">Overview</TabsTrigger>
        <TabsTrigger value="keywords">Keywords</TabsTrigger>
        {isApple && <TabsTrigger value="ranks">Chart ranks</TabsTrigger>}
        {isApple && <TabsTrigger value="reviews">Reviews</TabsTrigger>}
        <TabsTrigger value="ads">Ads</TabsTrigger>
        <TabsTrigger value="similar">Similar apps</TabsTrigger>
      </TabsList>
      <Page value="overview">
        <Overview app={app}>
          {ads.inShort({ appId, country, onViewAds: () => setTab('ads') })}
        </Overview>
      </Page>
      <Page value="keywords">
        <Keywords {...{ appId, country }} />
      </Page>
      <Page value="ranks">
        <ChartRanks appId={appId} />
      </Page>
      <Page value="reviews">
        <Reviews storeAppId={appId} country={country} />
      </Page>
      <Page value="ads">{ads.all({ appId, country })}</Page>
      <Page value="similar">
        <SimilarApps {...{ appId, country, onOpenApp }} listed={app.similar} />
      </Page>
    </Tabs>
  );
}

const Page = ({ value, children }: { value: string; children: ReactNode }) => (
  <TabsContent value={value} className="-outline-offset-2">
    <DashboardPageContent maxWidth="5xl">{children}</DashboardPageContent>
  </TabsContent>
);

const SCREENSHOT_PIXELS = 600;

function Overview({ app, children }: { app: ShownApp; children: ReactNode }) {
  const { rating, positiveSentiment, purchases, screenshots, url, description } = app;
  return (
    <>
      <header className="flex items-center gap-4">
        <AppPicture src={app.icon} className="size-14 rounded-panel" />
        <div className="grid min-w-0 flex-1">
          <h2 className="truncate text-headline">{app.title}</h2>
          <p className="truncate text-muted">{app.developer}</p>
        </div>
        {url && (
          <Button asChild variant="ghost" size="sm">
            <a href={url}>
              In the store
              <ExternalLink aria-hidden />
            </a>
          </Button>
        )}
      </header>
      <MetricStrip>
        <KpiTile
          label="Rating"
          value={formatNumber(rating, 1)}
          meta={rating !== null && <Stars rating={rounded(rating, 1)} />}
        />
        <KpiTile label="Ratings" value={formatCompact(app.ratings)} />
        <KpiTile
          label="Downloads"
          value={formatCompact(app.downloads)}
          meta="Estimated per month"
        />
        <KpiTile
          label="Revenue"
          value={app.revenueUsd === null ? '—' : formatShortUsd(app.revenueUsd)}
          meta={
            positiveSentiment === null
              ? 'Sentiment not available'
              : `${positiveSentiment}% positive sentiment`
          }
        />
      </MetricStrip>
      {screenshots.length > 0 && (
        <ul aria-label="Screenshots" className="flex gap-3 overflow-x-auto pb-1">
          {screenshots.map((address) => (
            <li key={address} className="shrink-0">
              <img
                src={sizedStoreImageUrl(address, SCREENSHOT_PIXELS)}
                alt=""
                loading="lazy"
                referrerPolicy="no-referrer"
                className="h-72 rounded-panel border border-border"
              />
            </li>
          ))}
        </ul>
      )}
      {children}
      <div className="grid grid-cols-[minmax(0,1fr)_20rem] items-start gap-8">
        <DashboardSection title="Description">
          <p className="max-w-prose wrap-anywhere whitespace-pre-line text-muted">
            {description ?? 'The store shows none.'}
          </p>
        </DashboardSection>
        <div className="grid gap-6">
          <DashboardSection title="Facts">
            <Properties values={factsOf(app)} />
          </DashboardSection>
          {purchases.length > 0 && (
            <DashboardSection title="In-app purchases">
              <Properties values={purchases.map(({ name, price }) => [name, price ?? '—'])} />
            </DashboardSection>
          )}
        </div>
      </div>
    </>
  );
}

const factsOf = (app: ShownApp): [string, ReactNode][] => [
  ['Category', app.category ?? '—'],
  ['Price', app.price ?? '—'],
  ['Released', formatDateLong(app.releasedAt)],
  ['Updated', formatDateLong(app.updatedAt)],
  [
    'Languages',
    app.languages.length > 0 ? (
      <LanguageChipsPreview key="languages" langs={app.languages} maxVisible={3} />
    ) : (
      '—'
    ),
  ],
  ['Size', app.sizeBytes === null ? '—' : formatBytes(app.sizeBytes)],
  ['Age', app.contentRating ?? '—'],
  ['Needs', app.minimumOs ?? '—'],
  ['Top countries', app.topCountries.map(countryDisplayName).join(', ') || '—'],
];

function Keywords({ appId, country }: { appId: string; country: string }) {
  const keywords = useAppKeywords(appId, country);
  const isSearching = keywords.data?.discovering === true;
  return (
    <QueryView
      query={keywords}
      failure="The keywords did not load"
      isEmpty={(found) => found.keywords.length === 0}
      empty={
        <EmptyState
          tone="plain"
          title={isSearching ? 'The first keywords are on their way' : 'No keywords found'}
          description={
            isSearching
              ? 'The store is being searched for what this app ranks for. That takes some minutes.'
              : 'Nobody knows yet for which terms this app ranks.'
          }
        />
      }
    >
      {(found) => (
        <>
          {isSearching && (
            <p role="status" className="flex items-center gap-2 text-label text-muted">
              <Spinner />
              {found.checked} / {found.total} terms searched
            </p>
          )}
          <Table aria-label="Keywords">
            <DataTable
              columns={[
                {
                  title: 'Rank',
                  className: 'w-0',
                  cell: ({ rank }) => (rank === null ? '—' : <RankSquare rank={rank} />),
                },
                {
                  title: 'Keyword',
                  cell: ({ keyword }) => <span className="text-body font-medium">{keyword}</span>,
                },
                {
                  ...POPULARITY,
                  cell: ({ volumeScore }) =>
                    volumeScore === null ? '—' : <ScoreBar value={volumeScore} />,
                },
                {
                  title: 'Difficulty',
                  cell: ({ difficulty }) =>
                    difficulty === null ? (
                      '—'
                    ) : (
                      <ScoreBar value={difficulty} tone={difficultyTone(difficulty)} />
                    ),
                },
              ]}
              rows={found.keywords.toSorted(
                (one, other) => (one.rank ?? Infinity) - (other.rank ?? Infinity),
              )}
              keyOf={({ keyword }) => keyword}
            />
          </Table>
        </>
      )}
    </QueryView>
  );
}

function ChartRanks({ appId }: { appId: string }) {
  const { data } = useChartRanks(appId);
  const rankings = data?.rankings ?? [];
  const { best, average, moves, leading } = summaryOfRanks(rankings);
  return (
    <div className="grid grid-cols-[minmax(0,1fr)_20rem] items-start gap-8">
      <Rankings storeAppId={appId} />
      {rankings.length > 0 && (
        <div className="grid gap-4">
          <AppGlobe countries={rankings} />
          <Properties
            values={[
              ['Best', best ? `${best.country} #${best.rank}` : '—'],
              ['On average', average === null ? '—' : `#${average}`],
              ['Leading', leading.map(({ country }) => country).join(', ')],
              ['Since yesterday', moves ? `${moves.improving} up, ${moves.declining} down` : '—'],
            ]}
          />
        </div>
      )}
    </div>
  );
}

type SimilarAppsProps = Pick<DetailProps, 'appId' | 'country' | 'onOpenApp'> & {
  /** Those that came with the listing; the store is asked again only when none did. */
  listed: readonly SimilarApp[];
};

function SimilarApps({ appId, country, listed, onOpenApp }: SimilarAppsProps) {
  const place = { platform: appExplorerPlatform(appId), country };
  const found = useSimilarApps(listed.length > 0 ? '' : appId, place);
  if (listed.length > 0) return <SimilarTable apps={listed} onOpenApp={onOpenApp} />;
  return (
    <QueryView
      query={found}
      loading={<Skeleton className="h-60" />}
      isEmpty={(apps) => apps.length === 0}
      empty={<EmptyState tone="plain" title="The store shows none beside it just now" />}
    >
      {(apps) => <SimilarTable apps={apps} onOpenApp={onOpenApp} />}
    </QueryView>
  );
}

type SimilarTableProps = Pick<DetailProps, 'onOpenApp'> & { apps: readonly SimilarApp[] };

function SimilarTable({ apps, onOpenApp }: SimilarTableProps) {
  return (
    <Table aria-label="Similar apps">
      <DataTable
        columns={[
          {
            title: 'App',
            cell: ({ title, developer, iconUrl }) => (
              <span className="flex items-center gap-2.5">
                <AppPicture src={iconUrl} className="size-7" />
                <span className="grid min-w-0">
                  <span className="truncate text-body font-medium">{title}</span>
                  <span className="truncate text-muted">{developer}</span>
                </span>
              </span>
            ),
          },
          { title: 'Rating', numeric: true, cell: ({ rating }) => formatNumber(rating, 1) },
          {
            title: 'Ratings',
            numeric: true,
            cell: ({ reviewsCount }) => formatCompact(reviewsCount),
          },
        ]}
        rows={apps}
        keyOf={({ storeId }) => storeId}
        onOpen={({ storeId }) => onOpenApp(storeId)}
      />
    </Table>
  );
}
