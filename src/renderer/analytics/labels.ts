/** The names of what the analytics services tell by key. */

import type { AnalyticsDimension } from '#common/analytics.ts';
import { countryText } from './figures.ts';

const DIMENSION_LABELS: Readonly<Record<AnalyticsDimension, string>> = {
  source: 'Source',
  campaign: 'Campaign',
  keyword: 'Keyword',
  adgroup: 'Ad group',
  country: 'Country',
  region: 'Region',
  city: 'City',
  device: 'Device',
  version: 'App version',
  screen: 'Screen',
  entry: 'Entry screen',
  exit: 'Exit screen',
};

export const dimensionLabel = (dimension: AnalyticsDimension): string =>
  DIMENSION_LABELS[dimension];

const SOURCE_LABELS: Readonly<Record<string, string>> = {
  organic: 'Organic',
  apple_search_ads: 'Apple Search Ads',
  google_play: 'Google Play',
  smart_link: 'Smart link',
  campaign_link: 'Campaign link',
  referrer: 'Referrer',
  tiktok_ads: 'TikTok Ads',
  meta_ads: 'Meta Ads',
  google_ads: 'Google Ads',
};

export const CHANNELS = [
  { value: 'apple_ads', label: 'Apple Ads' },
  { value: 'tiktok_ads', label: 'TikTok Ads' },
  { value: 'meta_ads', label: 'Meta Ads' },
  { value: 'google_ads', label: 'Google Ads' },
  { value: 'tiktok', label: 'TikTok' },
  { value: 'instagram', label: 'Instagram' },
  { value: 'facebook', label: 'Facebook' },
  { value: 'youtube', label: 'YouTube' },
  { value: 'x', label: 'X' },
  { value: 'reddit', label: 'Reddit' },
] as const;

export const channelLabel = (id: string | null | undefined): string | undefined =>
  CHANNELS.find(({ value }) => value === id)?.label;

/** What each ad network adds to the address of a link. */
export const CLICK_ID_PARAM: Readonly<Record<string, string>> = {
  tiktok_ads: 'ttclid',
  meta_ads: 'fbclid',
  google_ads: 'gclid',
};

/** By Apple's identifiers; Android devices bear their makers' names already. */
const DEVICE_NAMES: Readonly<Record<string, string>> = Object.fromEntries(
  (
    'iPhone12,1 iPhone 11|iPhone12,3 iPhone 11 Pro|iPhone12,5 iPhone 11 Pro Max|' +
    'iPhone12,8 iPhone SE (2nd gen.)|iPhone13,1 iPhone 12 mini|iPhone13,2 iPhone 12|' +
    'iPhone13,3 iPhone 12 Pro|iPhone13,4 iPhone 12 Pro Max|iPhone14,2 iPhone 13 Pro|' +
    'iPhone14,3 iPhone 13 Pro Max|iPhone14,4 iPhone 13 mini|iPhone14,5 iPhone 13|' +
    'iPhone14,6 iPhone SE (3rd gen.)|iPhone14,7 iPhone 14|iPhone14,8 iPhone 14 Plus|' +
    'iPhone15,2 iPhone 14 Pro|iPhone15,3 iPhone 14 Pro Max|iPhone15,4 iPhone 15|' +
    'iPhone15,5 iPhone 15 Plus|iPhone16,1 iPhone 15 Pro|iPhone16,2 iPhone 15 Pro Max|' +
    'iPhone17,1 iPhone 16 Pro|iPhone17,2 iPhone 16 Pro Max|iPhone17,3 iPhone 16|' +
    'iPhone17,4 iPhone 16 Plus|iPhone17,5 iPhone 16e|iPhone18,1 iPhone 17 Pro|' +
    'iPhone18,2 iPhone 17 Pro Max|iPhone18,3 iPhone 17|iPhone18,4 iPhone Air|' +
    'iPhone18,5 iPhone 17e|iPhone19,2 iPhone 18 Pro|iPhone19,3 iPhone 18 Pro Max|' +
    // With and without a mobile network.
    'iPad12,1 iPad (9th gen.)|iPad12,2 iPad (9th gen.)|iPad13,18 iPad (10th gen.)|' +
    'iPad13,19 iPad (10th gen.)|iPad15,7 iPad (A16)|iPad15,8 iPad (A16)|' +
    'iPad13,1 iPad Air (4th gen.)|iPad13,2 iPad Air (4th gen.)|iPad13,16 iPad Air (5th gen.)|' +
    'iPad13,17 iPad Air (5th gen.)|iPad14,8 iPad Air 11″ (M2)|iPad14,9 iPad Air 11″ (M2)|' +
    'iPad14,10 iPad Air 13″ (M2)|iPad14,11 iPad Air 13″ (M2)|iPad15,3 iPad Air 11″ (M3)|' +
    'iPad15,4 iPad Air 11″ (M3)|iPad15,5 iPad Air 13″ (M3)|iPad15,6 iPad Air 13″ (M3)|' +
    'iPad14,1 iPad mini (6th gen.)|iPad14,2 iPad mini (6th gen.)|iPad16,1 iPad mini (A17 Pro)|' +
    'iPad16,2 iPad mini (A17 Pro)|iPad14,3 iPad Pro 11″ (4th gen.)|' +
    'iPad14,4 iPad Pro 11″ (4th gen.)|iPad14,5 iPad Pro 12.9″ (6th gen.)|' +
    'iPad14,6 iPad Pro 12.9″ (6th gen.)|iPad16,3 iPad Pro 11″ (M4)|iPad16,4 iPad Pro 11″ (M4)|' +
    'iPad16,5 iPad Pro 13″ (M4)|iPad16,6 iPad Pro 13″ (M4)|iPad17,1 iPad Pro 11″ (M5)|' +
    'iPad17,2 iPad Pro 11″ (M5)|iPad17,3 iPad Pro 13″ (M5)|iPad17,4 iPad Pro 13″ (M5)'
  )
    .split('|')
    .map((entry) => {
      const at = entry.indexOf(' ');
      return [entry.slice(0, at), entry.slice(at + 1)];
    }),
);

/** Apple's next devices are known by their kind. */
export function deviceName(model: string): string | undefined {
  const [kind] = /^(iPhone|iPad)(?=\d)/.exec(model) ?? [];
  return DEVICE_NAMES[model] ?? (kind && `${kind} (${model})`);
}

const WITHOUT_KEY: Readonly<Partial<Record<AnalyticsDimension, string>>> = {
  source: 'Unattributed',
  campaign: 'No campaign',
};

/** A muted one stands for what isn't known. */
export function rowLabel(
  dimension: AnalyticsDimension,
  key: string | null | undefined,
): { text: string; muted: boolean } {
  if (!key) return { text: WITHOUT_KEY[dimension] ?? 'Unknown', muted: true };
  const texts: Partial<Record<AnalyticsDimension, () => string | undefined>> = {
    source: () => SOURCE_LABELS[key],
    country: () => countryText(key),
    keyword: () => `Keyword ${key}`,
    device: () => deviceName(key),
  };
  return { text: texts[dimension]?.() ?? key, muted: false };
}
