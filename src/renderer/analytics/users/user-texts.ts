/** What a user is called, where they are, and how they stand with the app. */

import type { AnalyticsUser } from '#common/analytics.ts';
import { capitalized } from '#common/capitalized.ts';
import type { StatusTone } from '#renderer/ui/states.tsx';
import { countryName, shortId } from '../figures.ts';
import { deviceName } from '../labels.ts';

export const nameOf = ({ alias, appUserId, installId }: AnalyticsUser): string =>
  alias || appUserId || shortId(installId);

/** The same face wherever the user appears. */
export const seedOf = ({ alias, installId }: AnalyticsUser): string => alias || installId;

type Place = Pick<AnalyticsUser, 'country' | 'region' | 'city'>;

export function placeOf({ country, region, city }: Place): { primary: string; secondary?: string } {
  const name = countryName(country) ?? '';
  if (city) {
    const secondary = [region, name].filter(Boolean).join(', ');
    return { primary: city, ...(secondary && { secondary }) };
  }
  if (region) return { primary: region, ...(name && { secondary: name }) };
  return { primary: name || 'Unknown' };
}

const PLATFORM_NAMES = { ios: 'iOS', android: 'Android' };

export function deviceText({
  deviceModel,
  platform,
}: Pick<AnalyticsUser, 'deviceModel' | 'platform'>): string {
  const known = deviceModel && deviceName(deviceModel);
  // Android devices have no other name than their model's.
  const own = platform === 'android' ? deviceModel : null;
  return known || own || (platform ? PLATFORM_NAMES[platform] : '—');
}

export const platformName = (platform: AnalyticsUser['platform']): string | null =>
  platform && PLATFORM_NAMES[platform];

const STATUS_TONES: Readonly<Record<string, StatusTone>> = {
  trial: 'info',
  paid: 'success',
  refunded: 'warning',
};

export const statusOf = (status: string): { text: string; tone: StatusTone } => ({
  text: capitalized(status || 'free'),
  tone: STATUS_TONES[status] ?? 'muted',
});

const SALE_KINDS: Readonly<Record<string, string>> = {
  initial_purchase: 'First purchase',
  trial_conversion: 'Trial converted',
  renewal: 'Renewal',
  refund: 'Refund',
};

export const saleKindLabel = (kind: string): string => SALE_KINDS[kind] ?? kind;
