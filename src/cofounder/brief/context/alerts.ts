/** What an owner must know before anything else, whatever a model makes of the day. */

import { counted } from '#common/counted.ts';
import type { BriefAlert, Retention, UnitEconomics } from '#common/daily-report-schemas.ts';
import { daysInWords, spanInWords } from '#common/day-span.ts';
import { grouped, medianOf, moneyText, sumOf } from '#common/figures.ts';
import { type DailyFigure, daysBefore } from '#common/periods.ts';
import { clipText } from '#common/short-text.ts';
import { platformLabel } from '#common/store-platform.ts';
import { withOpenLinks } from '#common/visible-text.ts';
import type { Week } from '../../figures/store-metrics.ts';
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

/** By so many per cent, from one week to the next. */
const SLUMP_PCT = 30;
/** A week with more than this part of a usual one isn't low. */
const LOW = 0.85;
/** As many as a month holds beside the newest. */
const WEEKS_BEFORE = 3;

const MAX_QUOTE_CHARS = 200;

const isAboutData = wordsOf(
  /\b(?:figures|data|numbers)\b/i,
  /\b(?:end|ended|stopp?\w*|missing|late|old|stale|unread|without|no|not)\b/i,
);

/** The worst first. */
export function alertsOf({
  crisis,
  retention,
  economics = null,
  warnings = new Set(),
  stores,
  staleFigures,
  settled = new Set(),
  unchangedSince = null,
}: {
  crisis: ReviewCrisis | null;
  retention: Pick<Retention, 'churnCrisisSeverity' | 'churnCrisisSummary'> | null;
  economics?: Money | null;
  /** Kinds of signals that are new, and that the owner hasn't settled. */
  warnings?: ReadonlySet<string>;
  stores: readonly StoreFigures[];
  staleFigures: readonly BriefAlert[];
  /** Paths of figures whose moves the owner has explained: that they last is no news then. */
  settled?: ReadonlySet<string>;
  /** Null when there are new figures. */
  unchangedSince?: string | null;
}): Alert[] {
  const still = unchangedSince === null ? '' : 'still ';
  const unread = stores.flatMap(unreadAlerts);
  const ofSources = staleFigures.map((note) => ({ ...note, isToldBy: isAboutData }));
  return [
    ...(crisis?.isCrisis ? [reviewAlert(crisis)] : []),
    ...churnAlerts(retention, still),
    ...(economics ? moneyAlerts(economics, warnings) : []),
    ...stores.flatMap((store) => slumpAlerts(store, still, settled)),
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
  const quote = withOpenLinks([example?.title, example?.body].filter(Boolean).join(': '));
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

type Money = Pick<
  UnitEconomics,
  'runwayMonths' | 'cashOnHandUsd' | 'monthlyBurnUsd' | 'paybackMonths' | 'cacUsd'
>;

const dollars = (amount: number | null) => `$${grouped(Math.round(amount ?? 0))}`;

function moneyAlerts(economics: Money, warnings: ReadonlySet<string>): Alert[] {
  const { runwayMonths, cashOnHandUsd, monthlyBurnUsd, paybackMonths, cacUsd } = economics;
  const alerts: Alert[] = [];
  if (warnings.has('runway_low') && runwayMonths !== null) {
    alerts.push({
      title: `The company's money lasts ${runwayMonths} months`,
      detail: `Runway: ${dollars(cashOnHandUsd)} of cash, and a burn of ${dollars(monthlyBurnUsd)} a month.`,
      isUrgent: true,
      isToldBy: wordsOf(/\b(?:runway|cash|money)\b/i, /\b(?:months?|weeks?|low|short|out)\b/i),
    });
  }
  if (warnings.has('payback_degrading') && paybackMonths !== null) {
    alerts.push({
      title: `It takes ${paybackMonths} months to earn back what a customer costs`,
      detail: `Payback of ${dollars(cacUsd)} for each new paying one.`,
      isUrgent: true,
      isToldBy: wordsOf(/\b(?:payback|earn\w* back|pay\w* (?:off|back))\b/i),
    });
  }
  return alerts;
}

type Measure = {
  name: string;
  /** As signals call it, and what explains it, too. */
  paths: readonly string[];
  /** How a headline calls it. */
  words: RegExp;
  now: number | null | undefined;
  change: number | null | undefined;
  week: Week | null | undefined;
  month: DailyFigure | null | undefined;
  /** Less than this in a usual week falls by chance. */
  least: number;
  textOf: (value: number) => string;
};

/** One for each store: where downloads fall, so does what they bring. */
function slumpAlerts(
  { platform, metrics }: StoreFigures,
  still: Still,
  settled: ReadonlySet<string>,
): Alert[] {
  if (!metrics) return [];
  const isApple = platform === 'apple';
  const downloads = isApple ? 'asc.downloads' : 'play.installs';
  const measures: Measure[] = [
    {
      name: 'downloads',
      paths: [downloads],
      words: /\b(?:downloads?|installs?)\b/i,
      now: metrics.downloads7d,
      change: metrics.deltaDownloadsPct,
      week: metrics.downloadsWeek,
      month: metrics.downloadsMonth,
      least: 50,
      textOf: grouped,
    },
    {
      name: isApple ? 'proceeds' : 'revenue',
      paths: [isApple ? 'asc.revenue' : 'play.revenue', downloads],
      words: /\b(?:proceeds|revenue|sales|income|earnings)\b/i,
      now: metrics.revenue7d,
      change: metrics.deltaRevenuePct,
      week: metrics.revenueWeek,
      month: metrics.revenueMonth,
      least: 1000,
      textOf: moneyText,
    },
  ];
  const store = platformLabel(platform);
  return measures.flatMap((measure) => slumpAlert(store, measure, still, settled)).slice(0, 1);
}

function slumpAlert(
  store: string,
  measure: Measure,
  unchanged: Still,
  settled: ReadonlySet<string>,
): Alert[] {
  const { name, paths, words, now, change, week, month, least, textOf } = measure;
  if (!week || now == null || change == null || haveStopped(week.to)) return [];
  const before = now / (1 + change / 100);
  // What stays down isn't over: from the second week on it is compared with a usual one.
  const usual = usualWeek(week, month?.series ?? []) ?? before;
  const hasLasted = before < usual * LOW;
  if (hasLasted && paths.some((path) => settled.has(path))) return [];
  const fall = Math.round(hasLasted ? (1 - now / usual) * 100 : -change);
  // After a rush a week falls to what it always was.
  if (fall < SLUMP_PCT || now > usual * LOW || (hasLasted ? usual : before) < least) return [];
  const still = hasLasted ? 'still ' : unchanged;
  return [
    {
      title: `${store} ${name} ${name.endsWith('s') ? 'are' : 'is'} ${still}down ${fall}%`,
      detail: `${textOf(now)} in 7 days, ${spanInWords(week)}${hasLasted ? `. A usual week had ${textOf(Math.round(usual))}` : ''}.`,
      isUrgent: true,
      isToldBy: wordsOf(
        words,
        /\b(?:down|fell|fall\w*|dropp?\w*|lost|los\w+|halved|slump\w*)\b/i,
        ...(still ? [LASTS] : []),
      ),
    },
  ];
}

/** Null where one of the weeks before isn't known whole. */
function usualWeek(week: Week, series: DailyFigure['series']): number | null {
  const sums: number[] = [];
  let before = daysBefore(week);
  for (let ago = 1; ago <= WEEKS_BEFORE; ago += 1) {
    const { from, to } = before;
    const days = series.flatMap(({ date, value }) =>
      date >= from && date <= to && value !== null ? value : [],
    );
    if (days.length < week.asked) return null;
    sums.push(sumOf(days));
    before = daysBefore(before);
  }
  return medianOf(sums);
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
