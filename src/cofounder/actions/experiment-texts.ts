/** What an applied action is expected to do, by its type, and which figure shows whether it did. */

import type { ActionOf, ActionType, ExternalAction } from '#common/action-schemas.ts';
import { getActionTitle } from '#common/action-types.ts';
import { metaBudgetText } from '#common/meta-budgets.ts';
import { cutText } from '#common/short-text.ts';

export type ExperimentKind =
  | 'aso_metadata'
  | 'aso_visual'
  | 'release'
  | 'pricing'
  | 'retention'
  | 'ads'
  | 'localization'
  | 'product'
  | 'unknown';

/** `cost` is that of the ads, held against the installs that they bring. */
type Judge = 'downloads' | 'revenue' | 'cost';

type Expectation<Action> = {
  /** Without one the words of the title decide. */
  kind?: ExperimentKind;
  /** What moves with the downloads anyhow, such as a message, is judged by nothing. */
  judgedBy?: Judge;
  metrics: string[];
  hypothesis: (action: Action) => string;
  change: (action: Action) => string;
};

export const LISTING_METRICS = [
  'asc.impressions',
  'asc.page_views',
  'asc.downloads',
  'asc.conversion',
];
export const RELEASE_METRICS = ['asc.downloads', 'asc.revenue', 'asc.reviews', 'asc.rating'];
const TASK_METRICS = ['asc.downloads', 'asc.reviews', 'asc.rating'];
const adMetrics = (network: 'asa' | 'meta' | 'tiktok') =>
  ['spend', 'cpa', 'roas', 'installs'].map((metric) => `${network}.${metric}`);

/** How a title tells the kind; the first that matches counts. */
const KINDS_BY_WORD: readonly [RegExp, ExperimentKind][] = [
  [/price|pricing|paywall|trial|subscription/, 'pricing'],
  [/locali[sz]ation|locale|translate|country|market/, 'localization'],
  [/feature|onboarding|crash|bug|review/, 'product'],
];

const OTHER: Expectation<ExternalAction> = {
  metrics: ['asc.downloads', 'asc.revenue'],
  hypothesis: () => 'This change should move the metric cited by the recommendation.',
  change: getActionTitle,
};

const task = (
  text: (action: { title: string; description?: string; body?: string }) => string,
) => ({
  metrics: TASK_METRICS,
  hypothesis: () =>
    'Completing this implementation task should improve the metric or user pain cited in the issue.',
  change: text,
});

const BUDGET = 'Adjusting the budget of';

const EXPECTATIONS: { readonly [Type in ActionType]?: Expectation<ActionOf<Type>> } = {
  asc_metadata_update: {
    kind: 'aso_metadata',
    judgedBy: 'downloads',
    metrics: LISTING_METRICS,
    hypothesis: ({ field }) =>
      `Changing ${field} should improve ASO discovery or store conversion.`,
    change: ({ field, currentValue, proposedValue }) =>
      `${field}: ${fromTo(currentValue, proposedValue)}`,
  },
  google_play_metadata_update: {
    kind: 'aso_metadata',
    judgedBy: 'downloads',
    metrics: LISTING_METRICS,
    hypothesis: ({ field }) =>
      `Changing Google Play ${field} should improve discovery or store conversion.`,
    change: ({ field, language, currentValue, proposedValue }) =>
      `GP ${field} (${language}): ${fromTo(currentValue, proposedValue)}`,
  },
  asc_version_create: {
    kind: 'release',
    judgedBy: 'downloads',
    metrics: RELEASE_METRICS,
    hypothesis: ({ versionString }) =>
      `Release ${versionString} should improve product/review signals or conversion.`,
    change: ({ versionString, whatsNew }) =>
      `Create App Store version ${versionString}${whatsNew ? ` with What's New: ${cutText(whatsNew, 220)}` : ''}`,
  },
  asc_review_reply: {
    metrics: ['asc.reviews', 'asc.rating'],
    hypothesis: () =>
      'Responding to this review should reduce unresolved negative sentiment and improve rating trust.',
    change: ({ reviewRating, reviewTitle, tone }) =>
      `Reply to ${reviewRating}-star review "${reviewTitle}" with ${tone} tone.`,
  },
  revenuecat_experiment: {
    kind: 'pricing',
    judgedBy: 'revenue',
    metrics: ['rc.mrr', 'rc.revenue', 'rc.active_subscriptions', 'rc.trial_conversion'],
    hypothesis: ({ offeringName }) =>
      `Promoting offering "${offeringName}" should improve MRR / revenue-per-user vs the prior offering.`,
    change: ({ currentOfferingName, offeringName, experimentId }) =>
      `Promote offering to current: "${currentOfferingName || 'current'}" -> "${offeringName}"${experimentId ? ` (winner of ${experimentId})` : ''}`,
  },
  // Apple starts it later, if at all, shows it to a part of the visitors, and counts those itself.
  ppo_experiment_create: {
    kind: 'aso_visual',
    metrics: ['asc.conversion', 'asc.page_views', 'asc.downloads'],
    hypothesis: ({ hypothesis }) => hypothesis,
    change: ({ assetType, trafficProportion, treatments, name }) =>
      `PPO ${assetType} A/B (${trafficProportion}% traffic, ${treatments.length} variant(s)): ${name}`,
  },
  lifecycle_campaign: {
    kind: 'retention',
    metrics: ['asc.churn', 'rc.active_subscriptions', 'asc.reactivations', 'rc.mrr'],
    hypothesis: ({ segment }) =>
      `Winning back "${segment}" should lift resubscribe rate / active subscriptions and lower net churn.`,
    change: ({ trigger, segment, subjectLine, suggestedAction }) =>
      `Winback campaign (${trigger}) → ${segment}: "${subjectLine}" · lever: ${cutText(suggestedAction, 160)}`,
  },
  asa_campaign_update: {
    kind: 'ads',
    judgedBy: 'cost',
    metrics: adMetrics('asa'),
    hypothesis: ({ operation, campaignName }) =>
      `${{ set_budget: BUDGET, pause: 'Pausing', enable: 'Enabling' }[operation]} ASA campaign "${campaignName}" should improve blended CPA/ROAS.`,
    change: ({ operation, campaignName, dailyBudgetAmount, currency }) =>
      operation === 'set_budget'
        ? `ASA "${campaignName}": daily budget -> ${dailyBudgetAmount ?? '?'} ${currency ?? ''}`.trim()
        : `ASA "${campaignName}": status -> ${operation === 'pause' ? 'PAUSED' : 'ENABLED'}`,
  },
  asa_keyword_bid_update: {
    kind: 'ads',
    judgedBy: 'cost',
    metrics: adMetrics('asa'),
    hypothesis: ({ keywordText }) =>
      `Changing the bid on "${keywordText}" should improve its CPA/ROAS or win more profitable volume.`,
    change: ({ keywordText, currentBid, proposedBid, currency }) =>
      `ASA keyword "${keywordText}": bid ${currentBid ?? '?'} -> ${proposedBid} ${currency}`,
  },
  asa_add_negative_keywords: {
    kind: 'ads',
    judgedBy: 'cost',
    metrics: adMetrics('asa'),
    hypothesis: ({ keywords, campaignName }) =>
      `Blocking ${keywords.length} wasteful search term(s) on "${campaignName}" should cut spend without losing installs.`,
    change: ({ keywords, campaignName }) =>
      `ASA "${campaignName}": +${keywords.length} negative keyword(s): ${cutText(keywords.map(({ text }) => text).join(', '), 200)}`,
  },
  meta_campaign_update: {
    kind: 'ads',
    judgedBy: 'cost',
    metrics: adMetrics('meta'),
    hypothesis: ({ operation, objectName }) =>
      `${{ set_budget: BUDGET, pause: 'Pausing', activate: 'Enabling' }[operation]} Meta campaign "${objectName}" should improve blended CPA/ROAS.`,
    change: ({ operation, objectName, dailyBudgetMinor, currency }) =>
      operation === 'set_budget'
        ? `Meta "${objectName}": daily budget -> ${metaBudgetText(dailyBudgetMinor, currency)}`
        : `Meta "${objectName}": status -> ${operation === 'pause' ? 'PAUSED' : 'ACTIVE'}`,
  },
  tiktok_campaign_update: {
    kind: 'ads',
    judgedBy: 'cost',
    metrics: adMetrics('tiktok'),
    hypothesis: ({ operation, campaignName }) =>
      `${{ set_budget: BUDGET, enable: 'Enabling', disable: 'Disabling' }[operation]} TikTok campaign "${campaignName}" should improve blended CPA/ROAS.`,
    change: ({ operation, campaignName, budget }) =>
      operation === 'set_budget'
        ? `TikTok "${campaignName}": budget -> ${budget ?? '?'}`
        : `TikTok "${campaignName}": status -> ${operation.toUpperCase()}`,
  },
  linear_issue: task(({ title, description = '' }) => `${title}: ${cutText(description, 260)}`),
  github_issue: task(({ title, body = '' }) => `${title}: ${cutText(body, 260)}`),
};

const fromTo = (before: string | null | undefined, after: string) =>
  `"${cutText(before ?? '', 120)}" -> "${cutText(after, 160)}"`;

/** Takes the actions of its own type only, which the compiler can't follow here. */
const expectationOf = ({ type }: { type: string }): Expectation<never> =>
  (Object.hasOwn(EXPECTATIONS, type) && EXPECTATIONS[type as ActionType]) || OTHER;

export function actionExperimentKind(action: ExternalAction): ExperimentKind {
  const title = getActionTitle(action).toLowerCase();
  const byWord = KINDS_BY_WORD.find(([words]) => words.test(title))?.[1];
  return expectationOf(action).kind ?? byWord ?? 'unknown';
}

export const expectedMetricsForAction = (action: ExternalAction): string[] =>
  expectationOf(action).metrics;

export const actionHypothesis = (action: ExternalAction): string =>
  expectationOf(action).hypothesis(action as never);

export const actionChangeSummary = (action: ExternalAction): string =>
  expectationOf(action).change(action as never);

/** Null for what changes neither the listing nor the version, the offering or ads. */
export const judgedBy = (action: { type: string }): Judge | null =>
  expectationOf(action).judgedBy ?? null;
