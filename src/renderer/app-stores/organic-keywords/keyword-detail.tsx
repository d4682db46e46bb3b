/** One keyword: where the app stands for it, how that has moved, and who comes first. */

import { lazy, Suspense } from 'react';
import type { StorePlatform } from '#common/store-platform.ts';
import { CountryFlag } from '#renderer/data/country-flag.tsx';
import { resolveTrendsAppId } from '#renderer/data/hosted-api/store-data.ts';
import { appTitle, normalizePlatform, type UserApp } from '#renderer/data/user-apps.ts';
import { formatRelativeTime } from '#renderer/ui/formatters.ts';
import {
  Sheet,
  SheetContent,
  SheetDescription,
  SheetHeader,
  SheetTitle,
} from '#renderer/ui/overlays/sheet.tsx';
import { QueryView } from '#renderer/ui/query-view.tsx';
import { DeltaBadge, Skeleton } from '#renderer/ui/states.tsx';
import type { KeywordRanking, TrackedKeyword } from '../keyword-store.ts';
import { StoreLabel } from '../local-keyword-tracker/marks.tsx';
import { RankedAppsList } from '../local-keyword-tracker/ranked-apps-list.tsx';
import { useKeywordTrend, useRankedApps } from './queries.ts';
import { difficultyTone, POPULARITY, ScoreRow } from './score-bar.tsx';

/** Brings the chart library along. */
const RankHistoryChart = lazy(() => import('../local-keyword-tracker/rank-history-chart.tsx'));

export type KeywordTrackingDetail = {
  keyword: string;
  country: string;
  platform: StorePlatform;
  /** The row of the owner's that the detail is about. */
  userAppId: string;
  /** Under which id the stores' searches know it; empty when they can't. */
  trendsAppId: string;
  appName: string;
  ranking: KeywordRanking | null;
  tracked: TrackedKeyword | null;
};

const isSame = (one: string | null, other: string | null) =>
  (one ?? '').toLowerCase() === (other ?? '').toLowerCase();

type Listed = { keyword: string; country: string | null; user_app_id: string | null };

const isSameTerm = (one: Listed, other: Listed) =>
  isSame(one.keyword, other.keyword) && isSame(one.country, other.country);

function detailOf(row: Listed, source: UserApp) {
  const platform = normalizePlatform(source.platform);
  return {
    keyword: row.keyword,
    country: row.country ?? 'us',
    platform,
    userAppId: source.id,
    trendsAppId: resolveTrendsAppId(source, platform),
    appName: appTitle(source),
  };
}

/** A keyword that is followed for no app is followed for this one too. */
export const detailFromRanking = (
  ranking: KeywordRanking,
  source: UserApp,
  tracked: readonly TrackedKeyword[],
): KeywordTrackingDetail => ({
  ...detailOf(ranking, source),
  ranking,
  tracked:
    tracked.find(
      (row) => isSameTerm(row, ranking) && (!row.user_app_id || row.user_app_id === source.id),
    ) ?? null,
});

/** `rankings` are those that the owner hasn't hidden. */
export const detailFromTracked = (
  tracked: TrackedKeyword,
  source: UserApp,
  rankings: readonly KeywordRanking[],
): KeywordTrackingDetail => ({
  ...detailOf(tracked, source),
  ranking:
    rankings.find(
      (row) =>
        isSameTerm(row, tracked) &&
        (!tracked.user_app_id || row.user_app_id === tracked.user_app_id),
    ) ?? null,
  tracked,
});

type KeywordTrackingDetailViewProps = { detail: KeywordTrackingDetail; onClose: () => void };

export function KeywordTrackingDetailView({ detail, onClose }: KeywordTrackingDetailViewProps) {
  const { keyword, country, platform, trendsAppId, appName, ranking } = detail;
  const trend = useKeywordTrend(trendsAppId, detail);
  const ranked = useRankedApps(detail);
  const { history = [], rankChange7d = null, lastQueriedAt = null } = trend.data ?? {};
  const rank = history.at(-1)?.rank ?? ranking?.rank ?? null;
  return (
    <Sheet open onOpenChange={(isOpen) => !isOpen && onClose()}>
      <SheetContent className="sm:max-w-xl">
        <SheetHeader>
          <SheetTitle>{keyword}</SheetTitle>
          <SheetDescription asChild>
            <div className="flex items-center gap-3">
              <span className="flex items-center gap-1.5">
                <CountryFlag code={country} />
                {country.toUpperCase()}
              </span>
              <StoreLabel platform={platform} />
              {lastQueriedAt && <span>checked {formatRelativeTime(lastQueriedAt)}</span>}
            </div>
          </SheetDescription>
        </SheetHeader>
        <div className="flex flex-col gap-5 px-5 pb-5">
          <div className="flex items-center gap-8">
            <div className="w-20 shrink-0">
              <p className="text-label text-muted">Your rank</p>
              <p className="flex items-center gap-2 text-figure tabular-nums">
                {rank === null ? '—' : `#${rank}`}
                {rankChange7d !== null && (
                  <DeltaBadge value={rankChange7d} size="sm" format={(places) => String(places)} />
                )}
              </p>
            </div>
            {ranking && (
              <div className="grid gap-1.5">
                <ScoreRow
                  label={<span title={POPULARITY.hint}>{POPULARITY.title}</span>}
                  value={ranking.volume_score}
                  tone="blue"
                />
                <ScoreRow
                  label="Difficulty"
                  value={ranking.difficulty}
                  tone={difficultyTone(ranking.difficulty)}
                />
                <ScoreRow label="Opportunity" value={ranking.opportunity} tone="green" />
              </div>
            )}
          </div>
          {history.filter((point) => point.rank !== null).length > 1 && (
            <Suspense fallback={<Skeleton className="h-45" />}>
              <RankHistoryChart
                row={{
                  keyword,
                  history: history.map((point) => ({
                    checkedAt: point.date,
                    rank: point.rank,
                    resultCount: null,
                  })),
                }}
              />
            </Suspense>
          )}
          <QueryView
            query={ranked}
            loading={<Skeleton className="h-60" />}
            failure="The store's search did not answer"
            dense
          >
            {(ranks) => (
              <RankedAppsList
                row={{
                  keyword,
                  platform,
                  appName,
                  appStoreId: trendsAppId,
                  rankedApps: ranks?.apps ?? [],
                }}
              />
            )}
          </QueryView>
        </div>
      </SheetContent>
    </Sheet>
  );
}
