/** What a question asks for, by its words in English and Turkish. */

import { addDays, type DayWindow, isoDay } from '#common/days.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import type { PeriodQuery } from '#common/periods.ts';

type TimeRange = { allTime: boolean; days?: number } & Partial<DayWindow>;

const holds = (text: string, phrases: readonly string[]) =>
  phrases.some((phrase) => text.includes(phrase));

// Follow-ups

const FOLLOW_UP_STARTS = [
  'why',
  'how come',
  'how so',
  'how is that',
  'what about',
  'what does that mean',
  'can you explain',
  'tell me more',
  'is that',
  'is it',
  'does that mean',
  'so why',
  'and why',
  'but why',
  'peki',
  'neden',
  'nasil',
  'niye',
  'bu neden',
  'o zaman',
];

const LONGEST_FOLLOW_UP = 200;
const LONGEST_SHORT_FOLLOW_UP = 80;

/** Asks about the answer before it, and not for new figures. */
export function isFollowUpQuestion(prompt: string): boolean {
  if (prompt.trim().length > LONGEST_FOLLOW_UP) return false;
  const text = normalizeIntentText(prompt);
  if (/\bhow (many|much)\b/.test(text)) return false;
  return (
    FOLLOW_UP_STARTS.some((start) => text.startsWith(start)) ||
    (text.length < LONGEST_SHORT_FOLLOW_UP &&
      /\b(why|how|less|low|high|mean|explain|really|normal)\b/.test(text))
  );
}

// Figures or words

/** What no table answers: a text to be written, advice, an opinion. */
const WANTS_WORDS = new RegExp(
  [
    'writ\\w*|draft\\w*|rewrite|translat\\w*|repl(?:y|ies)|respond|summar(?:y|ize) of (?:what|why)',
    'notifications?|texts?|messages?|e ?mails?|posts?|tweets?|titles?|subtitles?|descriptions?|slogans?',
    'suggest\\w*|recommend\\w*|ideas?|advice|tips?|help|explain|improve|increase|raise|grow|reduce|fix',
    'why|should|can (?:i|we)|could (?:i|we)|how (?:can|could|to|do (?:i|we|you))|what if|what (?:to|would)',
    'whats? (?:is )?(?:an?|good|normal)|tell me (?:an?|how|about how)',
    'yaz(?:ar|ip|in|i)?|cevir\\w*|yanitla\\w*|oner\\w*|fikir\\w*|acikla\\w*|yardim\\w*|artir\\w*|azalt\\w*|iyilestir\\w*',
    'nasil (?:artir|azalt|yap|iyilestir)\\w*|neden|niye|ne yap\\w*',
  ]
    .map((words) => `\\b(?:${words})\\b`)
    .join('|'),
);

const ASKS_FOR_FIGURES = new RegExp(
  [
    '^(?:(?:and|so|ok|hey|please|can you|could you) )*(?:show|list|get|give|tell|whats?|which|any|count)\\b',
    '\\bhow (?:many|much)\\b',
    '\\b(?:kac|ne kadar|hangi|goster\\w*|listele\\w*|ne durumda|durum|ozet\\w*|sayisi|toplam|nedir)\\b',
  ].join('|'),
);

/** The finished answers are in English and Turkish, and the days that others name aren't understood. */
const OTHER_LANGUAGE =
  /\b(?:wie|viele?|mir|meine?|unsere?|gestern|heute|letzte\w*|woche|monat|cuant[oa]s|ayer|semana|ultim[oa]s?|combien|hier|semaine|mois|derniers?|quant[ei]|ieri|settimana|mijn|hoeveel|gisteren)\b/;

const OPENS_A_QUESTION = /^(?:do|does|did|is|are|am|was|were|will|has|have)\b/;
const MAX_BARE_WORDS = 5;

export const wantsWords = (text: string): boolean => WANTS_WORDS.test(text);

/** "Show my revenue", or just "revenue last week". */
export const asksForFigures = (text: string): boolean =>
  !OTHER_LANGUAGE.test(text) &&
  (ASKS_FOR_FIGURES.test(text) ||
    (text.split(' ').length <= MAX_BARE_WORDS && !OPENS_A_QUESTION.test(text)));

// Subjects

const SOCIAL = /\b(meta|facebook|instagram|fb|tik ?tok)\b/;
const PAID = /\b(ads?|advert\w*|campaigns?|spend\w*|spent|roas|reklam\w*|kampanya\w*|harcama\w*)\b/;

export const isSocialAdsIntent = (text: string) => SOCIAL.test(text) && PAID.test(text);

export const isAdsToolIntent = (text: string) => PAID.test(text) || /\b(taps?|asa)\b/.test(text);

export const isReviewsToolIntent = (text: string) =>
  /\b(reviews?|ratings?|stars|yorum\w*|puan\w*|yildiz\w*|degerlendirme\w*)\b/.test(text);

export const isRevenueToolIntent = (text: string) =>
  /\b(revenue\w*|earn\w*|subscri\w*|subs|trials?|mrr|arr|churn|deneme\w*|gelir\w*|kazan[cd]\w*|abone\w*|monetiz\w*)\b/.test(
    text,
  );

const KEYWORD_PHRASES = [
  'keyword db',
  'keyword database',
  'tracked keyword',
  'following in keyword',
  'following keywords',
  'keywords am i following',
  'keyword tracker',
  'takip ettigim keyword',
  'takip ettigim anahtar',
  'hangi keyword',
  'hangi anahtar',
];
const KEYWORD_COMPANY = [
  'db',
  'database',
  'local',
  'tracked',
  'tracking',
  'following',
  'list',
  'show',
];

export const isKeywordToolIntent = (text: string) =>
  holds(text, KEYWORD_PHRASES) || (/\bkeywords?\b/.test(text) && holds(text, KEYWORD_COMPANY));

const STORE_FIGURES = /\b(?:downloads?|installs?|impressions?)\b/;

const ANALYTICS_PHRASES = [
  'store analytics',
  'store performance',
  'store summary',
  'google play analytics',
  'play analytics',
  'app analytics',
  'download metrics',
  'download numbers',
  'page views',
  'conversion rate',
  'analitik',
  'metrik',
  'indirme',
  'goruntulenme',
  'donusum',
];
const ANALYTICS_COMPANY = [
  'metric',
  'downloads',
  'impressions',
  'performance',
  'summary',
  'report',
  'data',
  'show',
  'get',
  'what',
  'how',
];

export const isAnalyticsToolIntent = (text: string): boolean =>
  STORE_FIGURES.test(text) ||
  holds(text, ANALYTICS_PHRASES) ||
  (/\banalytics\b/.test(text) && holds(text, ANALYTICS_COMPANY));

const ANALYTICS_TRACES = [
  'store analytics',
  'app store connect',
  'google play analytics',
  'download',
  'install',
  'impression',
  'proceeds',
  'revenue',
  'page view',
  'conversion',
];
const REMEMBERED_MESSAGES = 8;

/** Names a period, for figures that it asks for or that the chat was about. */
export function isAnalyticsTimeRangeIntent(
  text: string,
  prompt: string,
  earlier: readonly { content: string }[],
): boolean {
  const { allTime, days, from } = parseAnalyticsTimeRange(prompt);
  if (!allTime && !days && !from) return false;
  const said = earlier.slice(-REMEMBERED_MESSAGES).map(({ content }) => content.toLowerCase());
  return isAnalyticsToolIntent(text) || holds(said.join('\n'), ANALYTICS_TRACES);
}

// Periods

const ALL_TIME_PHRASES = [
  'all time',
  'entire history',
  'full history',
  'since launch',
  'lifetime',
  'whole history',
  'tum zaman',
  'bastan beri',
  'hep',
];
const NOT_ONE_MONTH = /\bnot (for )?(just )?(one|1) month\b/;

const PERIODS: readonly [pattern: RegExp, days: number][] = [
  [/\b(?:last|past|son) (\d{1,3}) (?:days?|gun)\b/, 1],
  [/\b(?:last|past|son) (\d{1,2}) (?:months?|ay)\b/, 30],
  [/\b(?:last|past|son) (\d{1,2}) (?:weeks?|hafta)\b/, 7],
];

const YESTERDAY = /\b(?:yesterday|dun)\b/;
const WEEK = /\b(?:(?:last|past|this) week|(?:gecen|bu) hafta)\b/;
const MONTH_BEFORE = /\b(?:last month|gecen ay)\b/;
const THIS_MONTH = /\b(?:this month|bu ay)\b/;

const MONTHS = [
  'january|ocak',
  'february|subat',
  'march|mart',
  'april|nisan',
  // Alone it is a verb.
  '(?:in|for|of|during|since) may|mayis',
  'june|haziran',
  'july|temmuz',
  'august|agustos',
  'september|eylul',
  'october|ekim',
  'november|kasim',
  'december|aralik',
].map((names) => new RegExp(`\\b(?:${names})(?:ta|te|da|de)?(?: (20\\d\\d))?\\b`));

/** From its first day to its last. */
function monthOf(year: number, month: number): DayWindow {
  return {
    from: isoDay(Date.UTC(year, month)),
    to: addDays(isoDay(Date.UTC(year, month + 1)), -1),
  };
}

const WEEKDAYS = [
  'sunday|pazar gunu',
  'monday|pazartesi',
  'tuesday|sali',
  'wednesday|carsamba',
  'thursday|persembe',
  'friday|cuma',
  'saturday|cumartesi',
].map((names) => new RegExp(`\\b(?:${names})\\b`));

/** Each is the last one of its name, today among them. */
function namedDay(text: string, now: Date): string | null {
  const today = isoDay(now.getTime());
  const [, ...date] = /\b(20\d\d) (\d\d) (\d\d)\b/.exec(text) ?? [];
  if (date.length > 0) return date.join('-');
  if (/\b(?:today|bugun)\b/.test(text)) return today;
  const weekday = WEEKDAYS.findIndex((name) => name.test(text));
  if (weekday >= 0) return addDays(today, -((now.getUTCDay() - weekday + 7) % 7 || 7));
  const month = MONTHS.findIndex((name) => name.test(text));
  const day = /\b([0-3]?\d)(?:st|nd|rd|th)?\b(?! \d)/.exec(text.replace(/\b20\d\d\b/g, ''))?.[1];
  if (month < 0 || !day || Number(day) === 0 || Number(day) > 31) return null;
  const { from } = namedMonth(text, now) ?? { from: today };
  const found = addDays(from, Number(day) - 1);
  return found <= today ? found : `${Number(found.slice(0, 4)) - 1}${found.slice(4)}`;
}

/** A month without a year is the last one of that name. */
function namedMonth(text: string, now: Date): DayWindow | null {
  for (const [month, name] of MONTHS.entries()) {
    const found = name.exec(text);
    if (!found) continue;
    const year = now.getUTCFullYear() - (month > now.getUTCMonth() ? 1 : 0);
    return monthOf(Number(found[1] ?? year), month);
  }
  return null;
}

export function parseAnalyticsTimeRange(prompt: string, now = new Date()): TimeRange {
  const text = normalizeIntentText(prompt);
  if (holds(text, ALL_TIME_PHRASES) || NOT_ONE_MONTH.test(text)) return { allTime: true };
  const some = { allTime: false };
  for (const [pattern, days] of PERIODS) {
    const count = pattern.exec(text)?.[1];
    if (count) return { ...some, days: Number(count) * days };
  }
  const day = namedDay(text, now);
  if (day) return { ...some, from: day, to: day };
  if (YESTERDAY.test(text)) return { ...some, days: 1 };
  if (WEEK.test(text)) return { ...some, days: 7 };
  const [year, month] = [now.getUTCFullYear(), now.getUTCMonth()];
  if (MONTH_BEFORE.test(text)) return { ...some, ...monthOf(year, month - 1) };
  if (THIS_MONTH.test(text)) return { ...some, ...monthOf(year, month) };
  return { ...some, ...namedMonth(text, now) };
}

/** Of which days the question is. */
export function periodAskedFor(prompt: string): PeriodQuery {
  const { allTime, ...period } = parseAnalyticsTimeRange(prompt);
  return allTime ? { days: Number.POSITIVE_INFINITY } : period;
}

// How to answer

/** Other languages have the ö and the ü too. */
const TURKISH_LETTERS = /[ğışİĞŞ]/;
const TURKISH_WORDS = [
  'kac',
  'neden',
  'nasil',
  'simdi',
  'burada',
  'abone',
  'gelir',
  'ozet',
  'ne var',
  'bana',
  'peki',
  'merhaba',
  'turkce',
  'indirme',
  'goruntulenme',
  'goster',
  'ne kadar',
];

export const prefersTurkish = (prompt: string) =>
  TURKISH_LETTERS.test(prompt) || holds(normalizeIntentText(prompt), TURKISH_WORDS);

const SUBSCRIBER_COUNT_PHRASES = [
  'how many sub',
  'subscriber count',
  'number of sub',
  'paying sub',
  'abone say',
  'ne kadar abone',
];

export const isSubscriberCountIntent = (text: string) =>
  holds(text, SUBSCRIBER_COUNT_PHRASES) ||
  (holds(text, ['kac', 'how many', 'count', 'tane', 'number of']) && holds(text, ['sub', 'abone']));

const COUNTRY_PHRASES = [
  'by country',
  'per country',
  'each country',
  'country wise',
  'country based',
  'ulke baz',
  'ulkeye gore',
  'hangi ulke',
  'which country',
  'what country',
];
const COUNTRY_COMPANY = [
  'breakdown',
  'split',
  'distribution',
  'based on',
  'group',
  'dagilim',
  'gore',
  'bazinda',
  'bazli',
];

export const isCountryBreakdownIntent = (text: string) =>
  holds(text, COUNTRY_PHRASES) ||
  (holds(text, ['country', 'countries', 'ulke']) && holds(text, COUNTRY_COMPANY));

const OVERVIEW_PHRASES = [
  'ne var',
  'neler var',
  'burada ne',
  'what is here',
  'whats here',
  'summarize',
  'summary',
  'overview',
  'durum ne',
  'nasil gidiyor',
  'genel bak',
  'ozetle',
  'simdi ne',
  'tell me about',
  'what do we have',
];

export const isLocalOverviewIntent = (text: string) => holds(text, OVERVIEW_PHRASES);
