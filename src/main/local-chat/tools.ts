/** Answers straight from the figures on this machine, in the words of the chat. No model is asked. */

import type { LocalKeywordRow } from '#bridge/keyword-tracker.ts';
import type { LocalChatAppContext } from '#bridge/local-chat.ts';
import type { OwnedReviewsQuery } from '#bridge/reviews.ts';
import { counted } from '#common/counted.ts';
import { type DayWindow, isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { meanOf } from '#common/figures.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { missingDaysInWords } from '#common/missing-days.ts';
import type { OwnedReview } from '#common/owned-reviews.ts';
import { coverageInWords, isOfNewestDays, type PeriodQuery } from '#common/periods.ts';
import { clipText } from '#common/short-text.ts';
import {
  getKeywordIntelligencePayload,
  resolveAdsAnalyticsWindow,
} from '#main/datasets/apple-ads/keyword-intelligence.ts';
import { readKeywordRanks } from '#main/lookups/keyword-tracker.ts';
import { getOwnedReviewsPayload } from '#main/lookups/owned-reviews.ts';
import { describeAllApps } from './all-apps.ts';
import {
  amountIn,
  compactNumber,
  markdownMetricTable,
  oldFiguresNote,
  paragraphs,
} from './figures.ts';
import { figuresNamedIn, isLocalOverviewIntent, prefersTurkish, starsAskedFor } from './intents.ts';
import { runRevenueSummaryTool } from './revenue-tool.ts';
import {
  figureLabel,
  readAppStoreSection,
  readGooglePlaySections,
  type StoreSection,
} from './store-figures.ts';

type App = LocalChatAppContext | null;

/** What answers from stored figures alone, which takes longer than pages may wait. */
const FIGURE_TOOLS = {
  keywords: runKeywordListTool,
  analytics: runAnalyticsSummaryTool,
  ads: runAdsSummaryTool,
  revenue: runRevenueSummaryTool,
};

export type FigureTool = keyof typeof FIGURE_TOOLS;

/** Of one period; null where they don't hold what was asked for. */
export const answerFromFigures = (
  tool: FigureTool,
  app: App,
  prompt: string,
  period: PeriodQuery,
): string | null => FIGURE_TOOLS[tool](app, prompt, period);

export const SOCIAL_ADS_UNAVAILABLE =
  'Local chat only reads Apple Search Ads campaign data right now, not Meta/Facebook/Instagram or TikTok ads. If you want paid acquisition context locally, ask about Apple Ads campaigns, spend, taps, or ROAS.';

const NEEDS_APP = 'I need an app attached with @ to read its reviews.';

// Store analytics

const readStoreSections = (app: LocalChatAppContext, period: PeriodQuery): StoreSection[] => [
  ...(app.appStoreId ? [readAppStoreSection(app.appStoreId, period) ?? []].flat() : []),
  ...(app.packageName ? readGooglePlaySections(app.packageName, period) : []),
];

const isUnknown = (value: string) => value === compactNumber(null);

/**
 * Of the days that are asked for; `others` are the newest of stores that don't know all of those. Nothing
 * passes for the answer to another day.
 */
export function readAskedSections(app: LocalChatAppContext, period: PeriodQuery) {
  const sections = readStoreSections(app, period);
  const whole = sections.filter(({ figures }) => !figures.some(([, value]) => isUnknown(value)));
  const newest = period.from ? readStoreSections(app, {}) : [];
  return {
    sections,
    others: newest.filter(({ title }) => !whole.some((one) => one.title === title)),
  };
}

const EARLY_STAGE_BELOW = 50;

function runAnalyticsSummaryTool(app: App, prompt: string, period: PeriodQuery): string | null {
  if (!app) return describeAllApps(period);
  const { sections, others } = readAskedSections(app, period);
  const isTold = ({ title }: StoreSection) => sections.some((one) => one.title === title);
  if (others.some((other) => other.newcomers !== null && !isTold(other))) return null;
  if (sections.length === 0) return `No local analytics cache found for ${app.appName}.`;
  const asked: readonly string[] = figuresNamedIn(normalizeIntentText(prompt));
  const figures = sections.flatMap((section) => section.figures);
  if (figures.some(([name, value]) => asked.includes(name) && isUnknown(value))) return null;
  const isTurkish = prefersTurkish(prompt);
  const isOverview = isLocalOverviewIntent(normalizeIntentText(prompt));
  const newcomers = sections.find((section) => section.newcomers !== null)?.newcomers;
  const isEarly = isOverview && newcomers != null && newcomers < EARLY_STAGE_BELOW;
  const headline = isTurkish
    ? `**${app.appName}** için yerel mağaza verisinin özeti:`
    : `Local store snapshot for **${app.appName}**:`;
  return paragraphs(
    isOverview && headline,
    ...sections.map((section) => sectionInAnswer(section, isTurkish)),
    analyticsWindowNote(sections[0], period),
    isOfNewestDays(period) && oldFiguresNote(sections[0]?.to, isTurkish),
    isEarly && EARLY_STAGE[isTurkish ? 1 : 0],
  );
}

const EARLY_STAGE = [
  '_Early stage: traffic is still low; you need more data before strong growth conclusions._',
  '_Erken aşama: trafik hâlâ düşük; güçlü büyüme sinyali için daha fazla veri gerekir._',
] as const;

function sectionInAnswer(section: StoreSection, isTurkish: boolean): string {
  const { title, from, to, figures, missing } = section;
  const rows = figures.map(([name, value]) => [figureLabel(name, isTurkish), value] as const);
  return paragraphs(
    `#### ${title} (${from} – ${to})`,
    markdownMetricTable(rows, isTurkish),
    missing.length > 0 && `_${missingDaysInWords(missing)}._`,
  );
}

/** Who asks for all time hears how much of it there is. */
export function analyticsWindowNote(
  window: DayWindow | undefined,
  { days }: PeriodQuery,
): string | null {
  if (!window || days !== Number.POSITIVE_INFINITY) return null;
  return window.from >= isoDaysAgo(31)
    ? 'Note: local cache only has about the last 30 days right now. Run a longer connector sync in Settings to pull more App Store history.'
    : `Note: this is the full date range currently stored in the local connector cache (${window.from} to ${window.to}).`;
}

// Keywords

const LISTED_KEYWORDS = 40;

export const keywordRowsOf = (app: App): LocalKeywordRow[] => {
  const ids = [app?.appStoreId, app?.packageName];
  return readKeywordRanks(app ? ids.filter((id) => typeof id === 'string') : null);
};

export function rankMovement({ previousRank, currentRank }: LocalKeywordRow): string {
  if (previousRank === null || currentRank === null) return 'no prior rank';
  const places = previousRank - currentRank;
  if (places === 0) return 'flat';
  return places > 0 ? `up ${places}` : `down ${-places}`;
}

export const NO_KEYWORDS = 'I found no tracked keywords.';

function runKeywordListTool(app: App): string | null {
  const rows = keywordRowsOf(app);
  if (rows.length === 0) return null;
  const left = rows.length - LISTED_KEYWORDS;
  return paragraphs(
    `You're tracking ${counted(rows.length, 'keyword')} in the local keyword DB:`,
    rows.slice(0, LISTED_KEYWORDS).map(keywordLine).join('\n'),
    left > 0 && `...and ${left} more.`,
  );
}

function keywordLine(row: LocalKeywordRow): string {
  const facts = [
    row.appName,
    row.platform,
    row.country.toUpperCase(),
    row.currentRank === null ? row.lastCheckedAt && 'not ranked' : `rank #${row.currentRank}`,
    rankMovement(row),
    `results ${compactNumber(row.resultCount)}`,
    `last checked ${row.lastCheckedAt ?? 'never'}`,
  ];
  return `- "${row.keyword}" — ${facts.filter(Boolean).join(', ')}`;
}

// Reviews

const READ_REVIEWS = 20;
const REVIEW_LENGTH = 220;

/** Reviews of some days or stars are looked for in pages: Apple gives small ones, those of Google Play lie here. */
const SEARCHED = { apple: 200, google: 5000 };
const MOST_PAGES = 25;

/** Newest first, until there are enough; `isAll` is false where older ones were not looked at. */
async function readNewestReviews(
  query: OwnedReviewsQuery,
  isEnough: (reviews: readonly OwnedReview[]) => boolean,
): Promise<{ reviews: OwnedReview[]; isAll: boolean }> {
  const reviews: OwnedReview[] = [];
  let pageToken: string | null = null;
  for (let page = 0; page < MOST_PAGES; page += 1) {
    const read = await getOwnedReviewsPayload({ ...query, ...(pageToken && { pageToken }) });
    reviews.push(...read.reviews);
    pageToken = read.nextPageToken;
    if (!pageToken || isEnough(reviews)) return { reviews, isAll: true };
  }
  return { reviews, isAll: false };
}

export async function runReviewsTool(
  app: App,
  prompt: string,
  { from = '', to: lastDay, days, ago = 0 }: PeriodQuery,
  length = REVIEW_LENGTH,
): Promise<string> {
  const appId = app?.packageName ?? app?.appStoreId;
  const stars = starsAskedFor(prompt);
  const first = days && days < Number.POSITIVE_INFINITY ? isoDaysAgo(days + ago) : from;
  const to = ago ? isoDaysAgo(1 + ago) : lastDay;
  const isWanted = ({ rating, createdAt }: OwnedReview) =>
    (stars === null || rating === stars) &&
    (!first || (createdAt ?? '') >= first) &&
    (!to || (createdAt ?? '').slice(0, 10) <= to);
  if (!app || !appId) return NEEDS_APP;
  try {
    const platform = app.packageName ? 'google' : 'apple';
    const { reviews, isAll } = await readNewestReviews(
      {
        platform,
        appId,
        mode: 'local',
        limit: stars || first ? SEARCHED[platform] : READ_REVIEWS,
        ...(app.bundleId && { bundleId: app.bundleId }),
      },
      (known) =>
        first
          ? (known.at(-1)?.createdAt ?? '') < first
          : known.filter(isWanted).length >= READ_REVIEWS,
    );
    const found = reviews.filter(isWanted);
    const read = found.slice(0, READ_REVIEWS);
    const others =
      !isAll && `Only the newest ${compactNumber(reviews.length)} reviews were looked through.`;
    const kind = stars ? `${stars}-star ` : '';
    const when = first ? ` (${first} – ${to ?? isoDaysAgo(0)})` : '';
    if (read.length === 0) {
      const none = `I found no recent local ${kind}reviews for ${app.appName}${when}.`;
      return [none, others].filter(Boolean).join(' ');
    }
    const average = meanOf(read.map((review) => review.rating));
    const left = found.length - read.length;
    return paragraphs(
      [
        `I found ${counted(found.length, `recent local ${kind}review`)} for ${app.appName}${when}.`,
        !stars && `Average rating in this sample: ${compactNumber(average)}.`,
        others,
        left > 0 && `The newest ${read.length}:`,
      ]
        .filter(Boolean)
        .join(' '),
      read.map((review) => reviewLine(review, length)).join('\n'),
    );
  } catch (error) {
    const reason = errorMessage(error) || 'Local reviews could not be read.';
    return `I couldn't read local reviews for ${app.appName}: ${reason}`;
  }
}

function reviewLine(review: OwnedReview, length: number): string {
  const { rating, createdAt, appVersion, territory, body, title } = review;
  const facts = [
    `${rating} star`,
    createdAt?.slice(0, 10) ?? 'unknown date',
    appVersion && `v${appVersion}`,
    territory,
  ];
  const text = clipText(body || title || '', length) || '(empty review)';
  return `- ${facts.filter(Boolean).join(', ')}: ${text}`;
}

// Apple Ads

const LISTED_CAMPAIGNS = 10;

function runAdsSummaryTool(app: App, _prompt: string, period: PeriodQuery): string | null {
  const allTime = period.days === Number.POSITIVE_INFINITY;
  const window = resolveAdsAnalyticsWindow({ ...period, allTime });
  const coverage = coverageInWords(window);
  const label = coverage ? `${window.label}, of which ${coverage} are known` : window.label;
  const payload = getKeywordIntelligencePayload({
    appId: app?.appStoreId ?? app?.packageName ?? null,
    level: 'campaign',
    from: window.from,
    to: window.to,
  });
  const { from, to, currency, totals, rows } = payload;
  if (!payload.cacheAvailable) {
    if (!isOfNewestDays(period)) return null;
    return `I found no local Apple Ads campaign cache for ${label} (${from} to ${to}).`;
  }
  const figuresOf = ({ spend, installs, taps, impressions, roas }: typeof totals) =>
    [
      `spend ${amountIn(currency, spend)}`,
      `installs ${compactNumber(installs)}`,
      `taps ${compactNumber(taps)}`,
      `impressions ${compactNumber(impressions)}`,
      `ROAS ${compactNumber(roas)}`,
    ].join(', ');
  const campaigns = rows
    .slice(0, LISTED_CAMPAIGNS)
    .map((row) => `- ${row.name}: ${figuresOf({ ...totals, ...row })}`);
  return paragraphs(
    `Apple Ads local campaign cache (${label}: ${from} to ${to}):`,
    `${figuresOf(totals).replace('spend', 'Spend')}.`,
    isOfNewestDays(period) && oldFiguresNote(to, false),
    campaigns.length > 0 ? `Top campaigns:\n\n${campaigns.join('\n')}` : 'No campaign rows found.',
    allTime &&
      (window.label === 'all cached data'
        ? `This is the full Apple Ads date range currently stored in the local cache (${from} to ${to}).`
        : `All-time was requested, but no broader local Apple Ads cache range was found; using ${label}.`),
  );
}
