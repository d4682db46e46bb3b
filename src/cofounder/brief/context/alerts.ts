/** What an owner must know before anything else, whatever a model makes of the day. */

import { counted } from '#common/counted.ts';
import type { BriefAlert, Retention } from '#common/daily-report-schemas.ts';
import { daysInWords, spanInWords } from '#common/day-span.ts';
import { grouped } from '#common/figures.ts';
import { clipText } from '#common/short-text.ts';
import { platformLabel } from '#common/store-platform.ts';
import { tellsOf } from './briefing-validators.ts';
import { haveStopped } from './loaders/figure-notes.ts';
import type { StoreFigures } from './loaders/store-figures.ts';
import { section } from './owner-conversations.ts';
import type { ReviewCrisis } from './review-crisis.ts';

export type Alert = BriefAlert & {
  isToldBy: (headline: string) => boolean;
};

/** One of each. */
const wordsOf =
  (...words: readonly RegExp[]) =>
  (headline: string) =>
    words.every((word) => word.test(headline));

/** By so many per cent, from one week to the next, of at least so many downloads. */
const SLUMP_PCT = -30;
const SLUMP_MIN_DOWNLOADS = 50;

const MAX_QUOTE_CHARS = 200;

const isAboutData = wordsOf(
  /\b(?:figures|data|numbers)\b/i,
  /\b(?:end|ended|stopp?\w*|missing|late|old|stale|unread|without|no|not)\b/i,
);

/** The worst first. */
export function alertsOf({
  crisis,
  retention,
  stores,
  staleFigures,
  unchangedSince = null,
}: {
  crisis: ReviewCrisis | null;
  retention: Pick<Retention, 'churnCrisisSeverity' | 'churnCrisisSummary'> | null;
  stores: readonly StoreFigures[];
  staleFigures: readonly BriefAlert[];
  /** Null when there are new figures. */
  unchangedSince?: string | null;
}): Alert[] {
  const still = unchangedSince === null ? '' : 'still ';
  const unread = stores.flatMap(unreadAlerts);
  const ofSources = staleFigures.map((note) => ({ ...note, isToldBy: isAboutData }));
  return [
    ...(crisis?.isCrisis ? [reviewAlert(crisis)] : []),
    ...churnAlerts(retention, still),
    ...stores.flatMap((store) => slumpAlerts(store, still)),
    // Why there is nothing new comes before that there is nothing new.
    ...(unchangedSince === null
      ? [...unread, ...ofSources]
      : [...ofSources, unchangedAlert(unchangedSince), ...unread]),
  ];
}

const unchangedAlert = (since: string): Alert => ({
  title: `No new figures since ${since}`,
  detail: 'All that the last briefing said of your figures still holds.',
  isToldBy: wordsOf(/\b(?:no|nothing) (?:new|newer)\b/i),
});

const isAboutBadReviews = wordsOf(
  /\b(?:reviews?|ratings?|stars?)\b/i,
  /\b(?:(?:one|1)[- ]star|crisis|wave|angry|bad (?:reviews?|ratings?))\b/i,
);

function reviewAlert(crisis: ReviewCrisis): Alert {
  const { reviewCount24h: all, oneStarCount24h: bad, affectedVersions: versions } = crisis;
  const [example] = crisis.examples;
  const quote = [example?.title, example?.body].filter(Boolean).join(': ');
  const told = [
    versions.length > 0 && `Version${versions.length > 1 ? 's' : ''} ${versions.join(', ')}.`,
    quote && `“${clipText(quote, MAX_QUOTE_CHARS)}”`,
  ];
  return {
    title: `${bad} of ${counted(all, 'review')} in 24 hours gave one star`,
    detail: told.filter(Boolean).join(' '),
    isUrgent: true,
    isToldBy: (headline) =>
      isAboutBadReviews(headline) ||
      crisis.examples.some(({ title }) => title && tellsOf(headline, title)),
  };
}

/** On a day without new figures an old change is told as one that lasts. */
type Still = '' | 'still ';

const LASTS = /\b(?:still|since|remains?|keeps?|continues?)\b/i;

function churnAlerts(
  retention: Parameters<typeof alertsOf>[0]['retention'],
  still: Still,
): Alert[] {
  const { churnCrisisSeverity: severity, churnCrisisSummary: detail } = retention ?? {};
  if (!severity || !detail) return [];
  return [
    {
      title: `Subscribers are ${still}leaving much faster than usual`,
      detail,
      isUrgent: true,
      isToldBy: wordsOf(
        /\b(?:churn|subscribers?|cancel\w*)\b/i,
        /\b(?:churn|leav\w*|lost|los\w+|cancel\w*)\b/i,
        ...(still ? [LASTS] : []),
      ),
    },
  ];
}

function slumpAlerts({ platform, metrics }: StoreFigures, still: Still): Alert[] {
  const { downloads7d: now, deltaDownloadsPct: change, downloadsWeek: week } = metrics ?? {};
  if (!week || now == null || change == null || haveStopped(week.to)) return [];
  const before = now / (1 + change / 100);
  if (change > SLUMP_PCT || before < SLUMP_MIN_DOWNLOADS) return [];
  const store = platformLabel(platform);
  return [
    {
      title: `${store} downloads are ${still}down ${Math.abs(Math.round(change))}%`,
      detail: `${grouped(now)} in 7 days, ${spanInWords(week)}.`,
      isUrgent: true,
      isToldBy: wordsOf(
        /\b(?:downloads?|installs?)\b/i,
        /\b(?:down|fell|fall\w*|dropp?\w*|lost|los\w+|halved|slump\w*)\b/i,
        ...(still ? [LASTS] : []),
      ),
    },
  ];
}

/** A fall can't be seen in a week that lacks some of its days. */
function unreadAlerts({ platform, metrics }: StoreFigures): Alert[] {
  const { downloadsWeek: week, downloadsMonth: month } = metrics ?? {};
  const unread = (month?.series ?? []).flatMap(({ date, value }) =>
    value === null && week && date >= week.from ? date : [],
  );
  if (!week || unread.length === 0) return [];
  return [
    {
      title: `${platformLabel(platform)} downloads of ${daysInWords(unread)} could not be read`,
      detail: "The week's sum is without them, so nobody can tell whether it rose or fell.",
      isToldBy: isAboutData,
    },
  ];
}

/**
 * The model's headline stays when it tells of any of them itself; beside something urgent, of that. One that
 * isn't in English can't be checked: it stays, and the alerts below it say the same.
 */
export function headlineWith(alerts: readonly Alert[], written: string, language = 'en'): string {
  if (language !== 'en') return written;
  const urgent = alerts.filter(({ isUrgent }) => isUrgent);
  const isTold = (urgent.length > 0 ? urgent : alerts).some(({ isToldBy }) => isToldBy(written));
  return isTold ? written : (alerts[0]?.title ?? written);
}

/** The prompt's block. */
export const formatAlerts = (alerts: readonly Alert[]): string =>
  section(
    '🚨 First of all',
    alerts.map(({ title, detail }) => `- ${title}: ${detail}`),
    'The worst comes first: `headline` is about it, and so is your first advice where the owner can do something about it. The owner reads these lines above your text, so explain them there and do not repeat them. A change that the last briefing told is no news.',
  );
