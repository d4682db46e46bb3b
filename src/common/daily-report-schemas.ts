/**
 * What a briefing holds. A model fills most of it in, so the descriptions are written for it. Pages
 * import only types from here, so that they load no validator.
 */

import { z } from 'zod';
import { ActionProvenanceFields, ExternalActionSchema } from './action-schemas.ts';
import { cutText } from './short-text.ts';

/** Shortens what is too long, if it can between two words: no report is lost to a long sentence. */
function softString(max: number) {
  const shorten = (text: string) => {
    if (text.length <= max) return text;
    const cut = cutText(text, max - 1);
    const lastBlank = cut.lastIndexOf(' ');
    return `${cut.slice(0, lastBlank > max * 0.6 ? lastBlank : undefined).trimEnd()}…`;
  };
  return z.string().overwrite(shorten).max(max);
}

const figure = z.number().nullable();
const optionalFigure = figure.optional();
const text = z.string().optional();
const level = z.enum(['low', 'medium', 'high']);

const UnitEconomicsSchema = z.object({
  /** The days that all sources know. */
  from: z.string().optional(),
  to: z.string().optional(),
  /** Sentences on what the figures leave out. */
  notes: z.array(z.string()).optional(),
  /** Whose ad spend counts, by name. */
  networks: z.array(z.string()).optional(),
  /** A customer is who pays. */
  cacUsd: figure,
  costPerInstallUsd: optionalFigure,
  ltvUsd: figure,
  ltvCacRatio: figure,
  paybackMonths: figure,
  /** Of Apple Ads, with all that is attributed to them; the profit is after the stores' share. */
  adsReturn: z.object({ roas: z.number(), isProfitable: z.boolean() }).optional(),
  /** What the stores leave of the revenue. */
  monthlyProceedsUsd: optionalFigure,
  monthlyAdSpendUsd: figure,
  /** With campaigns that promote no app; null where the company has other products too. */
  companyAdSpendUsd: optionalFigure,
  appCostsUsd: figure,
  contributionMarginUsd: figure,
  monthlyBurnUsd: figure,
  runwayMonths: figure,
  cashOnHandUsd: figure,
  /** Whose burn and runway it is; null where they weren't computed. */
  scope: z.literal('company').nullable(),
  inputs: z.object({
    hasAdSpend: z.boolean(),
    /** False where an ad network didn't answer: without its costs everything would look better. */
    isAdSpendKnown: z.boolean().optional(),
    hasSubscriptionData: z.boolean(),
    /** Some customers never subscribe. */
    sellsOnce: z.boolean().optional(),
    hasCosts: z.boolean(),
    hasCash: z.boolean(),
    /** Currencies in which the owner told amounts, and whose rate nobody knows. */
    unrated: z.array(z.string()).optional(),
  }),
});

const LlmHealthSchema = z.object({
  asoScore: z.number().min(0).max(100).nullable().optional(),
  grade: text.describe('The score as a letter or a word.'),
  asoScoreDelta: optionalFigure,
  downloadsLast7d: optionalFigure,
  downloadsLast7dDeltaPct: optionalFigure,
  revenueLast7d: optionalFigure.describe('In US dollars.'),
  revenueLast7dDeltaPct: optionalFigure,
});

const WeekSchema = z.object({
  from: z.string(),
  to: z.string(),
  /** How many days the figure adds up, of how many that were asked for. */
  days: z.number().optional(),
  asked: z.number().optional(),
});

const HealthSchema = LlmHealthSchema.extend({
  /** What is one store's names it, and what a store leaves of its revenue is called proceeds. */
  downloadsLabel: text,
  downloadsWeek: WeekSchema.optional(),
  revenueLabel: text,
  revenueWeek: WeekSchema.optional(),
  /** The last day that each source had told, by its name. */
  newestDays: z.record(z.string(), z.string()).optional(),
  economics: UnitEconomicsSchema.optional(),
});

const HighlightSchema = z.object({
  title: z.string(),
  detail: z.string().describe('With its number.'),
  impact: z.enum(['positive', 'negative', 'opportunity', 'neutral']).catch('neutral'),
  category: text.describe(
    'One of aso, aso_metadata, keywords, competitors, market, analytics, downloads, revenue, reviews.',
  ),
});

const ImpactMetricEnum = z.enum([
  'downloads',
  'impressions',
  'conversion',
  'keyword_rank',
  'rating',
  'revenue',
  'mrr',
  'retention',
]);

const PrioritizedActionSchema = z.object({
  priority: z.enum(['critical', 'high', 'medium', 'low']).catch('medium'),
  category: z
    .enum([
      'aso',
      'aso_metadata',
      'keywords',
      'reviews',
      'competitors',
      'analytics',
      'product',
      'marketing',
      'downloads',
      'revenue',
    ])
    .catch('product'),
  action: softString(200),
  rationale: softString(400),
  estimatedImpact: softString(150).optional(),
  goalContribution: softString(150)
    .optional()
    .describe("What it should bring to one of the owner's goals."),
  impactMetric: ImpactMetricEnum.optional().catch(undefined).describe('What should move.'),
  impactValue: z.number().optional().describe('By how much, signed, in `impactUnit`.'),
  impactUnit: z.enum(['pct', 'abs', 'rank', 'usd']).optional().catch('pct'),
  impactHorizonDays: z.number().min(1).max(120).optional().describe('Days until it shows.'),
  effort: z.enum(['S', 'M', 'L']).optional().catch('M'),
  impactConfidence: level.optional().catch('medium'),
  group: softString(60).optional().describe('A label that related actions share.'),
  dependsOn: z
    .array(softString(60))
    .max(5)
    .optional()
    .describe('The `group` of actions that must be done first.'),
  priorityScore: z.number().optional().describe('Leave out.'),
  ...ActionProvenanceFields,
});

const CompetitorMoveSchema = z.object({
  competitor: text,
  change: text.describe('What they did.'),
  meaning: text.describe('What it means for this app.'),
});
const ReviewSignalSchema = z.object({ theme: text, evidence: text, suggestion: text });
const KeywordMoverSchema = z.object({
  keyword: text,
  change: text.describe('Such as "12 → 5".'),
  meaning: text,
});
const AscSignalsSchema = z.object({ conversionRate: z.number().optional(), summary: text });
const PricingInsightSchema = z.object({ position: text, suggestion: text });
const LocalizationOpportunitySchema = z.object({ locale: text, reason: text, suggestion: text });
const ABTestNoteSchema = z.object({
  change: text.describe('The metadata change that was measured.'),
  conclusion: z
    .string()
    .describe('"worked", "neutral" or "regressed"; "too_early" while it is being measured.'),
});

/** What the collected data says about subscribers; RevenueCat's figures come first. */
const RetentionSchema = z.object({
  source: z.enum(['apple', 'revenuecat', 'blend']),
  /** Of the latest day, and of an average one: they tell a spike. */
  churnRatePct: figure,
  churnDay: z.string().nullish(),
  avgChurnPct30d: figure,
  monthlyChurnPct: optionalFigure,
  resubscribeRatePct: figure,
  trialConversionPct: figure,
  payingSubscribers: figure,
  netSubscribers30d: figure,
  voluntaryChurn30d: figure,
  involuntaryChurn30d: figure,
  refunds30d: figure,
  churnCrisisSeverity: z.enum(['watch', 'elevated', 'critical']).nullable(),
  churnCrisisSummary: z.string().nullable(),
});

/** What the owner must know first, found by code. */
const AlertSchema = z.object({
  title: z.string(),
  detail: z.string(),
  /** Something happens to the app; the others only say what the figures lack. */
  isUrgent: z.boolean().optional(),
});

const ForecastSchema = z.object({
  metricPath: z.string(),
  label: z.string(),
  horizonDays: z.number(),
  expected: softString(300),
  ifNothingChanges: softString(300),
  confidence: level,
});

/** What one specialist agent found before the briefing was written. */
export const SpecialistAgentReportSchema = z.object({
  agentId: z.string(),
  title: z.string(),
  profileImageUrl: z.string().nullable().optional(),
  status: z
    .enum(['completed', 'skipped', 'failed'])
    .describe('"skipped" when the data holds too little evidence.'),
  generatedAt: z.string(),
  summary: z.string().describe('The gist, or why there is no report.'),
  confidence: level,
  findings: z.array(
    z.object({
      title: z.string(),
      detail: z.string(),
      metric: text.describe('The figure behind it.'),
    }),
  ),
  recommendedActions: z.array(
    z.object({
      priority: z.enum(['critical', 'high', 'medium', 'low']).catch('medium'),
      action: z.string(),
      rationale: z.string(),
      estimatedImpact: text,
    }),
  ),
  missionProposal: z
    .object({
      kind: z.string(),
      title: z.string(),
      objective: z.string(),
      targetLocales: z.array(z.string()),
      rationale: z.string(),
      estimatedImpact: text,
    })
    .optional(),
  metrics: z
    .object({ llmTokens: z.int(), costUsd: z.number(), durationMs: z.int() })
    .optional()
    .describe('Leave out.'),
});

/** What the model writes. */
export const LlmDailyReportObjectSchema = z.object({
  schemaVersion: z.literal(1).default(1),
  appId: z.string(),
  country: z.string(),
  headline: softString(200),
  health: LlmHealthSchema,
  highlights: z.array(HighlightSchema).max(7),
  competitorMoves: z.array(CompetitorMoveSchema).default([]),
  reviewSignals: z.array(ReviewSignalSchema).default([]),
  keywordMovers: z.array(KeywordMoverSchema).default([]),
  ascSignals: AscSignalsSchema.nullable().optional(),
  pricing: PricingInsightSchema.nullable().optional(),
  localization: z.array(LocalizationOpportunitySchema).max(8).default([]),
  abTestNotes: z.array(ABTestNoteSchema).max(8).default([]),
  prioritizedActions: z.array(PrioritizedActionSchema).max(5).default([]),
  proposedExternalActions: z.array(ExternalActionSchema).default([]),
  briefingMarkdown: z.string().nullable().optional(),
});

/** With what code computes. Stored reports of earlier versions may lack members. */
export const DailyReportObjectSchema = LlmDailyReportObjectSchema.extend({
  health: HealthSchema,
  /** The worst first; missing in reports of earlier versions. */
  alerts: z.array(AlertSchema).optional(),
  retention: RetentionSchema.nullable().optional(),
  specialistReports: z.array(SpecialistAgentReportSchema).max(8).default([]),
  forecasts: z.array(ForecastSchema).max(5).default([]),
  metrics: z
    .object({
      llmTokens: z.number(),
      costUsd: z.number(),
      toolCalls: z.number(),
      durationMs: z.number(),
    })
    .nullable()
    .optional(),
});

export type LlmDailyReport = z.infer<typeof LlmDailyReportObjectSchema>;
export type BriefAlert = z.infer<typeof AlertSchema>;
export type DailyReport = z.infer<typeof DailyReportObjectSchema>;
export type PrioritizedAction = z.infer<typeof PrioritizedActionSchema>;
export type SpecialistAgentReport = z.infer<typeof SpecialistAgentReportSchema>;
export type UnitEconomics = z.infer<typeof UnitEconomicsSchema>;
export type Retention = z.infer<typeof RetentionSchema>;
export type Forecast = z.infer<typeof ForecastSchema>;
