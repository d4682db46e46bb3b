/** Takes out of a briefing what asks its owner to connect what is connected. */

import type { DailyReport } from '#common/daily-report-schemas.ts';
import { keepSentences } from './kept-sentences.ts';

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

type Advised = Pick<DailyReport, 'highlights' | 'prioritizedActions' | 'briefingMarkdown'>;

export function withoutNeedlessConnecting<Report extends Advised>(
  report: Report,
  connected: readonly string[],
): Report {
  const names = connected.flatMap((provider) => NAMES[provider] ?? []).join('|');
  if (!names) return report;
  const advice = connectingTo(names);
  const isSound = (text: string) => !advice.test(text);
  const { highlights, prioritizedActions, briefingMarkdown } = report;
  return {
    ...report,
    highlights: highlights.filter(({ title, detail }) => isSound(title) && isSound(detail)),
    prioritizedActions: prioritizedActions.filter(({ action }) => isSound(action)),
    ...(briefingMarkdown && { briefingMarkdown: keepSentences(briefingMarkdown, isSound) }),
  };
}
