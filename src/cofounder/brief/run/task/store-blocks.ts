/** What the stores say of an app, as the model that writes the briefing reads it. */

import type { AsoAudit } from '#common/aso-audit.ts';
import type { BriefAlert } from '#common/daily-report-schemas.ts';
import { isoDay } from '#common/days.ts';
import { grouped, moneyText } from '#common/figures.ts';
import type { KeywordMover, KeywordMovers } from '#common/keyword-movers.ts';
import { type MissingDays, missingDaysInWords } from '#common/missing-days.ts';
import { coverageInWords, type Figure } from '#common/periods.ts';
import { clipText } from '#common/short-text.ts';
import { platformLabel, type StorePlatform } from '#common/store-platform.ts';
import { ASC_METADATA_LIMITS } from '#common/store-text-limits.ts';
import type { AppPages, PageTexts } from '#integrations/app-store-connect/listing/pages.ts';
import type { CompetitorApp, StoreReview } from '../../../figures/reviews-and-competitors.ts';
import type { StoreVisits, Week } from '../../../figures/store-metrics.ts';
import { rankLabel } from '../../context/blocks.ts';
import type { AscReview } from '../../context/loaders/asc-reviews.ts';
import { staleDataGapReason, staleFiguresNote } from '../../context/loaders/figure-notes.ts';
import type { StoreFigures } from '../../context/loaders/store-figures.ts';
import { gapCause, type SyncTrouble } from '../../context/loaders/sync-trouble.ts';
import { section } from '../../context/owner-conversations.ts';
import type { Collected } from './collect.ts';

/**
 * These caps bound how much text the model is given. Keywords, new reviews and competitors that
 * are cut off are counted in a closing "more"; recommendations past the eighth go untold.
 */
const MAX_KEYWORDS = 8;
const MAX_RECOMMENDATIONS = 8;
/**
 * Applies to each list of reviews by itself, so formatReviews can show 12 new ones and 12
 * unanswered ones.
 */
const MAX_REVIEWS = 12;
const MAX_COMPETITORS = 10;
const MAX_REVIEW_CHARS = 240;

/** Such as " (+4% vs the 7 days before; 2026-03-02 to 2026-03-08)". */
function notesOn(week: Week | null, percent: number | null): string {
  // Only a week with gaps has its coverage added. The dates stand there either way, so the model
  // can tell which seven days the sum is of.
  const coverage = week && coverageInWords(week);
  const days = week && `${week.from} to ${week.to}${coverage ? `, only ${coverage}` : ''}`;
  // Null means that there is nothing to compare with, and leaves the change out. Zero is a real
  // result and reads "+0%"; a fall brings its own minus sign.
  const change = percent !== null && `${percent >= 0 ? '+' : ''}${percent}% vs the 7 days before`;
  return ` (${[change, days].filter(Boolean).join('; ')})`;
}

/** "30d: 4,200", or "30d: 1,700, only 12 of 30 days" where the others are unknown. */
function monthOf(month: Figure | null, inWords: (value: number) => string): string {
  // A month that is absent and one without a value read alike, so that neither is taken for zero.
  if (!month || month.value === null) return '30d: unknown';
  const coverage = coverageInWords(month);
  return `30d: ${inWords(month.value)}${coverage ? `, only ${coverage}` : ''}`;
}

/**
 * Spelled out for the model, which could otherwise report a missing sum as a week without sales or
 * downloads.
 */
const UNKNOWN = 'unknown, which is not zero';

/**
 * Builds one store's block: downloads, revenue, then visits where they are known, then a warning
 * about missing days. Without metrics the block is empty, even if there are visits to tell.
 */
export function formatStoreFigures(
  { platform, metrics, analytics }: StoreFigures,
  {
    missingDays = [],
    syncTrouble,
  }: { missingDays?: readonly MissingDays[]; syncTrouble?: SyncTrouble } = {},
): string {
  if (!metrics) return '';
  const lines = [
    `${platformLabel(platform)} ${downloadsOf(metrics)}`,
    `${platformLabel(platform)} ${revenueOf(metrics)}`,
    ...(analytics ? [visitsLine(platform, analytics)] : []),
    ...(missingDays.length > 0
      ? [`${missingDaysInWords(missingDays)}: the sums are without them, so they are no fall.`]
      : []),
  ];
  // The closing note is judged against today's date, and takes the reason for the gap from the
  // sync trouble when the caller passes one.
  return section(
    `${platformLabel(platform)} figures (AUTHORITATIVE, through ${metrics.freshThrough})`,
    lines.map((line) => `- ${line}`),
    staleDataGapReason(metrics.freshThrough, new Date(), syncTrouble?.gapReason) ?? '',
  );
}

/** For the owner, of each source whose days have ended; what is true of several is told once. */
export function staleFiguresOf({
  own,
  sibling,
  revenueCat,
  revenueCatHealth: health,
  syncTrouble,
  otherSyncTrouble,
}: Pick<
  Collected,
  'own' | 'sibling' | 'revenueCat' | 'revenueCatHealth' | 'syncTrouble' | 'otherSyncTrouble'
>): BriefAlert[] {
  // Gives one entry for a store, or two when its metrics carry a separate last day for sales. That
  // second entry has no cause, because the cause handed in is that of the store's sync as a whole.
  const sourcesOf = (
    { platform, metrics }: Pick<StoreFigures, 'platform' | 'metrics'>,
    cause: string | undefined,
  ) => {
    const name = platformLabel(platform);
    // Not each store's metrics have this member, hence the check by "in". Null metrics or an empty
    // value lead to no entry for sales.
    const salesEndedOn = metrics && 'salesEndedOn' in metrics && metrics.salesEndedOn;
    return [
      { name, to: metrics?.freshThrough, cause },
      ...(salesEndedOn ? [{ name: `${name} sales`, to: salesEndedOn, cause: undefined }] : []),
    ];
  };
  const sources = [
    ...sourcesOf(own, syncTrouble.cause),
    ...(sibling ? sourcesOf(sibling, otherSyncTrouble.cause) : []),
    {
      name: 'RevenueCat',
      to: revenueCat?.revenueWeek?.to,
      cause: gapCause(health?.lastError ?? null, health?.rcLastSyncedAt ?? null),
    },
  ];
  // Sources with the same last day and the same cause share a key and become one alert. If App
  // Store and Google Play both end on 2026-03-08 without a cause, both have the key "2026-03-08
  // undefined" and are named together. A group for which staleFiguresNote returns null adds
  // nothing.
  return [...Map.groupBy(sources, (source) => `${source.to} ${source.cause}`).values()].flatMap(
    (alike) => {
      const names = IN_WORDS.format(alike.map(({ name }) => name));
      // Any member of the group would do, since the key makes day and cause equal for them all.
      const [first] = alike;
      return staleFiguresNote(names, first?.to ?? null, new Date(), first?.cause) ?? [];
    },
  );
}

/**
 * Joins names as "A and B" or "A, B, and C". It stands below staleFiguresOf, which works because
 * the function reads it only when called, after the module has loaded.
 */
const IN_WORDS = new Intl.ListFormat('en');

function downloadsOf({
  downloads7d: week,
  ...metrics
}: NonNullable<StoreFigures['metrics']>): string {
  // An unknown week ends the line here, without the month, the change or the dates.
  if (week === null) return `downloads: ${UNKNOWN}`;
  const notes = notesOn(metrics.downloadsWeek, metrics.deltaDownloadsPct);
  return `downloads 7d: ${grouped(week)} | ${monthOf(metrics.downloadsMonth, grouped)}${notes}`;
}

function revenueOf(metrics: NonNullable<StoreFigures['metrics']>): string {
  // The presence of revenueTracked tells the two shapes of metrics apart, here and for the name
  // below. Where it is false, no sums are shown, only the reason if there is one; trim removes the
  // space left when there is none.
  if ('revenueTracked' in metrics && !metrics.revenueTracked) {
    return `revenue: not tracked. ${metrics.revenueUntrackedReason ?? ''}`.trim();
  }
  const { revenue7d: week, revenueMonth } = metrics;
  // The App Store tells what it leaves of a sale, Google Play what the customer paid.
  const name = 'revenueTracked' in metrics ? 'revenue' : 'proceeds';
  if (week === null) return `${name}: ${UNKNOWN}`;
  // Null both for a store whose metrics lack the figure and for a week in which it is unknown;
  // either way the sentence about installs is dropped.
  const perInstall = 'revenuePerInstall7d' in metrics ? metrics.revenuePerInstall7d : null;
  return [
    `${name} 7d: ${moneyText(week)} | ${monthOf(revenueMonth, moneyText)}`,
    notesOn(metrics.revenueWeek, metrics.deltaRevenuePct),
    perInstall === null ? '' : `. For each install of the same days: ${moneyText(perInstall)}`,
  ].join('');
}

function visitsLine(
  platform: StorePlatform,
  { impressions7d, pageViews7d, conversionRate7d, topSources }: StoreVisits,
): string {
  // The rate is already a percentage, so 3.2 is printed as "(3.2%)" without multiplying. Null
  // leaves it out.
  const share = conversionRate7d === null ? '' : ` (${conversionRate7d}%)`;
  // Both stores use the same two members under different words: for Google, impressions7d are
  // visitors and pageViews7d are acquisitions. Sources are listed for the App Store alone.
  if (platform === 'google') {
    return `Store listing 7d: ${grouped(impressions7d)} visitors, ${grouped(pageViews7d)} acquisitions${share}`;
  }
  const sources = topSources.map(({ source, impressions }) => `${source} ${grouped(impressions)}`);
  const from = sources.length > 0 ? `; impressions by source: ${sources.join(', ')}` : '';
  return `Store page 7d: ${grouped(impressions7d)} impressions, ${grouped(pageViews7d)} page views${share}${from}`;
}

/**
 * Clips only what is quoted. The count beside it is that of the full text, so a description of
 * 3,000 characters still shows 3000 against its limit.
 */
const MAX_TEXT_CHARS = 600;

/** In English where there is any. */
export const mainTextsOf = (listing: readonly PageTexts[]): PageTexts | undefined =>
  listing.find(({ locale }) => locale === 'en-US') ?? listing[0];

/** With what waits for the next version, which is what a proposal replaces. */
export function formatListing({ live, latest, nextVersion }: AppPages): string {
  const shown = formatTexts('Live texts of the App Store page', live);
  if (!nextVersion) return shown;
  const known = mainTextsOf(live);
  const main = mainTextsOf(latest);
  // Compares the number of languages and the five texts of the main language. When these agree,
  // the waiting version isn't shown, which spares the model the same texts twice.
  const isChanged =
    latest.length !== live.length ||
    TEXT_LINES.some(([, member]) => main?.[member] !== known?.[member]);
  if (!isChanged) return shown;
  const coming = formatTexts(
    `Texts that wait for version ${nextVersion}: start from these`,
    latest,
  );
  // Either part is empty when it has no page in any language, so an app with nothing live yet gets
  // just the waiting texts, without blank lines before them.
  return [shown, coming].filter(Boolean).join('\n\n');
}

/**
 * Each row holds the label, the member of PageTexts and its limit. A row added here is both shown
 * by formatTexts and compared by formatListing. The const assertion keeps the member names
 * literal, so that they can index a page.
 */
const TEXT_LINES = [
  ['Title', 'title', ASC_METADATA_LIMITS.title],
  ['Subtitle', 'subtitle', ASC_METADATA_LIMITS.subtitle],
  ['Keywords', 'keywords', ASC_METADATA_LIMITS.keywords],
  ['Promotional text', 'promotionalText', ASC_METADATA_LIMITS.promotional_text],
  ['Description', 'description', ASC_METADATA_LIMITS.description],
] as const;

function formatTexts(heading: string, pages: readonly PageTexts[]): string {
  const texts = mainTextsOf(pages);
  if (!texts) return '';
  // An empty array drops the main language and a string is kept, so one flatMap both filters and
  // picks the locale.
  const others = pages.flatMap(({ locale }) => (locale === texts.locale ? [] : locale));
  return section(
    `${heading} (${texts.locale})`,
    TEXT_LINES.map(([name, member, limit]) => {
      const text = texts[member];
      return `- ${name} (${text?.length ?? 0} of ${limit} characters): ${text ? clipText(text, MAX_TEXT_CHARS) : 'none'}`;
    }),
    others.length > 0 ? `Also in: ${others.join(', ')}.` : '',
  );
}

export function formatAsoAudit(audit: AsoAudit | null): string {
  if (!audit) return '';
  const { asoScore, gradeLabel, recommendations } = audit;
  const { tracked, top10Count, bestKeyword } = audit.keywords;
  // Left out when no keyword has a best rank.
  const best = bestKeyword ? `, best "${bestKeyword.keyword}" #${bestKeyword.rank}` : '';
  // While keywords are still being looked for, a sentence replaces the score, but recommendations
  // are listed all the same.
  return section('Store listing, judged for search', [
    audit.keywordDiscoveryPending
      ? '- No ASO score yet: the keywords of the app are still being looked for'
      : `- ASO score ${asoScore}/100 (${gradeLabel}); ${top10Count} of ${tracked} known keywords in the top 10${best}`,
    ...recommendations
      .slice(0, MAX_RECOMMENDATIONS)
      .map(
        ({ priority, issue, suggestion }) =>
          `- [${priority}] ${suggestion} (${clipText(issue, 160)})`,
      ),
  ]);
}

/** Names the store where it isn't that of the briefing. */
const on = (store: string | undefined) => (store ? ` on ${store}` : '');

export function formatKeywordMovers(movers: KeywordMovers | null, store?: string): string {
  if (!movers) return '';
  // Returns an array of one line or none, so that spreading it below leaves no trace of an empty
  // kind. With 11 gainers, 8 are named and " and 3 more" follows.
  const line = (what: string, list: readonly KeywordMover[]) => {
    const shown = list
      .slice(0, MAX_KEYWORDS)
      .map(
        ({ keyword, rankBefore, rankAfter }) =>
          `"${keyword}" ${rankLabel(rankBefore)} → ${rankLabel(rankAfter)}`,
      );
    const rest = list.length - shown.length;
    const more = rest > 0 ? ` and ${rest} more` : '';
    return shown.length > 0 ? [`- ${what}: ${shown.join(', ')}${more}`] : [];
  };
  const lines = [
    ...line('Gained', movers.topGainers),
    ...line('Lost', movers.topLosers),
    ...line('New', movers.newEntries),
    ...line('Dropped out', movers.droppedOut),
  ];
  const still = ['No keyword has moved.'];
  return section(
    `Keyword movement${on(store)} (${movers.period})`,
    lines.length > 0 ? lines : still,
  );
}

const quoted = (title: string | null, text: string | null) =>
  `${title ? `"${title}": ` : ''}${clipText(text ?? '', MAX_REVIEW_CHARS)}`;

/** Null for reviews that nobody could read. */
export function formatNewReviews(
  reviews: readonly StoreReview[] | null,
  since: Date,
  store?: string,
): string {
  // Null is treated as an empty list for the lines and the count; only the sentence chosen below
  // still tells the two apart.
  const shown = (reviews ?? [])
    .slice(0, MAX_REVIEWS)
    .map(({ rating, title, content }) => `- [${rating ?? '?'}★] ${quoted(title, content)}`);
  const rest = (reviews?.length ?? 0) - shown.length;
  // An empty list means that the store was asked and had nothing new, while null means that it
  // wasn't read. The model must not take the second for silence from customers.
  const none = reviews ? 'No new reviews.' : 'Not read: nobody could ask the store.';
  return section(
    `Reviews${on(store)} since ${isoDay(since)}`,
    shown.length > 0 ? shown : [none],
    rest > 0 ? `(${rest} more)` : '',
  );
}

/** Those of the owner's account can be answered by their ids. */
export function formatReviews(
  reviews: readonly StoreReview[] | null,
  own: readonly AscReview[],
  since: Date,
): string {
  // Filters before it cuts, so answered reviews don't use up the 12 places. It keeps the order
  // received, and the closing line calls these the newest, so callers must pass the newest first.
  const unanswered = own
    .filter(({ responseBody }) => !responseBody)
    .slice(0, MAX_REVIEWS)
    .map(
      ({ id, rating, territory, title, body }) =>
        `- [${rating}★ ${territory ?? ''}] ${quoted(title, body)} (reviewId ${id})`,
    );
  return (
    formatNewReviews(reviews, since) +
    section(
      'Reviews that nobody has answered (last 90 days)',
      unanswered,
      'The newest of them; there may be more.',
    )
  );
}

export function formatCompetitors(competitors: readonly CompetitorApp[]): string {
  // Negative below ten competitors, which is why only a positive rest is told: 12 give "(2 more)",
  // 7 give nothing.
  const rest = competitors.length - MAX_COMPETITORS;
  return section(
    'Competitors that the owner watches',
    competitors.slice(0, MAX_COMPETITORS).map(({ name, appId }) => `- ${name} (${appId})`),
    rest > 0 ? `(${rest} more)` : '',
  );
}
