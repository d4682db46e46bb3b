/** Screens that only users of a private beta may open, and the marks beside names of services. */

import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { Database, ScanSearch } from 'lucide-react';
import {
  Apple,
  AppStore,
  GooglePlay,
  Meta,
  RevenueCat,
  TikTok,
} from '#renderer/ui/brand-marks.tsx';
import { cx } from '#renderer/ui/cx.ts';
import { supabase, useSession } from './session.ts';

/** The signed-in person's own, whichever workspace is active. */
export function useBetaFeatures() {
  const { sessionUserId, isLoading: isSessionLoading } = useSession();
  const query = useQuery({
    queryKey: ['beta-features', sessionUserId],
    queryFn: () => readFeatures(sessionUserId as string),
    enabled: sessionUserId !== null,
    staleTime: 0,
    placeholderData: keepPreviousData,
  });
  const { data, isFetching, isPlaceholderData } = query;
  const features = (sessionUserId && data) || [];
  const isWaiting = sessionUserId !== null && (isFetching || isPlaceholderData || !data);
  return {
    query,
    isLoading: isSessionLoading || isWaiting,
    hasFeature: (key: string) => features.includes(key),
  };
}

async function readFeatures(userId: string): Promise<string[]> {
  const reading = supabase.from('user_beta_features').select('feature_key').eq('user_id', userId);
  return (await reading).data.map((row) => row.feature_key);
}

export function SidebarBetaBadge({ className }: { className?: string }) {
  return <span className={cx('text-caption text-muted', className)}>Beta</span>;
}

const DATASET_MARKS: Readonly<Record<string, typeof AppStore>> = {
  revenuecat: RevenueCat,
  'asc-analytics': AppStore,
  'apple-ads': Apple,
  'google-play': GooglePlay,
  'meta-ads': Meta,
  'tiktok-ads': TikTok,
};

export function LocalDatasetIcon({ datasetId }: { datasetId: string }) {
  const Mark = DATASET_MARKS[datasetId];
  if (Mark) return <Mark className="size-4 shrink-0 rounded-[3px]" />;
  const Plain = datasetId === 'seo-growth' ? ScanSearch : Database;
  return <Plain aria-hidden className="size-4 shrink-0 text-muted" />;
}
