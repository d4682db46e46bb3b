/** Answers straight from the figures on this machine, in the words of the chat. No model is asked. */

import type { LocalKeywordRow } from '#bridge/keyword-tracker.ts';
import type { LocalChatAppContext } from '#bridge/local-chat.ts';
import { counted } from '#common/counted.ts';
import { type DayWindow, isoDaysAgo } from '#common/days.ts';
import { errorMessage } from '#common/error-message.ts';
import { meanOf } from '#common/figures.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { missingDaysInWords } from '#common/missing-days.ts';
import type { OwnedReview } from '#common/owned-reviews.ts';
import { clipText } from '#common/short-text.ts';
import {
  getKeywordIntelligencePayload,
  resolveAdsAnalyticsWindow,
} from '#main/datasets/apple-ads/keyword-intelligence.ts';
import { readKeywordRanks } from '#main/lookups/keyword-tracker.ts';
import { getOwnedReviewsPayload } from '#main/lookups/owned-reviews.ts';
import { amountIn, compactNumber, markdownMetricTable, paragraphs } from './figures.ts';
import {
  isLocalOverviewIntent,
  parseAnalyticsTimeRange,
  periodAskedFor,
  prefersTurkish,
} from './intents.ts';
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

export const answerFromFigures = (tool: FigureTool, app: App, prompt: string): string =>
  FIGURE_TOOLS[tool](app, prompt);

export const SOCIAL_ADS_UNAVAILABLE =
  'Local chat only reads Apple Search Ads campaign data right now, not Meta/Facebook/Instagram or TikTok ads. If you want paid acquisition context locally, ask about Apple Ads campaigns, spend, taps, or ROAS.';

const NEEDS_APP =
  'I need an app attached with @ to read that app-specific local cache. Keyword DB and Apple Ads can be queried globally, but app analytics/reviews need an app id or package name.';

// Store analytics

export const readStoreSections = (app: LocalChatAppContext, prompt: string): StoreSection[] => [
  ...(app.appStoreId
    ? [readAppStoreSection(app.appStoreId, periodAskedFor(prompt)) ?? []].flat()
    : []),
  ...(app.packageName ? readGooglePlaySections(app.packageName, periodAskedFor(prompt)) : []),
];

const EARLY_STAGE_BELOW = 50;

function runAnalyticsSummaryTool(app: App, prompt: string): string {
  if (!app) return NEEDS_APP;
  const sections = readStoreSections(app, prompt);
  if (sections.length === 0) {
    const { from, to } = periodAskedFor(prompt);
    const days = from ? ` of ${[...new Set([from, to])].join(' – ')}` : '';
    return `No local analytics cache${days} found for ${app.appName}.`;
  }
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
    analyticsWindowNote(sections[0], prompt),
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
export function analyticsWindowNote(window: DayWindow | undefined, prompt: string): string | null {
  if (!window || !parseAnalyticsTimeRange(prompt).allTime) return null;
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

function runKeywordListTool(app: App): string {
  const rows = keywordRowsOf(app);
  if (rows.length === 0) {
    return `I found no tracked keywords${app ? ' for the attached app' : ''} in the local keyword DB.`;
  }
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

export async function runReviewsTool(app: App, length = REVIEW_LENGTH): Promise<string> {
  const appId = app?.packageName ?? app?.appStoreId;
  if (!app || !appId) return NEEDS_APP;
  try {
    const { reviews } = await getOwnedReviewsPayload({
      platform: app.packageName ? 'google' : 'apple',
      appId,
      mode: 'local',
      limit: READ_REVIEWS,
      ...(app.bundleId && { bundleId: app.bundleId }),
    });
    const read = reviews.slice(0, READ_REVIEWS);
    if (read.length === 0) return `I found no recent local reviews for ${app.appName}.`;
    const average = meanOf(read.map((review) => review.rating));
    return paragraphs(
      `I found ${counted(read.length, 'recent local review')} for ${app.appName}. Average rating in this sample: ${compactNumber(average)}.`,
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
    createdAt ?? 'unknown date',
    appVersion && `v${appVersion}`,
    territory,
  ];
  const text = clipText(body || title || '', length) || '(empty review)';
  return `- ${facts.filter(Boolean).join(', ')}: ${text}`;
}

// Apple Ads

const LISTED_CAMPAIGNS = 10;

function runAdsSummaryTool(app: App, prompt: string): string {
  const range = parseAnalyticsTimeRange(prompt);
  const window = resolveAdsAnalyticsWindow(range);
  const { label } = window;
  const payload = getKeywordIntelligencePayload({
    appId: app?.appStoreId ?? app?.packageName ?? null,
    level: 'campaign',
    from: window.from,
    to: window.to,
  });
  const { from, to, currency, totals, rows } = payload;
  if (!payload.cacheAvailable) {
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
    campaigns.length > 0 ? `Top campaigns:\n\n${campaigns.join('\n')}` : 'No campaign rows found.',
    range.allTime &&
      (label === 'all cached data'
        ? `This is the full Apple Ads date range currently stored in the local cache (${from} to ${to}).`
        : `All-time was requested, but no broader local Apple Ads cache range was found; using ${label}.`),
  );
}
