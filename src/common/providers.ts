/** Outside services by id: their names and those of what they offer. */

import type { ActionProviderId } from './action-types.ts';
import { capitalized } from './capitalized.ts';

export type DataMode = 'cloud' | 'local';

/** In the order of lists that go by provider. */
const PROVIDER_LABELS: Readonly<Record<string, string> & Record<ActionProviderId, string>> = {
  app_store_connect: 'App Store Connect',
  google_play: 'Google Play Console',
  apple_search_ads: 'Apple Search Ads',
  revenuecat: 'RevenueCat',
  superwall: 'Superwall',
  meta_ads: 'Meta Ads',
  tiktok_ads: 'TikTok Ads',
  dataforseo: 'DataForSEO',
  fal: 'fal.ai',
  elevenlabs: 'ElevenLabs',
  linear: 'Linear',
  github: 'GitHub',
  slack: 'Slack',
  notion: 'Notion',
  telegram: 'Telegram',
  email: 'Email',
  webhook: 'Webhook',
  cursor: 'Cursor',
  hermes: 'Hermes',
  openclaw: 'OpenClaw',
  asc_write: 'App Store Connect',
  google_play_write: 'Google Play',
  ugc: 'UGC',
};

/** The provider's name as users know it; an unknown provider keeps its id. */
export function providerLabel(provider: string): string {
  return Object.hasOwn(PROVIDER_LABELS, provider)
    ? (PROVIDER_LABELS[provider] ?? provider)
    : provider;
}

const ORDER = Object.keys(PROVIDER_LABELS);

/** For lists that go by provider; one without a name comes last. */
export function byProvider(one: { provider: string }, other: { provider: string }): number {
  const [first, second] = [one, other].map(({ provider }) => {
    const place = ORDER.indexOf(provider);
    return place < 0 ? ORDER.length : place;
  });
  return (first ?? 0) - (second ?? 0);
}

/** Those whose id isn't a word. */
const CAPABILITY_LABELS = new Map([
  ['seo', 'Search data'],
  ['ugc', 'Media generation'],
]);

export const capabilityLabel = (capability: string): string =>
  CAPABILITY_LABELS.get(capability) ?? capitalized(capability);

export type SyncTarget = { provider: string; capability: string };
