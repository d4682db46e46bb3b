/** What a question asks for, by its words in English and Turkish. */

import { readAskedPeriods } from '#common/asked-periods.ts';
import { normalizeIntentText } from '#common/intent-text.ts';

const holds = (text: string, phrases: readonly string[]) =>
  phrases.some((phrase) => text.includes(phrase));

// Figures or words

/** Words that change nothing in what is asked for, in English and in Turkish. */
const FILLERS = [
  'a|an|the|my|our|me|us|i|we|you|it|is|are|was|were|am|do|does|did|have|has|had|of|for|in|on|at|during|about',
  'and|so|ok|hey|hi|please|can|show|see|list|get|give|tell|count|number|numbers|figures?|total|how|many|much|what|whats|which|any|some',
  'all|every|each|apps?|data|local|current|currently|now|latest|recent|here|there',
  've|bir|benim|bana|bizim|kac|ne|neler|kadar|hangi|goster\\w*|listele\\w*|durum\\w*|son|sayisi|toplam|nedir|var|mi|mu|simdi|icin|burada|uygulama\\w*',
];

/** What the tables hold. */
const MEASURES = [
  'downloads?|installs?|impressions?|page|views?|conversions?|rate|proceeds|store|analytics|metrics?|performance|summary|summarize|overview|report',
  'indirme\\w*|kurulum\\w*|goruntulenme\\w*|gosterim\\w*|sayfa|analitik\\w*|metrik\\w*|donusum\\w*|ozet\\w*|genel|bak\\w*',
  'revenue|earn|earned|earnings|make|made|money|mrr|arr|churn|subscri\\w*|subs|paying|trials?|started|start|active',
  'gelir\\w*|kazan[cd]\\w*|abone\\w*|deneme\\w*',
  'ads?|campaigns?|spend|spent|cost|taps?|roas|asa|reklam\\w*|kampanya\\w*|harcama\\w*',
  'meta|facebook|instagram|fb|tik|tok|tiktok',
  'keywords?|track|tracked|tracking|follow|followed|following|tracker|db|database|where|they|rank|anahtar|kelime\\w*|takip|ettigim',
  'reviews?|ratings?|yorum\\w*|puan\\w*|yildiz\\w*|degerlendirme\\w*',
];

const KNOWN_WORD = new RegExp(`^(?:${[...FILLERS, ...MEASURES].join('|')})$`);

/** "How do I get subscribers" asks for advice. */
const ASKS_HOW = /\bhow (?!many|much)/;

/** Alone, "search" is where customers come from. */
const APPLE_ADS = /\b(?:apple )?(?:search )?(?=ads?\b)/;

const BY_COUNTRY = /\b(?:(?:by|per|each|which|what) country|ulkeye gore|country)\b/;

/**
 * Whether a finished table can hold what is asked for. Each word must be understood: a country, a version,
 * a comparison or another language is the model's.
 */
export function isPlainlyAsked(prompt: string, appName = ''): boolean {
  const text = normalizeIntentText(prompt);
  if (ASKS_HOW.test(text)) return false;
  const { rest } = readAskedPeriods(prompt);
  const named = normalizeIntentText(appName).split(' ');
  const plain = rest.replace(STARS, '').replace(APPLE_ADS, '');
  // Of subscribers alone the countries are known.
  const isOfSubscribers = isSubscriberCountIntent(text) || /\b(?:subs\w*|abone\w*)\b/.test(text);
  const left = isOfSubscribers ? plain.replace(BY_COUNTRY, '') : plain;
  return left.split(' ').every((word) => !word || KNOWN_WORD.test(word) || named.includes(word));
}

/** The attached app isn't the only one that is meant. */
export const isOfAllApps = (text: string): boolean =>
  /\b(?:(?:all|every|each)(?: of)?(?: my| our| the)? apps?|tum uygulama\w*)\b/.test(text);

const STARS = /\b(one|two|three|four|five|[1-5]) stars?\b/;
const STAR_WORDS = ['one', 'two', 'three', 'four', 'five'];

/** Null for reviews of any rating, and where several are named. */
export function starsAskedFor(prompt: string): number | null {
  const text = normalizeIntentText(prompt);
  const named = [...text.matchAll(new RegExp(STARS, 'g'))].map(([, stars = '']) => stars);
  const [stars, ...others] = new Set(named);
  if (!stars || others.length > 0) return null;
  return STAR_WORDS.indexOf(stars) + 1 || Number(stars);
}

// Subjects

const SOCIAL = /\b(meta|facebook|instagram|fb|tik ?tok)\b/;
const PAID = /\b(ads?|advert\w*|campaigns?|spend\w*|spent|roas|reklam\w*|kampanya\w*|harcama\w*)\b/;

export const isSocialAdsIntent = (text: string) => SOCIAL.test(text) && PAID.test(text);

export const isAdsToolIntent = (text: string) => PAID.test(text) || /\b(taps?|asa)\b/.test(text);

export const isReviewsToolIntent = (text: string) =>
  /\b(reviews?|ratings?|stars|yorum\w*|puan\w*|yildiz\w*|degerlendirme\w*)\b/.test(text);

/** "How much did I make?" */
export const isEarningsIntent = (text: string) =>
  /\b(revenue\w*|earn\w*|gelir\w*|kazan[cd]\w*)\b|\bhow much\b.*\bma[dk]e\b/.test(text);

export const isRevenueToolIntent = (text: string) =>
  isEarningsIntent(text) ||
  /\b(subscri\w*|subs|trials?|mrr|arr|churn|deneme\w*|abone\w*|monetiz\w*)\b/.test(text);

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
const KEYWORD_COMPANY = ['db', 'database', 'local', 'track', 'following', 'list', 'show'];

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

/** Each store has its own word for them. */
const DOWNLOADS = /\b(?:downloads?|installs?|indirme\w*|kurulum\w*)\b/;

const FIGURES = {
  downloads: DOWNLOADS,
  installs: DOWNLOADS,
  proceeds: /\bproceeds\b/,
  impressions: /\b(?:impressions?|gosterim\w*)\b/,
  pageViews: /\b(?:page views?|goruntulenme\w*)\b/,
  conversion: /\b(?:conversions?|donusum\w*)\b/,
} as const;

/** Of the stores' figures those that a question names. */
export const figuresNamedIn = (text: string) =>
  (Object.keys(FIGURES) as (keyof typeof FIGURES)[]).filter((name) => FIGURES[name].test(text));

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
