/** What each specialist gets to see of an app: the data of its own field. */

import { CODING_AGENTS } from '#common/action-types.ts';
import type { SpecialistAgentId } from '#common/cofounder-preferences.ts';
import { cutText } from '#common/short-text.ts';
import { formatAdNetworkSummaries } from '#integrations/ad-network-summaries.ts';
import { formatAppleAdsSummary } from '#integrations/apple-ads/summary.ts';
import { formatLocalizationSignal } from '#integrations/growth/localization/signal-text.ts';
import { formatRevenueCatSummary } from '#integrations/revenuecat/summary.ts';
import { getMetadataExperimentState } from '../../../actions/metadata-cooldown.ts';
import { loadCurrentMetadata } from '../../../actions/metadata-memory.ts';
import { critiqueAppScreenshots } from '../../../chat/app-pictures.ts';
import { getKeywordMovers, getVisibility } from '../../../figures/keyword-movers.ts';
import { getCompetitors } from '../../../figures/reviews-and-competitors.ts';
import type { LlmPreferences } from '../../../models/llm-providers.ts';
import { formatTrackedKeywords } from '../../context/blocks.ts';
import {
  formatCompetitorMoves,
  loadCompetitorDetail,
  loadCompetitorMoves,
} from '../../context/competitor-moves.ts';
import { loadAscReviews } from '../../context/loaders/asc-reviews.ts';
import { loadTrackedKeywords } from '../../context/loaders/tracked-keywords.ts';
import type { MonetizationFacts } from '../../context/monetization-facts.ts';
import { formatMonetizationSection } from '../../context/monetization-section.ts';
import { formatPricingSignal } from '../../context/pricing-signal.ts';
import { collectReleaseReports, formatReleaseReports } from '../../context/release-intelligence.ts';
import { formatCrisisSignal } from '../../context/review-crisis.ts';
import { formatSuperwallSummary } from '../../context/superwall-summary.ts';
import { type BriefedListing, type Collected, collected } from '../task/collect.ts';
import {
  formatAsoAudit,
  formatReviews,
  formatStoreFigures,
  mainTextsOf,
} from '../task/store-blocks.ts';
import { readAppleAdsKeywords, readAppleAdsReturns, readAppleAdsTerms } from './apple-ads-data.ts';

export type Field = {
  app: BriefedListing;
  /** The time of the last briefing. */
  since: Date;
  store: Collected;
  facts: MonetizationFacts;
  /** What the owner has connected and can be used. */
  integrations: readonly string[];
  /** Whose models look at pictures. */
  preferences: LlmPreferences;
  /** An operator's trial, which leaves nothing with the owner. */
  internal: boolean;
};

type Section = readonly [title: string, read: (field: Field) => unknown, limitMs?: number];

const MAX_SECTION_CHARS = 12_000;
const COMPETITORS = 8;
/** A model looks at ten pictures and writes about them. */
const CRITIQUE_MS = 90_000;

const UNREAD = "This couldn't be read just now: conclude nothing from it.";
const NOTHING = 'Nothing is known: not connected, not synced, or there is none.';
const APP_STORE_ONLY = 'This is known of App Store apps alone.';

const forAppStore =
  (read: (field: Field) => unknown) =>
  (field: Field): unknown =>
    field.app.platform === 'apple' ? read(field) : APP_STORE_ONLY;

const competitors: Section = ['Watched competitors', readCompetitors];
const reviews: Section = ['Reviews, new and unanswered', describeReviews];
const releases: Section = ['Releases, and what came after them', describeReleases];

const SECTIONS: Readonly<Partial<Record<SpecialistAgentId, readonly Section[]>>> = {
  ads: [
    [
      'Apple Ads of this app (30 days)',
      forAppStore(({ store }) => formatAppleAdsSummary(store.appleAds)),
    ],
    ['Apple Ads keywords of this app (30 days)', forAppStore(readAppleAdsKeywords)],
    ['Apple Ads search terms of this app (30 days)', forAppStore(readAppleAdsTerms)],
    ['What Apple Ads earn', forAppStore(({ app }) => readAppleAdsReturns(app))],
    ['Meta Ads of this app', ({ store }) => formatAdNetworkSummaries(store.metaAds)],
    [
      'TikTok Ads (the whole ad account, other apps too)',
      ({ store }) => formatAdNetworkSummaries(store.tikTokAds),
    ],
  ],
  aso: [
    ['How well the listing is made for search', ({ store }) => formatAsoAudit(store.aso)],
    ['Keywords that moved (30 days)', ({ app }) => getKeywordMovers(app, '30d')],
    [
      'Tracked keywords',
      async ({ app }) => formatTrackedKeywords(await loadTrackedKeywords(app), app.country),
    ],
    ['Visibility in search', ({ app }) => getVisibility(app)],
    competitors,
    ["Icon and screenshots, beside two competitors'", critiquePictures, CRITIQUE_MS],
    ['Texts of the listing', forAppStore(readListing)],
    [
      'Changes of the listing that are still being measured',
      ({ app }) => getMetadataExperimentState(app.ownerEmail, app.appId, app.country),
    ],
  ],
  product_intelligence: [
    reviews,
    ['A wave of bad reviews', ({ store }) => store.crisis && formatCrisisSignal(store.crisis)],
    ["The store's figures", ({ store }) => formatStoreFigures(store.own, store)],
    [
      'Money and prices',
      ({ store: { subscriptions, pricing, own }, facts }) =>
        formatMonetizationSection(
          subscriptions,
          pricing,
          own.platform === 'apple' ? own.metrics : null,
          facts,
        ),
    ],
    ["Prices, beside the competitors'", ({ store }) => formatPricingSignal(store.pricing)],
    ['RevenueCat', ({ store }) => formatRevenueCatSummary(store.revenueCat)],
    ['Superwall', ({ store }) => formatSuperwallSummary(store.superwall)],
    [
      'Countries and languages',
      ({ store }) => formatLocalizationSignal(store.localization, store.textDrafts),
    ],
  ],
  release_intelligence: [releases],
  engineering_intelligence: [
    ['Coding agents', describeCodingAgents],
    competitors,
    [
      'What competitors changed lately',
      async ({ app }) => formatCompetitorMoves(await loadCompetitorMoves(app, app.country)),
    ],
    reviews,
    releases,
  ],
};

/** Each section tells when its source failed, so that silence is never taken for a figure. */
export async function describeField(agentId: SpecialistAgentId, field: Field): Promise<string> {
  const sections = (SECTIONS[agentId] ?? []).map(async ([title, read, limitMs]) => {
    const data = await collected(title, UNREAD, Promise.resolve(field).then(read), limitMs);
    const text = textOf(data).trim();
    // What a briefing reads as well has its own heading.
    return text.startsWith('## ') ? text : `## ${title}\n${text}`;
  });
  return (await Promise.all(sections)).join('\n\n');
}

function textOf(data: unknown): string {
  const isMissing = !data || (Array.isArray(data) && data.length === 0);
  if (isMissing) return NOTHING;
  const text = typeof data === 'string' ? data : JSON.stringify(data, null, 2);
  const shown = cutText(text, MAX_SECTION_CHARS);
  const missing = text.length - shown.length;
  return missing > 0 ? `${shown}\n...[truncated ${missing} chars]` : text;
}

/** With what their store pages said when they were last read. */
async function readCompetitors({ app }: Field) {
  const watched = (await getCompetitors(app.ownerEmail, app.appId)) ?? [];
  return Promise.all(
    watched
      .slice(0, COMPETITORS)
      .map(async (one) => (await loadCompetitorDetail(app, app.country, one.appId)) ?? one),
  );
}

async function describeReviews({ app, store, since }: Field): Promise<string> {
  const own =
    app.platform === 'apple' ? await loadAscReviews({ ...app, appId: app.storeAppId }, since) : [];
  return formatReviews(store.reviews, own, since);
}

function critiquePictures({ app, preferences }: Field) {
  return critiqueAppScreenshots({ ...app, appId: app.storeAppId, preferences });
}

function readListing({ app, store }: Field) {
  return mainTextsOf(store.pages.latest) ?? loadCurrentMetadata(app.ownerEmail, app.appId);
}

/** They are written down for the owner as they are read. */
async function describeReleases({ app, internal }: Field): Promise<string | null> {
  return internal ? null : formatReleaseReports(await collectReleaseReports(app), app.platform);
}

function describeCodingAgents({ integrations }: Field): string {
  const connected = CODING_AGENTS.filter((agent) => integrations.includes(agent));
  return connected.length > 0
    ? `Connected: ${connected.join(', ')}. The main Co-founder can hand them a gap once the owner approves.`
    : "None is connected: name the gaps, and say that they can't be handed over yet.";
}
