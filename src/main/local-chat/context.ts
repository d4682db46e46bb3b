/** What the model is told before a question: how to answer, and the figures on this machine. */

import type { ConnectorStatus } from '#bridge/connector.ts';
import type { LocalChatAppContext, LocalChatMessage } from '#bridge/local-chat.ts';
import { counted } from '#common/counted.ts';
import { isoDay } from '#common/days.ts';
import { meanOf } from '#common/figures.ts';
import { normalizeIntentText } from '#common/intent-text.ts';
import { missingDaysInWords } from '#common/missing-days.ts';
import { coverageInWords, type PeriodQuery } from '#common/periods.ts';
import { rounded } from '#common/rounded.ts';
import { clipText, cutText } from '#common/short-text.ts';
import type { DesktopDatabase } from '#main/databases/desktop-database.ts';
import { readStore } from '#main/databases/store-reader.ts';
import {
  getKeywordIntelligencePayload,
  resolveAdsAnalyticsWindow,
} from '#main/datasets/apple-ads/keyword-intelligence.ts';
import { getKeywordRankData } from '#main/lookups/keyword-tracker.ts';
import { describeAllApps } from './all-apps.ts';
import { amountIn, churnText, compactNumber, paragraphs, percent } from './figures.ts';
import { isReviewsToolIntent } from './intents.ts';
import { describeKeywords, type ReadKeywords } from './keywords.ts';
import { describeMonths } from './months.ts';
import {
  activeTrials,
  isWhole,
  mrrRows,
  readMonetization,
  withoutProjects,
} from './revenue-tool.ts';
import { figureLabel, type StoreSection } from './store-figures.ts';
import {
  analyticsWindowNote,
  keywordRowsOf,
  rankMovement,
  readAskedSections,
  runReviewsTool,
} from './tools.ts';

export type ReadFigureParts = (
  ...asked: Parameters<typeof readFigureParts>
) => FigureParts | Promise<FigureParts>;

type LocalContext = {
  database: DesktopDatabase;
  connector: ConnectorStatus;
  app: LocalChatAppContext | null;
  prompt: string;
  /** All that it is about. */
  periods: readonly PeriodQuery[];
  readFigures: ReadFigureParts;
  readKeywords: ReadKeywords;
};

const MAX_CONTEXT = 28_000;

const SAME_LANGUAGE = "Reply in the language of the user's latest message.";

const today = () =>
  `Today is ${new Date().toLocaleDateString('en-US', { weekday: 'long', timeZone: 'UTC' })}, ${isoDay(Date.now())}. The days of all figures are those of their headings.`;

const MEMORY = [
  'Earlier answers in this chat may hold authoritative local data.',
  'Answer follow-ups such as "why is it so low?" or "what does that mean?" from them.',
  'Do not ask the user to attach an app again when its data were shown earlier in this chat.',
].join('\n');

const SUBJECTS_OF_DATA =
  /keyword|apple ads|campaign|spend|rank|review|revenue|subscriber|download/i;
const SHORTEST_DATA = 80;

const holdsData = ({ role, content }: LocalChatMessage) =>
  role === 'assistant' && content.length > SHORTEST_DATA && SUBJECTS_OF_DATA.test(content);

/** `context` is null where the user attached no local data. */
export async function buildLocalSystemPrompt(
  context: LocalContext | null,
  earlier: readonly LocalChatMessage[],
): Promise<string> {
  const memory = earlier.some(holdsData) && MEMORY;
  if (!context) {
    return [
      'You are "Orvanta Local Chat", an assistant that runs on the user\'s own computer.',
      SAME_LANGUAGE,
      memory,
      "No data of the user's apps are attached: this is a normal chat, not an analytics report.",
      'Do not explain how to use the chat unless asked.',
      'Answer greetings and small talk with one short, natural sentence, and do not mention attaching data.',
      'Only when the user explicitly asks you to analyse metrics, reviews, ads, keywords, revenue or app data, ask them to attach local data from the chat composer first.',
      'Answer directly and concisely. Invent no local data, facts about apps, competitors or benchmark numbers.',
    ]
      .filter(Boolean)
      .join('\n');
  }
  return paragraphs(
    'You are "Orvanta Local Chat", an incisive analyst of app growth and of the app business, running locally on the user\'s computer.',
    SAME_LANGUAGE,
    today(),
    memory,
    'Use only the local context below and this chat. Never claim to have accessed cloud data. When a dataset is missing, say which local sync or cache seems to be missing.',
    RULES.map((rule) => `- ${rule}`).join('\n'),
    await buildLocalContext(context),
  );
}

const RULES = [
  'Do not open with "Based on the local context provided" or a generic disclaimer.',
  'Never quote or repeat the question.',
  'Asked for a day that the figures below do not reach, say up to which day they go. Never give the figure of another day for it.',
  'Begin with a direct answer in one headline, then the evidence, then next steps where they help.',
  'Pick the facts with the strongest signal instead of listing every metric, and explain them.',
  'Keep evidence and interpretation apart, and say that confidence is low where a sample is tiny.',
  'Zero churn, zero trial conversion or zero revenue mean nothing without subscribers or revenue rows.',
  'Give no generic advice unless it is tied to a specific local signal.',
  'Analyse an app as diagnosis, evidence, concrete next actions.',
  'Answer greetings and questions that are not about analytics normally, without analysing the attached data.',
  'Do not explain how to use the chat unless asked.',
  'Asked what to do next, give 3 to 5 prioritised actions, why each matters, and which local metric would validate it.',
];

/** A part of the context, and what warns against reading too much into it. */
type Part = { text: string | null; notes: string[] };

type FigureParts = { ofApp: Part[]; ofAll: Part[] };

/** What is read of stored figures, which takes longer than pages may wait. */
export const readFigureParts = (
  app: LocalChatAppContext | null,
  periods: readonly PeriodQuery[],
): FigureParts => ({
  ofApp: [
    ...periods.flatMap((period) => [
      ...(app ? [storePart(app, period)] : []),
      monetizationPart(app, period),
    ]),
    { text: describeMonths(app), notes: [] },
  ],
  ofAll: [
    ...periods.map((period) => ({ text: describeAllApps(period), notes: [] })),
    { text: readKeywordContext(app), notes: [] },
    ...periods.map((period) => adsPart(app, period)),
  ],
});

async function buildLocalContext(context: LocalContext): Promise<string> {
  const { database, connector, app, prompt, periods, readFigures, readKeywords } = context;
  const [{ ofApp, ofAll }, followed] = await Promise.all([
    readFigures(app, periods),
    readKeywords(app),
  ]);
  const keywords = describeKeywords(followed);
  const parts = [
    ...ofApp,
    ...(app ? [{ text: await readReviewContext(app, prompt, periods), notes: [] }] : []),
    { text: keywords && lines('## Keywords in the store search', keywords), notes: [] },
    ...ofAll,
  ];
  const notes = [...new Set(parts.flatMap((part) => part.notes))];
  const sections = [
    desktopState(database, connector),
    app && activeApp(app),
    notes.length > 0 &&
      lines('## Analyst notes for interpreting this context', ...notes.map((note) => `- ${note}`)),
    // What is known of two periods may be the same.
    ...new Set(parts.map((part) => part.text)),
  ];
  return cutText(sections.filter(Boolean).join('\n\n---\n\n'), MAX_CONTEXT);
}

const lines = (...all: readonly (string | null | false)[]) => all.filter(Boolean).join('\n');

function desktopState(database: DesktopDatabase, connector: ConnectorStatus): string {
  const { connectorStorage } = database.getOverview(connector);
  const domains = connectorStorage.domains.filter(({ rows }) => rows > 0);
  const rows = domains.reduce((sum, domain) => sum + domain.rows, 0);
  const filled = domains.map((domain) => `${domain.label} ${compactNumber(domain.rows)} rows`);
  return lines(
    '## Local desktop state',
    `Connector: ${connector.state}${connector.url ? ` (${connector.url})` : ''}`,
    `Local cache path: ${connectorStorage.dbPath}`,
    `Local cache rows: ${compactNumber(rows)}`,
    `Cache domains: ${filled.join(', ') || 'none with rows'}`,
  );
}

const activeApp = ({ appName, platform, appStoreId, packageName, bundleId }: LocalChatAppContext) =>
  lines(
    '## Active app',
    `Name: ${appName}`,
    `Platform: ${platform}`,
    `App Store ID: ${appStoreId ?? 'n/a'}`,
    `Package name: ${packageName ?? 'n/a'}`,
    `Bundle ID: ${bundleId ?? 'n/a'}`,
  );

// The app's own figures

const FEW_NEWCOMERS = 50;
const FEW_PAGE_VIEWS = 100;

function storePart(app: LocalChatAppContext, period: PeriodQuery): Part {
  const { sections: asked, others } = readAskedSections(app, period);
  const sections = [...asked, ...others];
  const notes: string[] = [];
  for (const { newcomers, pageViews } of sections) {
    if (newcomers !== null && newcomers < FEW_NEWCOMERS) {
      notes.push(
        `Store analytics has only ${compactNumber(newcomers)} downloads; treat this as an early signal, not enough data for firm product-market-fit conclusions.`,
      );
    }
    if (pageViews !== null && pageViews < FEW_PAGE_VIEWS) {
      notes.push(
        `Product-page evidence is thin (${compactNumber(pageViews)} page views); prioritize traffic quality and store-page experiments, but avoid overdiagnosing conversion.`,
      );
    }
  }
  const text = paragraphs(...sections.map((section) => storeSection(section, period)));
  return { text: text || null, notes };
}

const storeSection = (section: StoreSection, period: PeriodQuery) =>
  lines(
    `## ${section.title} (${section.from} to ${section.to})`,
    ...section.figures.map(([name, value]) => `${figureLabel(name, false)}: ${value}`),
    ...section.details,
    section.missing.length > 0 && `${missingDaysInWords(section.missing)}.`,
    analyticsWindowNote(section, period),
  );

function monetizationPart(app: LocalChatAppContext | null, period: PeriodQuery): Part {
  const found = readMonetization(app, period);
  const newest = isWhole(found) ? found : readMonetization(app, {});
  const subscriptions = found.subscriptions ?? newest.subscriptions;
  const revenueCat = found.revenueCat?.totals.rows ? found.revenueCat : newest.revenueCat;
  const notes: string[] = [];
  if (subscriptions?.totals.paying_subscribers === 0) {
    notes.push(
      'Subscription metrics show zero paying subscribers; churn and trial-conversion percentages are not diagnostic yet. Say "no monetization signal yet" instead of treating 0% churn as healthy.',
    );
  }
  if (revenueCat?.totals.rows === 0) {
    notes.push(
      'RevenueCat local cache has 0 revenue rows; revenue, segments, cohorts, and retention cannot be analyzed from RevenueCat yet.',
    );
  }
  const text = paragraphs(
    subscriptions &&
      lines(
        `## Subscription metrics (${subscriptions.from} to ${subscriptions.to})`,
        ...mrrRows({ subscriptions, revenueCat }).map(([name, value]) => `${name}: ${value}`),
        `Paying subscribers: ${compactNumber(subscriptions.totals.paying_subscribers)}`,
        `Churn: ${churnText(subscriptions.totals.monthly_churn_rate)} a month`,
        `Trial conversion: ${percent(subscriptions.totals.trial_conversion_rate)}`,
        `Trials started: ${compactNumber(subscriptions.totals.trial_starts)}`,
        byDay('Trials started', subscriptions.series, (day) => day.trial_starts),
      ),
    revenueCat &&
      lines(
        `## RevenueCat local revenue (${revenueCat.from} to ${revenueCat.to})`,
        `Revenue: ${amountIn(revenueCat.currency, revenueCat.totals.revenue)}`,
        byDay('Revenue', revenueCat.series, (day) => rounded(day.revenue, 2)),
        `Active trials: ${compactNumber(activeTrials({ subscriptions, revenueCat }))}`,
        withoutProjects({ revenueCat }),
      ),
  );
  return { text: text || null, notes };
}

const TOLD_DAYS = 31;

/** The newest days one by one, for questions about a single one. */
function byDay<Day extends { metric_date: string } | { metricDate: string }>(
  name: string,
  series: readonly Day[],
  read: (day: Day) => number,
): string | null {
  const told = series.slice(-TOLD_DAYS).map((day) => {
    const date = 'metric_date' in day ? day.metric_date : day.metricDate;
    return `${date} ${read(day)}`;
  });
  return told.length > 1 ? `${name} by day: ${told.join(', ')}` : null;
}

// Reviews and keywords

/** Long enough to be answered or translated. */
const WHOLE_REVIEW = 600;

/** Asking the App Store takes a moment, so its reviews are read when they are spoken of. */
async function readReviewContext(
  app: LocalChatAppContext,
  prompt: string,
  periods: readonly PeriodQuery[],
): Promise<string | null> {
  if (isReviewsToolIntent(normalizeIntentText(prompt))) {
    const read = periods.map((period) => runReviewsTool(app, prompt, period, WHOLE_REVIEW));
    return lines('## Reviews, newest first', ...(await Promise.all(read)));
  }
  return app.packageName && readGooglePlayReviewContext(app.packageName);
}

const READ_REVIEWS = 20;
const QUOTED_REVIEWS = 8;
const REVIEW_LENGTH = 180;

type ReviewRow = {
  rating: number | null;
  title: string | null;
  text: string | null;
  writtenAt: string | null;
  version: string | null;
};

function readGooglePlayReviewContext(packageName: string): string | null {
  const rows = readStore('google_play', (store) =>
    store.has('google_play_reviews')
      ? store.all<ReviewRow>(
          `SELECT star_rating AS rating, review_title AS title, review_text AS text,
             review_last_modified_at AS writtenAt, app_version_name AS version
           FROM google_play_reviews WHERE package_name = ?
           ORDER BY review_last_modified_at DESC, review_id DESC LIMIT ?`,
          packageName,
          READ_REVIEWS,
        )
      : [],
  );
  if (!rows?.length) return null;
  return lines(
    '## Google Play local review sample',
    `Sample size: ${rows.length}`,
    `Average rating in sample: ${compactNumber(meanOf(rows.map(({ rating }) => rating ?? 0)))}`,
    ...rows.slice(0, QUOTED_REVIEWS).map(({ rating, title, text, writtenAt, version }) => {
      const said = clipText(text || title || '', REVIEW_LENGTH) || '(empty review)';
      const when = `${writtenAt ?? 'unknown date'}${version ? `, v${version}` : ''}`;
      return `- ${rating ?? '?'} star ${when}: ${said}`;
    }),
  );
}

const SHOWN_KEYWORDS = 16;

function readKeywordContext(app: LocalChatAppContext | null): string | null {
  const rows = keywordRowsOf(app);
  if (rows.length === 0) return null;
  const left = rows.length - SHOWN_KEYWORDS;
  return lines(
    `## Local keyword tracker (${left > 0 ? `${SHOWN_KEYWORDS} of ` : ''}${counted(rows.length, 'keyword')})`,
    `Last refreshed: ${getKeywordRankData().lastRefreshedAt ?? 'unknown'}`,
    ...rows.slice(0, SHOWN_KEYWORDS).map((row) => {
      const rank = `rank ${row.currentRank ?? (row.lastCheckedAt ? 'not ranked' : 'not checked yet')}`;
      const results = `results ${compactNumber(row.resultCount)}`;
      const place = `${row.keyword} (${row.country}, ${row.platform})`;
      return `- ${place}: ${[rank, rankMovement(row), results].join('; ')}`;
    }),
  );
}

// Apple Ads

const TOP_CAMPAIGNS = 5;
const LITTLE_SPEND = 20;

function adsPart(app: LocalChatAppContext | null, period: PeriodQuery): Part {
  const appId = app?.appStoreId ?? app?.packageName ?? null;
  const read = (range: Parameters<typeof resolveAdsAnalyticsWindow>[0]) => {
    const { from, to, days, asked } = resolveAdsAnalyticsWindow(range);
    const covers = coverageInWords({ days, asked });
    return { ...getKeywordIntelligencePayload({ appId, level: 'campaign', from, to }), covers };
  };
  const asked = read({ ...period, allTime: period.days === Number.POSITIVE_INFINITY });
  const payload = asked.cacheAvailable ? asked : read({});
  if (!payload.cacheAvailable) return { text: null, notes: [] };
  const { currency, totals, rows } = payload;
  const { spend, installs, taps, impressions, roas } = totals;
  const lastDay = read({ from: payload.to, to: payload.to }).totals;
  const top = rows
    .slice(0, TOP_CAMPAIGNS)
    .map((row) => `${row.name}: spend ${compactNumber(row.spend)}, installs ${row.installs}`);
  const notes: string[] = [];
  if (spend > 0 && installs === 0) {
    notes.push(
      spend < LITTLE_SPEND
        ? `Apple Ads has spend with 0 installs, but spend is only ${amountIn(currency, spend)}; frame it as a weak early warning, not proof that targeting or creative is broken.`
        : 'Apple Ads has spend with 0 installs; inspect keyword intent, tap-through, product-page conversion, and attribution before scaling.',
    );
  }
  if (impressions > 0 && taps === 0) {
    notes.push(
      'Apple Ads has impressions but no taps; if this is accurate, the first suspected issue is keyword/audience intent or ad relevance, not paywall or onboarding.',
    );
  } else if (taps > 0 && installs === 0) {
    notes.push(
      'Apple Ads has taps but no installs; focus diagnosis on product-page fit, offer clarity, screenshots, and post-tap attribution.',
    );
  }
  return {
    text: lines(
      `## Apple Ads of ${app?.appName ?? 'all apps'} (${payload.from} to ${payload.to}${payload.covers ? `, ${payload.covers}` : ''})`,
      `Spend: ${amountIn(currency, spend)}`,
      `Installs: ${compactNumber(installs)}`,
      `Taps: ${compactNumber(taps)}`,
      `Impressions: ${compactNumber(impressions)}`,
      `ROAS: ${compactNumber(roas)}`,
      `On ${payload.to} alone: spend ${amountIn(currency, lastDay.spend)}, installs ${compactNumber(lastDay.installs)}`,
      `Top rows: ${top.join('; ') || 'none'}`,
    ),
    notes,
  };
}
