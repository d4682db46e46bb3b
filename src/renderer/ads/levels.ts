/** The ad networks, and what the figures of each can be split into. */

import { type AdsOrder, COSTLIEST_FIRST } from '#common/ads-order.ts';
import { useKeptChoice } from '#renderer/data/kept-choice.ts';
import type { SegmentedOption } from '#renderer/ui/controls.tsx';

export type AdsProvider = 'apple' | 'meta' | 'tiktok';

export type AdsLevel =
  'country' | 'campaign' | 'adgroup' | 'adset' | 'ad' | 'keyword' | 'search_term';

export const ADS_LEVELS: Readonly<Record<AdsProvider, readonly SegmentedOption<AdsLevel>[]>> = {
  apple: [
    { value: 'country', label: 'Countries' },
    { value: 'campaign', label: 'Campaigns' },
    { value: 'adgroup', label: 'Ad Groups' },
    { value: 'keyword', label: 'Keywords' },
    { value: 'search_term', label: 'Search Terms' },
  ],
  meta: [
    { value: 'campaign', label: 'Campaigns' },
    { value: 'adset', label: 'Ad Sets' },
    { value: 'ad', label: 'Ads' },
  ],
  tiktok: [
    { value: 'campaign', label: 'Campaigns' },
    { value: 'adgroup', label: 'Ad Groups' },
    { value: 'ad', label: 'Ads' },
  ],
};

/** The one chosen last, unless only another network has it. */
export function useAdsLevel(provider: AdsProvider): [AdsLevel, (level: AdsLevel) => void] {
  const [chosen, setLevel] = useKeptChoice<AdsLevel>('ads level', 'campaign');
  const isKnown = ADS_LEVELS[provider].some(({ value }) => value === chosen);
  return [isKnown ? chosen : 'campaign', setLevel];
}

/** Which columns a table has. */
export type AdsLayout = 'country' | 'apple' | 'network';

export function adsLayoutOf(provider: AdsProvider, level: AdsLevel): AdsLayout {
  if (provider !== 'apple') return 'network';
  return level === 'country' ? 'country' : 'apple';
}

/** By a column that the table has: another layout has others. */
export const useAdsOrder = (provider: AdsProvider, level: AdsLevel) =>
  useKeptChoice<AdsOrder>(`ads order ${adsLayoutOf(provider, level)}`, COSTLIEST_FIRST);

/** Keywords and TikTok's ad groups bid. */
export function budgetTitle(provider: AdsProvider, level: AdsLevel): string {
  if (provider === 'apple') return level === 'campaign' ? 'Daily budget' : 'Max CPT';
  return provider === 'tiktok' && level === 'adgroup' ? 'Bid' : 'Daily budget';
}

/** Meta counts whatever a campaign is for. */
export const resultsTitle = (provider: AdsProvider) =>
  provider === 'meta' ? 'Results' : 'Installs';
