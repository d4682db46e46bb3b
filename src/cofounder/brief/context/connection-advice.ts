/** Finds what asks the owner of a briefing to connect what is connected. */

import { sentencesOf } from './kept-sentences.ts';

/** How briefings call what lies behind an integration. */
const NAMES: Readonly<Record<string, string>> = {
  asc_write: 'app store connect|asc',
  google_play_write: 'google play|play console',
  apple_search_ads: 'apple (?:search )?ads',
  revenuecat: 'revenuecat',
  superwall: 'superwall',
  meta_ads: 'meta ads',
  tiktok_ads: 'tiktok ads',
  slack: 'slack',
  telegram: 'telegram',
  github: 'github',
  linear: 'linear',
  notion: 'notion',
};

/**
 * "Connect Slack", "connecting your app to Slack" and "connect Telegram or Slack". "App Store Connect" is
 * a name, to connect again may be right, and one connects with people, too.
 */
export const connectingTo = (names: string): RegExp =>
  new RegExp(
    `(?<!app store |re-)\\bconnect(?:ing)? (?:(?!with\\b)[\\w'’]+,? ){0,4}?(?:${names})\\b`,
    'i',
  );

export function findNeedlessConnecting(text: string, connected: readonly string[]): string[] {
  const names = connected.flatMap((provider) => NAMES[provider] ?? []).join('|');
  const advice = connectingTo(names);
  return names ? sentencesOf(text).filter((sentence) => advice.test(sentence)) : [];
}

export const describeNeedlessConnecting = (sentences: readonly string[]): string =>
  `These sentences ask the owner to connect what is connected: ${sentences.map((sentence) => `"${sentence}"`).join('; ')}. Leave that advice out.`;
