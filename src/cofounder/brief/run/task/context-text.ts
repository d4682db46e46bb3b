/** Everything that is known of an app, as the text that its briefing is written from. */

import { assistantsIn } from '#common/ai-visibility.ts';
import { AGENTS_MD_PATH } from '#common/api/documents.ts';
import type { CofounderPreferences } from '#common/cofounder-preferences.ts';
import type {
  Retention,
  SpecialistAgentReport,
  UnitEconomics,
} from '#common/daily-report-schemas.ts';
import { spanInWords } from '#common/day-span.ts';
import { per } from '#common/per.ts';
import { platformLabel } from '#common/store-platform.ts';
import { formatAdNetworkSummaries } from '#integrations/ad-network-summaries.ts';
import { formatAppleAdsSummary } from '#integrations/apple-ads/summary.ts';
import { formatLocalizationSignal } from '#integrations/growth/localization/signal-text.ts';
import { formatRevenueCatSummary } from '#integrations/revenuecat/summary.ts';
import { loadOwnerAppListings } from '#server/app-lookup.ts';
import { supabase } from '#server/database/client.ts';
import {
  formatActionOutcomesForContext,
  getRecentActionOutcomes,
} from '../../../actions/action-outcomes.ts';
import { loadUgcCofounderContext } from '../../../actions/creator-story.ts';
import {
  formatExperimentsForContext,
  getRecentExperimentsForContext,
} from '../../../actions/experiments.ts';
import {
  formatMetadataExperimentState,
  getMetadataExperimentState,
} from '../../../actions/metadata-cooldown.ts';
import {
  formatMeasuredImpact,
  formatMetadataChange,
  type MetadataChangeSignal,
} from '../../../actions/metadata-memory.ts';
import {
  formatSignalsForContext,
  listSignalsForContext,
} from '../../../automation/signal-context.ts';
import { getSignalsByIds } from '../../../automation/signals.ts';
import { getAiVisibility } from '../../../figures/ai-visibility.ts';
import { getCompetitors } from '../../../figures/reviews-and-competitors.ts';
import { loadLibraryContext } from '../../../knowledge/documents.ts';
import {
  buildRunTheme,
  formatLibraryContextForContext,
  retrieveLibrary,
} from '../../../knowledge/library-context.ts';
import { formatCompanyContextForContext } from '../../../knowledge/profile-text.ts';
import { listOpenCommitmentsForContext } from '../../../ledger/commitments.ts';
import { formatGoalsForContext } from '../../../ledger/goal-pace.ts';
import { listGoals } from '../../../ledger/goals.ts';
import { formatHypothesesForContext } from '../../../memory/hypotheses.ts';
import {
  formatAiVisibility,
  formatMissions,
  formatProductView,
  formatSpecialistReports,
  formatTrackedKeywords,
} from '../../context/blocks.ts';
import { formatCalibrationForContext } from '../../context/calibration.ts';
import { formatGrowthSummary } from '../../context/community-summary.ts';
import { formatCompetitorMoves, loadCompetitorMoves } from '../../context/competitor-moves.ts';
import {
  formatContinuityForContext,
  formatResistanceForContext,
  getInterimActivity,
  getRecurringResistance,
} from '../../context/continuity.ts';
import {
  formatOpportunitiesForBrief,
  loadOpportunitiesForBrief,
} from '../../context/keyword-opportunities.ts';
import { loadAscReviews } from '../../context/loaders/asc-reviews.ts';
import { excludeOwnApps, reconcileKeywordMovers } from '../../context/loaders/own-and-tracked.ts';
import { loadRecentMissions } from '../../context/loaders/recent-missions.ts';
import { loadTrackedKeywords } from '../../context/loaders/tracked-keywords.ts';
import type { MonetizationFacts } from '../../context/monetization-facts.ts';
import {
  describeRevenueScopeForGoals,
  formatMonetizationSection,
} from '../../context/monetization-section.ts';
import { loadOwnerConversationsBlock, section } from '../../context/owner-conversations.ts';
import { formatPlayVitals } from '../../context/play-vitals.ts';
import { formatPricingSignal } from '../../context/pricing-signal.ts';
import type { ProductWeek } from '../../context/product-week.ts';
import { collectReleaseReports, formatReleaseReports } from '../../context/release-intelligence.ts';
import { formatRetentionForContext } from '../../context/retention.ts';
import { formatCrisisSignal } from '../../context/review-crisis.ts';
import {
  loadOwnListingTimelineBlock,
  loadSecondTierContext,
} from '../../context/second-tier-blocks.ts';
import { formatSeoSummary } from '../../context/seo-summary.ts';
import { loadServerNotifications, loadSpikeChecks } from '../../context/spike-checks.ts';
import { formatSuperwallSummary } from '../../context/superwall-summary.ts';
import { formatEconomicsForContext } from '../../context/unit-economics.ts';
import { type BriefedListing, type Collected, collected } from './collect.ts';
import { describeOtherStore } from './other-store.ts';
import type { RunForApp } from './payload.ts';
import type { Recalled } from './recall.ts';
import {
  formatAsoAudit,
  formatCompetitors,
  formatKeywordMovers,
  formatListing,
  formatReviews,
  formatStoreFigures,
} from './store-blocks.ts';

export type Known = {
  app: BriefedListing;
  preferences: Pick<
    CofounderPreferences,
    'enabledIntegrations' | 'proactiveMode' | 'minSignalSeverity'
  >;
  order: Pick<RunForApp, 'eventType' | 'signalIds' | 'internal'>;
  /** The time of the last briefing. */
  since: Date;
  store: Collected;
  week: ProductWeek;
  facts: MonetizationFacts;
  economics: UnitEconomics | null;
  retention: Retention | null;
  /** Since the last run that saw the listing's texts. */
  listingChange: MetadataChangeSignal | null;
  memory: Recalled;
  specialistReports: readonly SpecialistAgentReport[];
};

type Block = readonly [
  what: string,
  text: (known: Known) => string | null | Promise<string | null>,
];

/** In the order in which the model reads them. */
const BLOCKS: readonly Block[] = [
  ['the app', describeApp],
  ['the event', describeEvent],
  [
    'the product in both stores',
    ({ app, store, week }) =>
      store.sibling &&
      formatProductView(
        { ...app, metrics: store.own.metrics, recentReviews: store.reviews },
        store.sibling,
        per(store.revenueCat?.proceeds30d ?? 0, store.revenueCat?.revenue30d ?? 0) || null,
        week,
      ),
  ],
  ['the figures', ({ store }) => formatStoreFigures(store.own, store)],
  [
    'connections',
    ({ store: { syncTrouble } }) =>
      section(
        'Connection health',
        syncTrouble.ownerFixes.map((fix) => `- ${fix}`),
        'Only the owner can do these. Name each once.',
      ),
  ],
  [
    'the other store',
    ({ app, since, store: { sibling }, facts }) =>
      sibling && describeOtherStore(sibling, { ...app, ...facts, since }),
  ],
  [
    'the money',
    ({ store: { subscriptions, pricing, own }, facts }) =>
      formatMonetizationSection(
        subscriptions,
        pricing,
        own.platform === 'apple' ? own.metrics : null,
        facts,
      ),
  ],
  ['prices', ({ store }) => formatPricingSignal(store.pricing)],
  ['RevenueCat', ({ store }) => formatRevenueCatSummary(store.revenueCat)],
  ['Superwall', ({ store }) => formatSuperwallSummary(store.superwall)],
  ['websites in Google', ({ store }) => formatSeoSummary(store.websites)],
  ['posts in communities', ({ store }) => formatGrowthSummary(store.communities)],
  ['Apple Ads', ({ store }) => formatAppleAdsSummary(store.appleAds)],
  ['Meta Ads', ({ store }) => formatAdNetworkSummaries(store.metaAds)],
  ['TikTok Ads', ({ store }) => formatAdNetworkSummaries(store.tikTokAds)],
  ['unit economics', ({ economics }) => formatEconomicsForContext(economics)],
  [
    'retention',
    ({ retention, preferences }) =>
      formatRetentionForContext(retention, preferences.enabledIntegrations.includes('email')),
  ],
  ['forecasts', describeForecasts],
  ['the vitals', ({ store }) => store.vitals && formatPlayVitals(store.vitals)],
  ['a wave of bad reviews', ({ store }) => store.crisis && formatCrisisSignal(store.crisis)],
  ['reviews', describeReviews],
  ['the texts of the listing', ({ store }) => formatListing(store.pages)],
  [
    'countries and languages',
    ({ store }) => formatLocalizationSignal(store.localization, store.textDrafts),
  ],
  ['the judgement of the listing', ({ store }) => formatAsoAudit(store.aso)],
  ['keywords', describeKeywords],
  [
    'keywords to win',
    async ({ app: { ownerEmail, appId, platform } }) =>
      formatOpportunitiesForBrief(await loadOpportunitiesForBrief(ownerEmail, appId, platform)),
  ],
  ['competitors', describeCompetitors],
  [
    'the moves of competitors',
    async ({ app }) => formatCompetitorMoves(await loadCompetitorMoves(app, app.country)),
  ],
  ['AI visibility', describeAiVisibility],
  ['changes of the listing', describeListingChanges],
  ['releases', describeReleases],
  ['the specialists', ({ specialistReports }) => formatSpecialistReports(specialistReports)],
  [
    'missions',
    async ({ app }) => formatMissions(await loadRecentMissions(app.ownerEmail, app.appId)),
  ],
  ['creators', ({ app }) => loadUgcCofounderContext(app.ownerEmail, app.appId)],
  ['unusual days', ({ app }) => (app.platform === 'apple' ? loadSpikeChecks(app) : null)],
  ['notifications', ({ app }) => (app.platform === 'apple' ? loadServerNotifications(app) : null)],
  ['what else is known', ({ app }) => loadSecondTierContext(app)],
  [
    'signals',
    async ({ app, preferences }) =>
      formatSignalsForContext(await listSignalsForContext(app.ownerEmail, app.appId, preferences)),
  ],
  ['hypotheses', ({ memory }) => formatHypothesesForContext(memory.hypotheses)],
  ['experiments', describeExperiments],
  ['goals', describeGoals],
  ['commitments', describeCommitments],
  ['the last briefing', describeContinuity],
  ['what waits for the owner', ({ memory }) => describeQueue(memory)],
  ['conversations', ({ app }) => loadOwnerConversationsBlock(app)],
  ['what the owner likes', ({ memory }) => formatCalibrationForContext(memory.calibration)],
  ['the company', ({ memory }) => formatCompanyContextForContext(memory.company)],
  ["the owner's documents", describeLibrary],
];

/** Blocks that can't be read are left out. */
export async function writeContext(known: Known): Promise<string> {
  const texts = await Promise.all(
    BLOCKS.map(([what, text]) => collected(what, '', Promise.resolve(known).then(text))),
  );
  return texts.flatMap((text) => text?.trim() || []).join('\n\n');
}

function describeApp({ app, store: { aso } }: Known): string {
  const store = platformLabel(app.platform);
  const { version, lastUpdated } = aso?.app ?? {};
  return [
    `# ${app.appName} (app_id ${app.appId})`,
    `${store}, storefront ${app.country.toUpperCase()}`,
    ...(version && lastUpdated ? [`Live: ${version}, released ${lastUpdated.slice(0, 10)}`] : []),
  ].join('\n');
}

async function describeEvent({ order: { eventType, signalIds = [] } }: Known): Promise<string> {
  const signals = await getSignalsByIds(signalIds);
  const about = eventType ? ` (eventType: ${eventType})` : '';
  return section(
    `What brought about this run${about}`,
    signals.map(({ severity, kind, summary }) => `- [${severity}] ${kind}: ${summary}`),
  );
}

function describeForecasts({ store }: Known): string {
  const lines = store.forecasts.map(
    ({ expected, confidence }) => `- ${expected} (${confidence} confidence)`,
  );
  return section('Forecasts', lines);
}

async function describeReviews({ app, store, since }: Known): Promise<string> {
  const own = app.platform === 'apple' ? await loadAscReviews(app, since) : [];
  return formatReviews(store.reviews, own, since);
}

async function describeKeywords({ app, store: { movers } }: Known): Promise<string> {
  const tracked = await loadTrackedKeywords(app);
  const others = movers && reconcileKeywordMovers(movers, tracked, app.country);
  return (formatTrackedKeywords(tracked, app.country) ?? '') + formatKeywordMovers(others);
}

async function describeCompetitors({ app: { ownerEmail, appId } }: Known): Promise<string> {
  const watched = await getCompetitors(ownerEmail, appId);
  return formatCompetitors(excludeOwnApps(watched ?? [], await loadOwnerAppListings(ownerEmail)));
}

async function describeAiVisibility({ app }: Known): Promise<string | null> {
  const { data } = await supabase
    .from('ai_visibility_app_settings')
    .select('country, models, last_scan_at')
    .eq('owner_email', app.ownerEmail)
    .eq('app_id', app.appId)
    .eq('enabled', true)
    .order('last_scan_at', { ascending: false, nullsFirst: false })
    .limit(1)
    .maybeSingle();
  if (!data?.models?.length) return null;
  const { country, last_scan_at: lastScanAt } = data;
  const scanned = { models: assistantsIn(data.models), lastScanAt };
  return formatAiVisibility(await getAiVisibility({ ...app, country }, scanned));
}

async function describeListingChanges({ app, listingChange }: Known): Promise<string> {
  const { ownerEmail, appId, country } = app;
  const [timeline, state] = await Promise.all([
    loadOwnListingTimelineBlock(app),
    getMetadataExperimentState(ownerEmail, appId, country),
  ]);
  const impact = listingChange?.measuredImpact;
  return [
    timeline,
    formatMetadataChange(listingChange),
    impact ? formatMeasuredImpact(impact) : '',
    formatMetadataExperimentState(state),
  ]
    .filter(Boolean)
    .join('\n\n');
}

/** They are written down for the owner, who never hears of an operator's trial. */
async function describeReleases({ app, order }: Known): Promise<string | null> {
  return order.internal
    ? null
    : formatReleaseReports(await collectReleaseReports(app), app.platform);
}

async function describeExperiments({ app: { ownerEmail, appId } }: Known): Promise<string> {
  const [experiments, outcomes] = await Promise.all([
    getRecentExperimentsForContext(ownerEmail, appId),
    getRecentActionOutcomes(ownerEmail, appId),
  ]);
  return formatExperimentsForContext(experiments) + formatActionOutcomesForContext(outcomes);
}

async function describeGoals({ app: { ownerEmail, appId }, facts }: Known): Promise<string> {
  const goals = await listGoals(ownerEmail, { appId, status: 'active' });
  return formatGoalsForContext(goals, { revenueScope: describeRevenueScopeForGoals(facts) });
}

async function describeCommitments({ app: { ownerEmail, appId } }: Known): Promise<string> {
  const open = await listOpenCommitmentsForContext(ownerEmail, appId);
  const lines = open.map(
    ({ body, dueAt }) => `- ${body}${dueAt ? `, due ${dueAt.slice(0, 10)}` : ''}`,
  );
  return section(
    'What the owner has promised',
    lines,
    'What is due, and each week what has no day, is told below your text: do not list it.',
  );
}

async function describeContinuity({ app, memory: { lastBriefing } }: Known): Promise<string> {
  const { ownerEmail, appId } = app;
  const [interim, resistance] = await Promise.all([
    getInterimActivity(ownerEmail, appId, lastBriefing?.createdAt ?? null),
    getRecurringResistance(ownerEmail, appId),
  ]);
  return formatContinuityForContext(lastBriefing, interim) + formatResistanceForContext(resistance);
}

/** The refs let code tell which of the lines that ask for the owner are backed by an action. */
function describeQueue({ queue }: Recalled): string {
  const dayOf = (time: string) => spanInWords({ from: time, to: time });
  const lines = waitingActions(queue).map(
    ({ displayTitle, createdAt }, place) =>
      `- ${queueRef(place)} ${displayTitle}, waiting since ${dayOf(createdAt)}`,
  );
  return section(
    'Unaddressed Actions',
    lines.length > 0 ? lines : ['Nothing waits for the owner.'],
    'Only these belong under "⏰ Still waiting on you", each with its ref. Without any, leave that section out.',
  );
}

const waitingActions = (queue: Recalled['queue']) =>
  queue.filter(({ status }) => status === 'proposed');

const queueRef = (place: number) => `[Q${place + 1}]`;

export const queueRefsOf = ({ queue }: Recalled): string[] =>
  waitingActions(queue).map((_, place) => queueRef(place));

async function describeLibrary({ app, memory }: Known): Promise<string> {
  const { ownerEmail, appId } = app;
  const always = await loadLibraryContext(ownerEmail, appId);
  const excludePaths = new Set([AGENTS_MD_PATH, ...always.alwaysInject.map(({ path }) => path)]);
  const theme = buildRunTheme({
    roadmapFocus: memory.company.app?.roadmapFocus ?? null,
    previousBriefing: memory.lastBriefing,
  });
  const retrieved = await retrieveLibrary({ ownerEmail, appId, theme, excludePaths });
  return formatLibraryContextForContext({ ...always, retrieved, retrievedFor: 'run' });
}
