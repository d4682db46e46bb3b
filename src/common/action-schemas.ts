/**
 * What the actions of the co-founder hold, by type. Models fill these records in, so the descriptions
 * are written for them. Pages import only types from here, so that they load no validator.
 */

import { z } from 'zod';
import { CODING_AGENTS } from './action-types.ts';
import { CHANGEABLE_TEXTS } from './store-text-limits.ts';

/** The specialist agent that an action came from; without one it is the co-founder's own. */
export const ActionProvenanceFields = {
  sourceAgentId: z.string().optional(),
  sourceAgentTitle: z.string().optional(),
  sourceAgentProfileImageUrl: z.string().nullable().optional(),
};

const action = <Type extends string, Members extends z.ZodRawShape>(type: Type, members: Members) =>
  z.object({ type: z.literal(type), ...members, ...ActionProvenanceFields });

const rationale = z.string();
const expectedImpact = z.string().optional();
const currentValue = z.string().nullable().optional().describe('The text that is live now.');
/** Of what is found out when the action is queued. */
const LEFT_OUT = 'Leave out.';
/** In words, such as "$140". */
const presentBudget = z.string().optional().describe(LEFT_OUT);
const digits = z.string().regex(/^\d+$/);
const currencyCode = z.string().describe('ISO 4217 code, such as "USD".');

/** Filled in when the action is queued, never by a model. */
const rankingTermsAtRisk = z
  .array(z.object({ keyword: z.string(), rank: z.int() }))
  .optional()
  .describe(LEFT_OUT);

const ACTION_SCHEMAS = {
  slack_summary: action('slack_summary', {
    channel: z.string().optional().describe('Channel id or #name; without it the usual channel.'),
    headline: z.string(),
    bodyMarkdown: z.string().describe("The text in Slack's mrkdwn."),
  }),

  linear_issue: action('linear_issue', {
    title: z.string(),
    description: z.string(),
    priority: z.enum(['urgent', 'high', 'medium', 'low']).optional(),
    labelNames: z.array(z.string()).optional(),
  }),

  github_issue: action('github_issue', {
    title: z.string(),
    body: z.string(),
  }),

  asc_metadata_update: action('asc_metadata_update', {
    field: z.enum(CHANGEABLE_TEXTS),
    locale: z.string().default('en-US').describe('App Store locale, such as "de-DE".'),
    currentValue,
    proposedValue: z
      .string()
      .min(1)
      .describe(
        'The complete new text. At most 30 characters for subtitle, 100 for keywords, 170 for promotional_text, 4000 for the others.',
      ),
    rationale,
    rankingTermsAtRisk,
  }),

  asc_review_reply: action('asc_review_reply', {
    reviewId: z.string().describe("The review's id in App Store Connect."),
    reviewTitle: z.string(),
    reviewRating: z.number(),
    proposedReply: z.string().describe('The reply to publish, at most 5970 characters.'),
    presentReply: z.string().optional().describe(LEFT_OUT),
    tone: z.string().describe("The reply's tone in a word or two."),
  }),

  asc_version_create: action('asc_version_create', {
    versionString: z.string().min(1).describe('Such as "1.2.0".'),
    whatsNew: z.string().max(4000).nullable().optional().describe('Release notes.'),
    locale: z
      .string()
      .optional()
      .describe("Locale of the release notes; without it the app's primary one."),
    rationale,
  }),

  ppo_experiment_create: action('ppo_experiment_create', {
    name: z.string(),
    assetType: z.string().describe('What the experiment varies, such as "icon" or "screenshots".'),
    trafficProportion: z
      .number()
      .describe("Percentage of the product page's visitors who see a variant."),
    treatments: z.array(
      z.object({
        name: z.string(),
        appIconName: z.string().optional().describe("An alternate icon's name in the build."),
        screenshots: z
          .array(
            z.object({
              locale: z.string(),
              displayType: z.string().describe('Screenshot display type of the App Store.'),
              imageUrls: z.array(z.string()),
            }),
          )
          .optional(),
      }),
    ),
    hypothesis: z.string(),
    expectedImpact,
  }),

  google_play_metadata_update: action('google_play_metadata_update', {
    field: z.enum(['title', 'short_description', 'full_description']),
    language: z.string().describe('Listing language, such as "en-US".'),
    currentValue,
    proposedValue: z
      .string()
      .describe(
        'The complete new text. At most 30 characters for title, 80 for short_description, 4000 for full_description.',
      ),
    rationale: rationale.optional(),
    rankingTermsAtRisk,
  }),

  webhook_post: action('webhook_post', {
    event: z.string().describe('The name of the event that the endpoint receives.'),
    summary: z.string(),
  }),

  notion_page: action('notion_page', {
    title: z.string(),
    bodyMarkdown: z.string(),
  }),

  revenuecat_experiment: action('revenuecat_experiment', {
    operation: z.literal('promote_offering'),
    offeringId: z.string().describe('The offering to make the current one.'),
    offeringName: z.string(),
    currentOfferingName: z.string().optional(),
    experimentId: z.string().optional().describe('The experiment that the offering won.'),
  }),

  lifecycle_campaign: action('lifecycle_campaign', {
    segment: z.string().describe('The subscribers to win back.'),
    trigger: z.string().describe('What prompts the campaign.'),
    subjectLine: z.string(),
    bodyMarkdown: z.string().describe('The message that the owner can send.'),
    suggestedAction: z
      .string()
      .describe('What to pair it with: an offer, a change of the product.'),
    rationale,
    estimatedImpact: z.string().optional(),
  }),

  asa_campaign_update: action('asa_campaign_update', {
    campaignId: z.string(),
    campaignName: z.string(),
    operation: z.enum(['pause', 'enable', 'set_budget']),
    dailyBudgetAmount: z.string().optional().describe('For set_budget: a decimal amount.'),
    currency: currencyCode.optional(),
    presentBudget,
    rationale,
    expectedImpact,
  }),

  asa_keyword_bid_update: action('asa_keyword_bid_update', {
    campaignId: z.string(),
    adGroupId: digits,
    keywordId: digits,
    keywordText: z.string(),
    currentBid: z.string().optional(),
    proposedBid: z.string().describe('A decimal amount.'),
    currency: currencyCode,
    rationale,
    expectedImpact,
  }),

  asa_add_negative_keywords: action('asa_add_negative_keywords', {
    campaignId: z.string(),
    campaignName: z.string(),
    keywords: z.array(z.object({ text: z.string(), matchType: z.enum(['EXACT', 'BROAD']) })),
    rationale,
  }),

  meta_campaign_update: action('meta_campaign_update', {
    objectId: z.string().describe("The campaign's id."),
    objectName: z.string(),
    operation: z.enum(['pause', 'activate', 'set_budget']),
    dailyBudget: z
      .number()
      .positive()
      .optional()
      .describe("For set_budget: in the ad account's currency, such as 50 for $50."),
    // Both follow from it when the action is queued.
    dailyBudgetMinor: z.number().optional().describe(LEFT_OUT),
    currency: z.string().optional().describe(LEFT_OUT),
    presentBudget,
    rationale,
    expectedImpact,
  }),

  tiktok_campaign_update: action('tiktok_campaign_update', {
    campaignId: z.string(),
    campaignName: z.string(),
    advertiserId: z.string().optional().describe('Without it the usual advertiser.'),
    operation: z.enum(['enable', 'disable', 'set_budget']),
    budget: z.number().optional().describe("For set_budget: in the advertiser's currency."),
    currency: z.string().optional().describe(LEFT_OUT),
    presentBudget,
    rationale,
    expectedImpact,
  }),

  ugc_clip: action('ugc_clip', {
    personaId: z.string(),
    personaName: z.string(),
    title: z.string().optional(),
    script: z.string().max(280).describe('What the persona says, in the first person.'),
    scene: z
      .string()
      .optional()
      .describe('Where the persona is and what it does, in one sentence.'),
    caption: z.string().optional().describe('The caption for social media, with a few hashtags.'),
    episode: z.int().optional().describe('Without it the next one.'),
    rationale,
  }),

  engineering_delegate: action('engineering_delegate', {
    provider: z.enum(CODING_AGENTS),
    title: z.string(),
    brief: z
      .string()
      .describe('The whole task: what to build, when it counts as done, how to deliver it.'),
    featureGap: z.string().optional().describe('What the app lacks.'),
    evidence: z.string().optional().describe('The data that shows why it is due now.'),
    repo: z.string().optional().describe('The GitHub repository, as owner/name.'),
    constraints: z.array(z.string()).optional().describe('Requirements of the product.'),
  }),
};

type ActionSchema = (typeof ACTION_SCHEMAS)[keyof typeof ACTION_SCHEMAS];

export type ExternalAction = z.infer<ActionSchema>;
export type ActionType = ExternalAction['type'];
export type ActionOf<Type extends ActionType> = Extract<ExternalAction, { type: Type }>;

/** An action of any of the types, of which there must be one. */
const actionSchemaOf = (types: readonly ActionType[]) =>
  z.discriminatedUnion(
    'type',
    types.map((type) => ACTION_SCHEMAS[type]) as [ActionSchema, ...ActionSchema[]],
  );

/** Found out when a chat's proposal is queued, or known to those alone who write a briefing. */
const UNASKED_IN_CHATS: ReadonlySet<string> = new Set([
  ...Object.keys(ActionProvenanceFields),
  'currentValue',
]);

/** The same for a chat's model, which hears with every question what it may fill in. */
export function chatActionSchemaOf(
  types: readonly ActionType[],
): ReturnType<typeof actionSchemaOf> {
  const schemas = types.map((type) => {
    const members = Object.entries<z.ZodType>(ACTION_SCHEMAS[type].shape).filter(
      ([name, { description }]) => !UNASKED_IN_CHATS.has(name) && description !== LEFT_OUT,
    );
    return z.object(Object.fromEntries(members));
  });
  return z.discriminatedUnion('type', schemas as unknown as [ActionSchema, ...ActionSchema[]]);
}

export const ExternalActionSchema = actionSchemaOf(Object.keys(ACTION_SCHEMAS) as ActionType[]);
